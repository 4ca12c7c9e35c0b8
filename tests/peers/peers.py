"""The real server beside other people's servers and clients, for the tests in this folder.

    class Mailbox(PeerTest):
        def test_new_mail_is_announced(self):
            home = self.folder("dovecot")                      # empty, and open to the users that a peer becomes
            self.peer("dovecot -F -c dovecot.conf", home, 110) # runs until the test ends; waits for that port
            server = self.server("check_email_min_interval 1") # ours, started
            self.shell("date >mail/ann/new/1", home)           # to its end; fails the test unless its status is 0

    if __name__ == "__main__":
        main("dovecot")                                        # the programs that this file needs

Each file runs in a box: namespaces of its own for network, mounts and processes. There the peers that fetch.sh has
unpacked appear under /usr, all ports of 127.* are free, nothing reaches another machine, and every process ends with
the test. That takes root. Where there is no box or no peer, the file is skipped; with CI=true it fails.

By hand: tests/peers/fetch.sh; python3 tests/peers/news_test.py build/release [-k PART_OF_A_NAME].
"""
import html
import os
import re
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import unittest
import urllib.parse
import urllib.request
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[1] / "support"))
from installation import PASSWORD, PATIENCE_S, SKIPPED, TREE, Server, eventually

CACHE = TREE / "build/peers"
BOX = ["unshare", "-mnpf", "--mount-proc", "--kill-child", "sh", "-c",
       'ip link set lo up && mount -t overlay overlay -o "lowerdir=$0/usr:/usr" /usr && "$@"', CACHE]


def listens(port, address="127.0.0.1"):
    with socket.socket() as probe:
        return probe.connect_ex((address, port)) == 0


def form_part(name, value):
    file, data = (f'; filename="{value[0]}"', value[1]) if isinstance(value, tuple) else ("", str(value).encode())
    return f'--next-field\r\nContent-Disposition: form-data; name="{name}"{file}\r\n\r\n'.encode() + data + b"\r\n"


class User:
    """Signed up, and logged in as with a browser."""

    def __init__(self, server, name):
        server.sign_up(name)
        self.url, self.token = server.url + "/parlevo", ""
        self.browser = urllib.request.build_opener(urllib.request.HTTPCookieProcessor())
        page = self.send("", r_login="Login", user=name, **{"pass": PASSWORD})
        self.token = re.search(r"tok=(\d+_\d+_[1-9]\d*)", page)[1]

    def send(self, command, **fields):
        """The text of the page that it ends on. A field that is a pair of name and bytes is a file."""
        fields |= {"cmd": command, "tok": self.token} if self.token else {"cmd": command}
        request = urllib.request.Request(self.url, urllib.parse.urlencode(fields).encode())
        if any(isinstance(value, tuple) for value in fields.values()):
            request.data = b"".join(form_part(*field) for field in fields.items()) + b"--next-field--\r\n"
            request.add_header("Content-Type", "multipart/form-data; boundary=next-field")
        with self.browser.open(request) as reply:
            return html.unescape(reply.read().decode(errors="replace"))

    def sees(self, text, command, **fields):
        eventually(lambda: text in self.send(command, **fields), lambda: f"No '{text}' in {self.send(command, **fields)}")


class PeerTest(unittest.TestCase):
    def server(self, settings="", start=True):
        server = Server(settings)
        self.addCleanup(server.remove)
        if start:
            server.start()
        return server

    def folder(self, name):
        folder = Path(tempfile.mkdtemp(prefix=f"parlevo-{name}-"))
        folder.chmod(0o755)
        if os.environ.get("PARLEVO_KEEP"):
            print("Kept", folder)
        else:
            self.addCleanup(shutil.rmtree, folder, ignore_errors=True)
        return folder

    def shell(self, script, folder, input=b""):
        """Its standard output, as bytes."""
        done = subprocess.run(["sh", "-ec", script], cwd=folder, input=input, capture_output=True, timeout=PATIENCE_S)
        self.assertEqual(done.returncode, 0, f"{script}\n{(done.stdout + done.stderr).decode(errors='replace')}")
        return done.stdout

    def peer(self, command, folder, port, address="127.0.0.1"):
        """What it prints goes to peer.out in its folder."""
        with open(folder / "peer.out", "w") as out:
            peer = subprocess.Popen(["sh", "-c", command], cwd=folder, stdin=subprocess.DEVNULL, stdout=out, stderr=out,
                                    start_new_session=True)

        def stop():
            os.killpg(peer.pid, signal.SIGKILL)
            peer.wait()
            eventually(lambda: not listens(port, address), f"'{command}' does not end")

        self.addCleanup(stop)
        eventually(lambda: listens(port, address), lambda: f"'{command}' does not listen:\n{(folder / 'peer.out').read_text()}")


def cannot_run(reason):
    in_ci = os.environ.get("CI") == "true"
    print("Failed:" if in_ci else "Skipped:", reason)
    sys.exit(1 if in_ci else SKIPPED)


def main(*programs):
    os.environ["PATH"] += ":/usr/sbin:/usr/lib/news/bin:/usr/lib/postfix/sbin"
    if not os.environ.get("PARLEVO_IN_BOX"):
        if not (CACHE / "packages").exists():
            cannot_run("the peers are not unpacked; tests/peers/fetch.sh does that")
        if os.geteuid() != 0:
            cannot_run("only root can give the peers namespaces and users of their own")
        trial = subprocess.run([*BOX, "true"], capture_output=True, text=True)
        if trial.returncode != 0:
            cannot_run("this machine allows no namespaces or no overlay mount: " + trial.stderr.strip())
        os.environ["PARLEVO_IN_BOX"] = "1"
        os.execvp(BOX[0], [*BOX, sys.executable, "-B", *sys.argv])
    if missing := [program for program in programs if not shutil.which(program)]:
        cannot_run("this test needs " + ", ".join(missing))
    unittest.main(argv=[sys.argv[0], *sys.argv[2:]], verbosity=2)
