"""The real server, for the tests that are written in Python. Their first argument is the build folder."""
import contextlib
import os
import random
import shutil
import socket
import subprocess
import sys
import tempfile
import time
import urllib.parse
import urllib.request
from pathlib import Path

TREE = Path(__file__).resolve().parents[2]
BUILD = Path(sys.argv[1]).resolve()
PASSWORD = "open-sesame"
PATIENCE_S = 30  # only bounds a failing test
SKIPPED = 77  # ctest's SKIP_RETURN_CODE


def queued_times(process="self"):
    """For how many seconds each thread of it, and of all processes below, has been ready to run without running."""
    times = {}
    for thread in Path(f"/proc/{process}/task").glob("*"):
        with contextlib.suppress(OSError):  # it has ended, or the system does not tell
            times[thread.name] = int((thread / "schedstat").read_text().split()[1]) / 1e9
            for child in (thread / "children").read_text().split():
                times |= queued_times(child)
    return times


def eventually(attempt, failure, not_yet=()):
    """The first true result of attempt(), which may also raise one of `not_yet`. `failure` is a text, or gives one.
    Time in which a busy machine kept the test waiting does not count."""
    start, pause_s, queued_before = time.monotonic(), 0.01, None
    while True:
        reason = ""
        try:
            if result := attempt():
                return result
        except not_yet as error:
            reason = f" ({error})"
        passed_s = time.monotonic() - start
        if passed_s > 1 and queued_before is None:  # few waits come so far
            queued_before = queued_times()
        if passed_s > PATIENCE_S:
            queued_s = max((queued - queued_before.get(thread, 0) for thread, queued in queued_times().items()), default=0)
            if passed_s - queued_s > PATIENCE_S:
                raise AssertionError((failure() if callable(failure) else failure) + reason)
        time.sleep(pause_s)
        pause_s = min(pause_s * 1.5, 0.1)


class Server:
    """An installation of its own, as test_server in tests/support makes one."""

    def __init__(self, settings=""):
        self.dir = Path(tempfile.mkdtemp(prefix="parlevo-browser-"))
        self.port = self._free_port()
        self.url = f"http://127.0.0.1:{self.port}"
        self.cookies = {}  # what post() sends
        self.process = None
        subprocess.run([TREE / "tools/lay_out.sh", BUILD / "bin", self.dir], check=True)
        (self.dir / "parlevosvr.ini").write_text(
            f"{settings}\npath {self.dir}\ndomain test.example\nport {self.port}\nextra_ports {self.port}\n"
            f"ssl_port {self.port + 1}\nextra_ssl_ports {self.port + 1}\nweb_message_refresh 1 second\n"
            "languages English\nerror_auto_restart false\njabber_gateways_enabled false\n",
            encoding="utf-8")

    def _free_port(self):
        """Claimed in the same way as by free_port() of the other tests, which run at the same time."""
        while True:
            port = random.randrange(20000, 32000, 2)
            self._claim = socket.socket(socket.AF_UNIX)
            try:
                self._claim.bind(f"\0parlevo-test-port-{port}".ljust(108, "\0"))
                for each in (port, port + 1):
                    socket.create_server(("", each)).close()
                return port
            except OSError:
                self._claim.close()

    def start(self):
        with open(self.dir / "console.txt", "w") as console:
            self.process = subprocess.Popen([self.dir / "parlevosvr", "-ini", self.dir / "parlevosvr.ini", "-nodetach"],
                                            stdout=console, stderr=console)
        eventually(lambda: "Initialisation Complete" in self.read("console.txt") or self.process.poll() is not None,
                   "The server did not start")
        assert self.process.poll() is None, "The server did not start:\n" + self.read("console.txt")

    def stop(self):
        self.process.terminate()
        status, self.process = self.process.wait(), None
        console = self.read("console.txt")
        assert status == 0 and "Sanitizer:" not in console and "runtime error:" not in console, f"{status}\n{console}"

    def remove(self):
        try:
            if self.process:
                self.stop()
        finally:
            self._claim.close()
            if os.environ.get("PARLEVO_KEEP"):
                print("Kept", self.dir)
            else:
                shutil.rmtree(self.dir)

    def read(self, name):
        return (self.dir / name).read_text(errors="replace")

    def post(self, **fields):
        """A request beside the browser; the reply's text."""
        cookies = "; ".join(f"{name}={value}" for name, value in self.cookies.items())
        request = urllib.request.Request(self.url + "/parlevo", urllib.parse.urlencode(fields).encode(),
                                         {"Cookie": cookies} if cookies else {})
        with urllib.request.urlopen(request) as reply:
            return reply.read().decode()

    def sign_up(self, name, display=None):
        """The first account is the administrator's."""
        self.post(cmd="r_newuser", user=name, display=display or name.title(), email=f"{name}@test.example",
                  **{"pass": PASSWORD, "pass2": PASSWORD})


def add_slave(master, hid, settings=""):
    """A slave of that server, not yet started. The master, which needs "domain 127.0.0.1", starts after this call."""
    address = f"127.0.0.{hid}"  # so that a browser takes it for another site
    slave = Server(f"{settings}\ndomain {address}\nhid {hid}\nslave_pass pw\nmaster 127.0.0.1:{master.port}")
    slave.url = f"http://{address}:{slave.port}"
    with open(master.dir / "slaves.dat", "a") as table:
        table.write(f"hid {hid}\nhost {address}\npassword pw\nport {slave.port}\nmax_groups 5\n")
    return slave
