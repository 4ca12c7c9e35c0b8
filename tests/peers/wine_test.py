"""A real download, run by wine. That takes no box, only the packages that tools/packages.sh names for it."""
import io
import os
import random
import re
import shutil
import subprocess
import sys
import tempfile
import unittest
import urllib.request
import zipfile
from pathlib import Path

from peers import TREE, Server, cannot_run

sys.path.insert(0, str(TREE / "src/client/stub"))
import build as stub

PATIENCE_S = 400  # wine's first start fills a whole drive C:
# Stored blocks, blocks with codes of their own, and long matches.
MIXED = random.Random(1).randbytes(70_000) + (TREE / "docs/formats.md").read_bytes() + bytes(5000)


def archive_of(members):
    out = io.BytesIO()
    with zipfile.ZipFile(out, "w", zipfile.ZIP_DEFLATED) as archive:
        for name, content in members.items():
            archive.writestr(name, content)
    return out.getvalue()


class Download(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.work = Path(tempfile.mkdtemp(prefix="parlevo-wine-"))
        cls.addClassCleanup(shutil.rmtree, cls.work, ignore_errors=True)
        cls.drive = cls.work / "wine/drive_c"
        os.environ.update(WINEPREFIX=str(cls.work / "wine"), WINEDEBUG="-all", WINEDLLOVERRIDES="mscoree,mshtml=")
        os.environ.pop("DISPLAY", None)
        (cls.work / "wine").mkdir()
        subprocess.run(["wineserver", f"-p{PATIENCE_S}"], check=True, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        cls.addClassCleanup(subprocess.run, ["wineserver", "-k"])

        source = Path(__file__).resolve().with_name("setup_program.c")
        cls.setup = stub.link(cls.work, [source], (stub.HERE / "windows.h").read_text() + source.read_text())
        cls.server = Server()
        cls.addClassCleanup(cls.server.remove)
        client = cls.server.dir / "client"
        (client / "deep/down").mkdir(parents=True)
        (client / "deep/down/mixed.bin").write_bytes(MIXED)
        (client / "client.add").write_text("deep/down/mixed.bin\n")
        (client / "Parlevo21a.zip").write_bytes(archive_of({"Parlevo.exe": cls.setup, "empty/": "", "Español": MIXED}))
        cls.server.start()

    def get(self, name):
        with urllib.request.urlopen(f"{self.server.url}/files/{name}") as reply:
            return reply.read()

    def run_program(self, program):
        """Its status, what it says, and the command line of the setup program if that has run."""
        command = self.drive / "command"
        command.unlink(missing_ok=True)
        (self.work / "download.exe").write_bytes(program)
        with open(self.work / "errors", "w") as errors:  # a pipe would be kept open by wine's own services
            done = subprocess.run(["wine", "download.exe"], cwd=self.work, stdout=errors, stderr=errors, timeout=PATIENCE_S)
        return done.returncode, (self.work / "errors").read_text(), command.exists() and command.read_text()

    def unpacked(self):
        return [path for path in self.drive.glob("users/**/parlevo*")]

    def test_unpacks_runs_the_setup_and_clears_up(self):
        status, said, command = self.run_program(self.get("Parlevo21a_English.exe"))
        self.assertEqual((status, command, self.unpacked()), (7, r".\Parlevo.exe -setup", []), said)
        self.assertTrue((self.drive / "mixed.bin").read_bytes() == MIXED)

        others = next(self.drive.glob("users/**/Temp")) / "parlevo"
        others.mkdir()
        self.addCleanup(shutil.rmtree, others)
        (others / "keep").touch()
        status, said, command = self.run_program(self.get("client/setup.exe?path=C:%5CMy+Chat&user=ann"))
        self.assertEqual((status, command), (7, r'.\Parlevo.exe -setup "C:\My Chat" -stop'), said)
        self.assertIn("default_user ann\n", (self.drive / "config1.ini").read_text())
        self.assertEqual((self.unpacked(), os.listdir(others)), ([others], ["keep"]))

    def test_a_damaged_one_says_so_and_starts_nothing(self):
        good = self.get("Parlevo21a_English.exe")
        front = good[:good.index(b"PK\3\4", stub.STUB_BYTES)]

        def flipped(at):
            return good[:at] + bytes([good[at] ^ 1]) + good[at + 1:]

        def holding(members):
            archive = archive_of(members)
            return re.sub(rb"ZipSize=\d+", b"ZipSize=%d" % len(archive), front) + archive

        cases = {"cut short": (good[:-100], "damaged"),
                 "only the stub": (good[:stub.STUB_BYTES], "damaged"),
                 "a bit of the data": (flipped(good.index(b"mixed.bin") + 5000), "damaged"),
                 "a bit of a name": (flipped(good.rindex(b"config1.ini")), "damaged"),
                 "no program": (holding({"other": "x"}), "could not be started")}
        for name in "../out", "a\\..\\..\\out", ".. /out", "/out", "C:out":
            cases[name] = holding({"Parlevo.exe": self.setup, name: "x"}), "outside its own folder"
        for name, (program, message) in cases.items():
            with self.subTest(name):
                status, said, command = self.run_program(program)
                self.assertEqual((status, command, self.unpacked()), (1, False, []), said)
                self.assertIn(message, said)

    def test_the_committed_stub_is_what_its_source_gives(self):
        if "version 14." not in subprocess.check_output(["clang", "--version"], text=True):
            self.skipTest("another compiler gives other bytes")
        subprocess.run([sys.executable, stub.HERE / "build.py", self.work / "stub.bin"], check=True)
        self.assertTrue((self.work / "stub.bin").read_bytes() == (stub.HERE / "stub.bin").read_bytes())


if __name__ == "__main__":
    if missing := [tool for tool in ("wine", "wineserver", "clang", "lld-link", "llvm-rc") if not shutil.which(tool)]:
        cannot_run("this test needs " + ", ".join(missing))
    unittest.main(argv=[sys.argv[0], *sys.argv[2:]], verbosity=2)
