"""The distribution is made, installed, upgraded and removed: by an ordinary user, and by root over a private /etc."""
import shutil
import subprocess
import sys
import tempfile
import unittest
import urllib.request
from pathlib import Path
from types import SimpleNamespace

from peers import TREE, PeerTest, eventually, listens, main
from installation import BUILD, PASSWORD

sys.path.append(str(TREE / "tests/browser"))
import chromium

USER = 4242
PORT = 8132


class Installer(PeerTest):
    @classmethod
    def setUpClass(cls):
        cls.top = Path(tempfile.mkdtemp(prefix="parlevo-installer-"))
        cls.top.chmod(0o755)
        cls.addClassCleanup(shutil.rmtree, cls.top, ignore_errors=True)
        archive = subprocess.check_output([TREE / "tools/make_dist.sh", BUILD / "bin", cls.top], text=True).splitlines()[-1]
        subprocess.run(["tar", "-xzf", archive], cwd=cls.top, check=True)
        cls.unpacked = Path(archive.removesuffix(".tar.gz"))

    def setUp(self):
        self.home = self.folder("home")
        self.dist, self.site = self.home / "dist", self.home / "my site"
        self.ini = self.site / "parlevosvr.ini"
        shutil.copytree(self.unpacked, self.dist)
        # Without what an installation by root has put into the machine's /etc.
        self.shell(f"chown -R {USER} . && mkdir etc etc.work && cp -a /etc machine && "
                   "find machine -name '*parlevo*' -prune -exec rm -r {} + && mount -t overlay overlay "
                   f"-o lowerdir={self.home}/machine,upperdir={self.home}/etc,workdir={self.home}/etc.work /etc", self.home)
        # The watchdog first: it would start another server, which then answers the next test.
        self.addCleanup(self.shell, "pkill -KILL parlevowatch || true; pkill -KILL parlevo || true; umount -l /etc", self.home)

    def run_program(self, *arguments, program=None, user=USER, answers="", status=0):
        with tempfile.TemporaryFile("w+") as out:  # not a pipe, which the server would hold open for a moment
            done = subprocess.run([program or self.dist / "parlevosvr", *arguments], cwd=self.dist, user=user, group=user,
                                  input=answers, text=True, stdout=out, stderr=out, timeout=120)
            out.seek(0)
            said = out.read()
        self.assertEqual(done.returncode, status, said)
        return said

    def install(self, site=None):
        said = self.run_program("-fastinstall", "0", "1", site or self.site)
        self.wait_until_up(site)
        return said

    def upgrade(self, replace, status=0):
        return self.run_program("-fastinstall", "1", replace, self.ini, answers="no\n", status=status)

    def wait_until_up(self, site=None):
        eventually(lambda: ((site or self.site) / "work/parlevo.pid").exists() and listens(PORT), "the server does not start")

    def get(self, path):
        return urllib.request.urlopen(f"http://127.0.0.1:{PORT}{path}").read().decode()

    def edit(self, name, text="edited"):
        with open(self.site / name, "a", encoding="utf-8") as file:
            file.write(text)

    def test_a_site_is_installed_upgraded_and_removed(self):
        shutil.copyfile("/bin/true", self.dist / "parlevo.cgi")
        self.assertNotRegex(self.install(), r"(?i)error(?!\.log)|missing|failed|denied|no such")
        for source in (TREE / "data").rglob("*"):
            if source.is_file():
                self.assertEqual((self.site / source.relative_to(TREE / "data")).read_bytes(), source.read_bytes(), source)
        modes = {name: (self.site / name).stat().st_mode & 0o7777
                 for name in ("parlevosvr", "parlevofts", "parlevosvr_stop", self.ini.name, "parlevo.cgi")}
        self.assertEqual(list(modes.values()), [0o700, 0o700, 0o700, 0o600, 0o6755], modes)
        self.assertIn("Log in", self.get("/"))
        self.assertEqual((self.site / "log/error.log").read_text().count("setting"), 0)
        self.run_program("-set_user", "ann", "open-sesame", program=self.site / "parlevosvr")

        for name in ("tpl/ok.htm", "css/parlevo.css", "smileys.txt", "tpl/Original/close.htm"):
            self.edit(name)
        self.edit("lang/Deutsch(German).txt", "S:Mine\n:Meins\n")
        with open(self.dist / "English.txt", "a") as release:
            release.write("S:A new phrase\n:A new phrase\n")
        self.ini.write_text(self.ini.read_text().replace("\nauto_login ", "\n#auto_login ").replace("\nport ", "\n#port "))
        start = self.site / "parlevosvr_start"
        as_new = start.read_text()
        start.write_text(as_new.replace("ulimit -Sn 1024", "ulimit -n 1024"))  # as earlier versions have it
        self.upgrade("0")
        self.assertIn("\nulimit -Sn 1024\n", as_new)
        self.assertEqual(start.read_text(), as_new)
        for name in ("tpl/ok.htm", "css/parlevo.css", "smileys.txt", "old/0/tpl/Original/close.htm"):
            self.assertIn("edited", (self.site / name).read_text(), name)
        self.assertIn("Meins", (self.site / "lang/Deutsch(German).txt").read_text())
        self.assertEqual((self.site / "lang/English.txt").read_text(), (self.dist / "English.txt").read_text())
        self.assertIn("1 Changes:[close.htm]", (self.site / "tpl/changes.txt").read_text())
        appended = self.ini.read_text().split("# Settings appended for version")[1]
        self.assertEqual([line for line in appended.splitlines() if line[:1].isalpha()], ["port 8132"])
        self.assertNotIn("\nauto_login ", self.ini.read_text())

        own = ("img/logo.png", "img/Deutsch(German)/logo.png", "tpl/define.txt", "tpl/Blue/define.txt", "tpl/mine.htm",
               "css/mine.css", "help/Deutsch(German)/contents.htm")
        dropped = ("tpl/dropped.htm", "tpl/Original/dropped.htm", "tpl/Deutsch(German)/login.htm", "help/cache/old.htm")
        for name in own + dropped:
            (self.site / name).parent.mkdir(exist_ok=True)
            self.edit(name)
        (self.site / "img/secret.png").symlink_to("/etc/shadow")
        self.shell(f"mv help ../elsewhere && ln -s ../elsewhere help && chown -R {USER} .", self.site)
        self.upgrade("1")
        self.assertEqual([name for name in own + dropped if (self.site / name).exists()], list(own))
        for name in ("img/secret.png", own[-1]):  # copying could show what only root may read, and takes room
            self.assertTrue((self.site / name).is_symlink(), name)
        for name in ("tpl/ok.htm", "css/parlevo.css"):
            self.assertEqual([("edited" in (self.site / at / name).read_text()) for at in (".", "old/1")], [False, True], name)
        self.run_program(program=self.site / "parlevosvr_start")
        self.wait_until_up()
        self.assertIn("+OK", self.run_program("-uid", "ann", program=self.site / "parlevosvr"))

        said = self.run_program("-uninstall_fast", "/other", program=self.site / "parlevosvr", status=1)
        self.assertIn(f"Expected dest [{self.site}]. Got [/other]", said)
        self.assertTrue(listens(PORT))
        self.run_program("-uninstall_fast", self.site, program=self.site / "parlevosvr")
        self.assertFalse(self.site.exists() or listens(PORT))
        self.assertEqual(list((self.home / "etc").iterdir()), [])

    # Only here do the pages come out of the archive, and with the words that a new settings file replaces.
    @unittest.skipUnless(chromium.PROGRAM, "it needs the package chromium-headless-shell")
    def test_an_installed_site_works_in_a_browser(self):
        from harness import Visitor
        self.install()
        ann = Visitor(SimpleNamespace(url=f"http://127.0.0.1:{PORT}", cookies={}), 1280)
        self.addCleanup(ann.driver.close)
        ann.open()
        ann.follow("Create an account")
        ann.fill({"User name": "ann", "Display name": "Ann", "Password": PASSWORD, "The password again": PASSWORD,
                  "E-mail address": "ann@test.example"})
        ann.follow("Create the account")
        ann.log_in("ann")
        ann.menu.see("Contacts")
        ann.go("Messages")
        ann.follow("New message")
        ann.fill({"To": "ann", "Subject": "A note", "Message": "Order the timber."})
        ann.follow("Send")
        ann.go("Messages")
        ann.follow("A note")
        ann.see("Order the timber.")
        ann.shot("message")

        ann.go("Discussions")
        ann.follow("New discussion")
        ann.fill({"Name": "Workshop"})
        ann.follow("Create the discussion")
        ann.go("Discussions")
        ann.follow("Workshop")
        ann.follow("New article")
        ann.fill({"Subject": "Shelves", "Text": "The oak has come."})
        ann.follow("Post")
        ann.shot("article")
        ann.go("Discussions")
        ann.follow("Search articles")
        ann.fill({"search_string": "oak"})
        eventually(lambda: ann.follow("Search") or "1 to 1 of 1" in ann.text(), "the article is not indexed")
        ann.shot("found")

        ann.go("Help")
        ann.fill({"Search the help": "moderated"})
        ann.follow("Search")
        ann.follow("Running a discussion")
        ann.see("Delete the discussion or Delete the room")
        ann.shot("help")
        for command in ("cmd_get_permissions", "cmd_ugroup_search", "cmd_new_ugroup"):  # groups of other kinds
            ann.command("cmd=" + command)
            self.assertNotRegex(ann.script("return document.body.textContent"), "(this|the|default|their) discussion")

    def test_installing_into_the_distribution_empties_nothing(self):
        sizes = {file.name: file.stat().st_size for file in self.dist.iterdir()}
        self.install(self.dist)
        self.assertEqual({name: (self.dist / name).stat().st_size for name in sizes}, sizes)
        self.assertIn("Installation Complete", (self.dist / "install.log").read_text())
        self.assertIn("already installed", self.run_program("-fastinstall", "0", "1", self.dist, status=1))

    def test_nothing_is_removed_or_upgraded_on_a_guess(self):
        (self.home / "elsewhere.ini").write_text(f"path {self.home}\n")
        (self.home / "relative.ini").write_text("path .\n")
        before = set(self.dist.iterdir())
        for options in ([], ["-ini", self.home / "elsewhere.ini"], ["-ini", self.home / "relative.ini"]):
            self.assertIn("Error", self.run_program(*options, "-uninstall", answers="y\ny\n", status=1))
        self.run_program("-fastinstall", "1", "1", self.home / "missing.ini", status=1)
        self.assertEqual(set(self.dist.iterdir()) - {self.dist / "upgrade.log"}, before)

    def test_an_upgrade_on_a_full_disk_says_so_and_is_completed_by_the_next(self):
        room = 3 * sum(file.stat().st_size for file in self.dist.iterdir()) + 20_000_000
        self.shell(f"mkdir 'my site' && mount -t tmpfs -o size={room},uid={USER} tmpfs 'my site'", self.home)
        self.addCleanup(self.shell, "umount -l 'my site'", self.home)
        self.install()
        self.run_program("-stop", program=self.site / "parlevosvr")
        self.edit("tpl/ok.htm")
        settings = self.ini.read_text()
        pictures = [bytes([n]) * (shutil.disk_usage(self.site).free // 4) for n in (1, 2)]  # too much to be there twice
        (self.site / "img/gallery").mkdir()
        for n, picture in enumerate(pictures):
            (self.site / f"img/gallery/{n}.jpg").write_bytes(picture)
        self.shell(f"mkdir -p old/0 img/moved && touch img/moved/1.jpg && chown -R {USER} . && "
                   "head -c 300000 /dev/zero >spare; cat /dev/zero >ballast || rm spare", self.site)
        said = self.upgrade("1", status=1)
        self.assertIn("The upgrade is NOT complete", said)
        self.assertIn("keep old/1/ and later ones", said)
        self.assertNotIn("Upgrade Completed", said)
        self.assertTrue(self.ini.read_text().startswith(settings))

        # Whoever makes room may delete the oldest backup, or move pictures to where the installer must not write.
        self.shell("rm -r ballast old/0 img/moved && mkdir ../moved && ln -s ../../moved img", self.site)
        for _ in range(2):
            self.upgrade("1")
            self.assertEqual([(self.site / f"img/gallery/{n}.jpg").read_bytes() == pictures[n] for n in (0, 1)], [True, True])
        self.assertIn("edited", (self.site / "old/1/tpl/ok.htm").read_text())
        self.run_program(program=self.site / "parlevosvr_start")
        self.wait_until_up()
        self.assertIn("Log in", self.get("/"))

    def test_what_root_upgrades_stays_its_users(self):
        self.run_program("-install", answers="yes\n1\nyes\nyes\n\n\n\n")  # Enter at the question for a directory
        self.site = self.home / "parlevo"
        self.ini = self.site / "parlevosvr.ini"
        self.wait_until_up()
        self.run_program("-fastinstall", "1", "1", self.ini, user=0, answers="yes\n")
        self.wait_until_up()
        self.assertEqual([file for file in self.site.rglob("*") if file.lstat().st_uid != USER], [])
        self.assertIn("has stopped", self.run_program("-stop", program=self.site / "parlevosvr"))

        # The log of the last run is root's now, and stays.
        self.upgrade("1")
        self.assertEqual([(self.dist / name).stat().st_uid for name in ("upgrade.log", "upgrade1.log")], [0, USER])

    def test_a_start_by_root_leaves_nothing_that_its_user_cannot_open(self):
        self.install()
        self.run_program("-stop", program=self.site / "parlevosvr")
        self.run_program(program=self.site / "parlevosvr_start", user=0)
        self.wait_until_up()
        self.run_program("-set_user", "ann", "open-sesame", program=self.site / "parlevosvr", user=0)
        self.run_program("-stop", program=self.site / "parlevosvr", user=0)
        said = self.run_program(program=self.site / "parlevosvr_start", status=1)
        self.shell(said[said.index("chown"):].splitlines()[0], "/")
        self.run_program(program=self.site / "parlevosvr_start")
        self.wait_until_up()

    def test_a_copy_in_another_place_runs_there_after_an_upgrade(self):
        self.install()
        self.run_program("-stop", program=self.site / "parlevosvr")
        self.site = self.site.rename(self.home / "new site")
        self.assertIn("Correct the setting path", self.run_program(program=self.site / "parlevosvr", status=1))
        self.ini = self.site / "parlevosvr.ini"
        self.ini.write_text(self.ini.read_text().replace("/my site", "/new site"))
        self.upgrade("0")
        self.run_program(program=self.site / "parlevosvr_start")
        self.wait_until_up()
        self.assertIn("/new site/", (self.site / "Administrator_Help.htm").read_text())

    def test_a_run_that_was_killed_is_made_up_for_by_the_next_upgrade(self):
        for options, sign in ((["0", "1", self.site], "tpl"), (["1", "1", self.ini], "old/1/tpl")):
            killed = subprocess.Popen([self.dist / "parlevosvr", "-fastinstall", *options], cwd=self.dist, user=USER,
                                      stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL)
            eventually((self.site / sign).exists, "no pages are installed")
            killed.kill()
            killed.wait()
            self.assertEqual(len(list(self.site.glob("*.unfinished"))), 1)
            self.upgrade("0")
            self.assertEqual(list(self.site.glob("*.unfinished")), [])
            self.assertTrue((self.site / "tpl/login.htm").exists())
            self.edit("tpl/define.txt")
        self.assertEqual((self.site / "tpl/define.txt").read_text(), "editededited")  # the killed upgrade had moved it away
        self.assertTrue((self.site / "Administrator_Help.htm").exists())
        self.assertEqual((self.site / "permission_groups.dat").read_bytes(), (TREE / "data/permission_groups.eg").read_bytes())

    def test_root_is_asked_and_gets_a_boot_entry(self):
        self.shell("mkdir -p /etc/init.d /etc/rc0.d /etc/rc1.d /etc/rc2.d /etc/rc3.d /etc/rc5.d /etc/rc6.d", self.home)
        self.run_program("-install", user=0, answers="1\nyes\n")  # no word on the licence is no
        self.assertFalse(Path("/etc/parlevosvr.ini").exists())
        self.run_program("-install", user=0, answers=f"9\n\n\nyes\n{self.site}//\n192.0.2.*\n\n")
        self.wait_until_up()
        self.assertIn(f"\npath {self.site}\n", Path("/etc/parlevosvr.ini").read_text())
        self.assertIn("\nadmin_from 192.0.2.*\n", Path("/etc/parlevosvr.ini").read_text())
        generator = "/usr/lib/systemd/system-generators/systemd-sysv-generator"
        if Path(generator).exists():
            self.shell(f"mkdir normal early late && {generator} $PWD/normal $PWD/early $PWD/late", self.home)
            self.assertTrue((self.home / "late/multi-user.target.wants/parlevosvr.init.service").is_symlink())
        self.shell("/etc/rc0.d/K30parlevosvr stop", "/")
        self.assertFalse(listens(PORT))
        self.shell("/etc/rc3.d/S80parlevosvr start >/dev/null 2>&1", "/")
        self.wait_until_up()
        self.assertIn("already installed", self.run_program("-install", user=0, answers="1\n", status=1))

        if Path(generator).parent.exists():  # links as an older version made them, and one that is switched off
            for level in (2, 3, 5):
                Path(f"/etc/rc{level}.d/S80parlevosvr.init").unlink()
            off = Path("/etc/rc5.d/K01parlevosvr.init")
            off.symlink_to("../init.d/parlevosvr.init")
            self.run_program("-fastinstall", "1", "0", "/etc/parlevosvr.ini", user=0, answers="no\n")
            self.assertEqual({f"{link.parent.name}/{link.name}" for link in Path("/etc").glob("rc?.d/*parlevosvr.init")},
                             {"rc2.d/S80parlevosvr.init", "rc3.d/S80parlevosvr.init", "rc5.d/K01parlevosvr.init"})
            off.unlink()
        self.run_program(program=self.site / "parlevosvr_uninstall", user=0, answers="Yes\n")
        self.assertTrue(self.site.exists())
        self.run_program(program=self.site / "parlevosvr_uninstall", user=0, answers="y\n\n")
        self.assertFalse(self.site.exists())
        self.assertEqual(list((self.home / "etc").rglob("*parlevo*")), [])

    def test_rc_local_keeps_its_mode_and_its_other_lines(self):
        self.shell("rm -rf /etc/rc0.d /etc/rc.d && mkdir /etc/rc.d 'my site' && touch 'my site/user_fields.dat'", self.home)
        self.ini.write_text(f"path {self.site}\n")
        rc_local = Path("/etc/rc.d/rc.local")
        rc_local.write_text("other\n")
        rc_local.chmod(0o751)
        for _ in range(2):
            self.run_program("-ini", self.ini, "-addstartup", user=0)
        self.assertEqual(rc_local.read_text().count("parlevosvr_start"), 1)
        self.run_program("-ini", self.ini, "-delstartup", user=0)
        self.assertEqual((rc_local.read_text(), rc_local.stat().st_mode & 0o777), ("other\n", 0o751))

    def test_the_development_script_renews_only_what_was_not_edited(self):
        tree = self.home / "tree"
        for folder in ("tools", "data"):
            shutil.copytree(TREE / folder, tree / folder)
        lay_out = f"tree/tools/lay_out.sh '{BUILD}/bin' 'my site'"
        self.shell(lay_out, self.home)
        self.assertEqual((self.site / "tpl/Original/ok.htm").read_bytes(), (TREE / "data/tpl/ok.htm").read_bytes())
        self.edit("tpl/ok.htm")
        self.shell("echo newer | tee -a tree/data/tpl/ok.htm >>tree/data/js/frame.js", self.home)
        said = self.shell(lay_out, self.home).decode()
        self.assertEqual(sorted(line.split(",")[0] for line in said.splitlines()), ["Kept tpl/ok.htm", "Renewed js/frame.js"])
        self.assertEqual([("newer" in (self.site / name).read_text()) for name in ("tpl/ok.htm", "js/frame.js")], [False, True])


if __name__ == "__main__":
    main()
