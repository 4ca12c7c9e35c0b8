"""Does it last? Browsers, desktop clients, mail both ways, news, a slave, imports and new certificates at once, with
kill -9 at random moments.

    python3 bench/soak.py BUILD_FOLDER [MINUTES]

Every text carries a mark. At the end each one that was answered as done must be there, once. No server may need ever
more memory or descriptors. It reports those of each server's life, and the longest wait of a small request. With
build/debug the sanitizers watch.
"""
import collections
import contextlib
import itertools
import os
import random
import re
import signal
import smtplib
import socket
import socketserver
import ssl
import subprocess
import sys
import threading
import time
import urllib.parse
import urllib.request
from pathlib import Path

sys.path[:0] = [str(Path(__file__).resolve().parents[1] / "tests" / folder) for folder in ("support", "peers")]
from installation import PASSWORD, Server, add_slave, eventually
from peers import User, listens

MINUTES = float(sys.argv[2]) if len(sys.argv) > 2 else 30
LIFE_S = (MINUTES * 2, MINUTES * 8)  # between two kills
PAUSE_S = 0.1  # of each sender
TEXT = "Some words to fill a line, for the index to chew on.\n" * 20
SETTINGS = """fts_enabled true\nmax_daily_posts_per_user -1\nmax_daily_anonymous_nntp_posts_per_ip -1\nnntp_must_auth false
itemspace 5 GB\nfilespace 5 GB\nweb_message_refresh 5 seconds\ngive_email_bounces true"""
GROUP, ROOM = 1, 2

numbers, done, failed = itertools.count(), collections.defaultdict(list), collections.Counter()
over = threading.Event()
socket.setdefaulttimeout(30)
os.environ.setdefault("ASAN_OPTIONS", "quarantine_size_mb=32")  # what it keeps of freed memory looks like growth


class Client:
    """The desktop client of a new user, logged in."""

    def __init__(self, server, name):
        server.sign_up(name)
        self.server, self.token = server, ""
        self.token = re.search(r"^tok (\S+)", self.send("", r_login=1, user=name, **{"pass": PASSWORD}), re.M)[1]

    def request(self, command, **fields):
        return urllib.parse.urlencode(fields | {"cmd": command, "tok": self.token, "v1": "2.9e"}).encode()

    def send(self, command, **fields):
        request = urllib.request.Request(self.server.url + "/parlevo", self.request(command, **fields), {"Pragma": "no-cache"})
        with urllib.request.urlopen(request) as reply:
            return reply.read().decode(errors="replace")

    def listen(self, command, **fields):
        body = self.request(command, **fields)
        with socket.create_connection(("127.0.0.1", self.server.port), 5) as link:
            link.sendall(b"POST /parlevo HTTP/1.0\r\nConnection: keep-alive\r\nContent-Length: %d\r\n\r\n%s" % (len(body), body))
            while link.recv(65536) and not over.is_set():
                pass

    def send_at_once(self, command, all_fields):
        """Several requests before the first reply; the replies that came."""
        bodies = [self.request(command, **fields) for fields in all_fields]
        head = b"POST /parlevo HTTP/1.0\r\nConnection: keep-alive\r\nContent-Length: %d\r\n\r\n"
        with socket.create_connection(("127.0.0.1", self.server.port)) as link, link.makefile("rb") as stream:
            link.sendall(b"".join(head % len(body) + body for body in bodies))
            for _ in bodies:
                length = 0
                while (line := stream.readline()).strip():
                    if name := re.match(rb"(?:Content-Length|CL): ", line):
                        length = int(line[name.end():])
                yield stream.read(length).decode(errors="replace")

    def all_messages(self):
        pages, first = [], 1
        while first:
            pages.append(self.send("cmd_all_messages", msg_from=first))
            first = (more := re.search(r"^more_messages (\d+)", pages[-1], re.M)) and more[1]
        return "".join(pages)


def news(*commands):
    """The answer to the last: a command, or an article. `XOVER` gives all its lines."""
    with socket.create_connection(("127.0.0.1", nntp_port)) as link, link.makefile(errors="replace") as lines:
        answer = lines.readline()
        for command in commands:
            link.sendall(command.replace("\n", "\r\n").encode() + b"\r\n")
            answer = lines.readline()
        return "".join(itertools.takewhile(lambda line: line != ".\n", lines)) if answer.startswith("224") else answer


def mail(to, mark):
    with smtplib.SMTP("127.0.0.1", smtp_port, "far.example") as smtp:
        smtp.helo()
        smtp.mail("sue@far.example")
        smtp.rcpt(to)
        return smtp.data(f"From: sue@far.example\nSubject: {mark}\n\n{TEXT}")[0] == 250


class Relay(socketserver.StreamRequestHandler):
    """Where the master's mail goes. Until all is over it refuses some for good, some for now, and hangs up on some."""
    taken, perhaps_repeated = [], set()

    def handle(self):
        self.in_doubt = None  # the server may be killed before it has noted that this one was taken
        with contextlib.suppress(OSError):
            self.talk()
        self.perhaps_repeated.add(self.in_doubt)

    def talk(self):
        answer = "220 ready"
        while self.wfile.write(answer.encode() + b"\r\n") and (line := self.rfile.readline()):
            answer, is_moody, self.in_doubt = "250 ok", random.random() < 0.05 and not over.is_set(), None
            if line.startswith(b"RCPT"):
                mark = re.search(r"mark\d+x", line.decode())[0]
                answer = "550 no such user" if mark.endswith("7x") else "450 not now" if is_moody else answer
            elif line.startswith(b"DATA"):
                self.wfile.write(b"354 go on\r\n")
                while (line := self.rfile.readline()) != b".\r\n":
                    if not line:
                        return
                if is_moody:
                    return
                self.in_doubt = mark
                self.taken.append(mark)

    @classmethod
    def marks(cls):
        return [mark for at, mark in enumerate(cls.taken) if mark not in cls.perhaps_repeated or mark not in cls.taken[:at]]


def new_mark():
    return f"mark{next(numbers)}x"


def keep_doing(name, act):
    """`act` gets a new mark and says whether it was answered as done, or which marks were."""
    def loop():
        while not over.wait(PAUSE_S):
            mark = new_mark()
            try:
                if answered := act(mark):
                    done[name] += answered if isinstance(answered, list) else [mark]
                    continue
            except (OSError, smtplib.SMTPException, urllib.request.http.client.HTTPException):
                pass
            failed[name] += 1
    thread = threading.Thread(target=loop, name=name)
    thread.start()
    return thread


def usage(server):
    process = Path(f"/proc/{server.process.pid}")
    return int(re.search(r"VmRSS:\s*(\d+)", (process / "status").read_text())[1]) // 1024, len(os.listdir(process / "fd"))


def sanitizers_are_quiet(server):
    console = server.read("console.txt")
    assert "Sanitizer:" not in console and "runtime error:" not in console, console


def probe(mark):
    life, start = master.process, time.monotonic()
    was_up = time.monotonic() > started[master]
    urllib.request.urlopen(master.url + "/blank.htm").read()
    if was_up and life is master.process:
        waits.append(time.monotonic() - start)
    return True


def kill(server):
    """With its watchdog, which would go over to the next server."""
    server.process.kill()
    server.process.wait()
    for command_line in Path("/proc").glob("[0-9]*/cmdline"):
        try:
            if command_line.read_bytes().startswith(f"{server.dir}/parlevowatch\0".encode()):
                os.kill(int(command_line.parent.name), signal.SIGKILL)
        except OSError:
            pass  # it has ended by itself


def grows(readings):
    """Whether the second half of a life has needed clearly more than the first."""
    _, (mb, files), _, (last_mb, last_files) = readings
    return last_mb > mb * 1.5 + 20 or last_files > max(files + 50, 200)  # 60 files of each kind stay open


def kill_at_random(until):
    while (left_s := until - time.monotonic()) > 0:
        server, readings = random.choice([master, master, slave]), []
        life_s = min(random.uniform(*LIFE_S), left_s)
        for _ in range(4):
            time.sleep(life_s / 4)
            assert master.process.poll() is None and slave.process.poll() is None, "A server died by itself"
            readings.append(usage(server))
        print("master" if server is master else "slave ", f"over {life_s:3.0f} s: MB", *(each[0] for each in readings),
              " descriptors", *(each[1] for each in readings), flush=True)
        growing.append(grows(readings))
        started[server] = float("inf")
        kill(server)
        sanitizers_are_quiet(server)
        server.start()
        started[server] = time.monotonic()


spare = Server()  # for its ports
smtp_port, nntp_port = spare.port, spare.port + 1
relay = socketserver.ThreadingTCPServer(("127.0.0.1", 0), Relay)
relay.daemon_threads = True
threading.Thread(target=relay.serve_forever, daemon=True).start()
master = Server(f"{SETTINGS}\ndomain 127.0.0.1\nsmtp_listen true\nsmtp_port {smtp_port}\nnntp_listen true\nnntp_port {nntp_port}"
                f"\nsmtp_host 127.0.0.1:{relay.server_address[1]}")
slave = add_slave(master, 2, SETTINGS)
started, waits, growing = {master: 0, slave: 0}, [], []
try:
    master.start()
    slave.start()
    eventually(lambda: listens(smtp_port) and listens(nntp_port), "No mail or news")
    ann, bea = User(master, "ann"), User(master, "bea")
    cid, dan, eve, gil = (Client(master, name) for name in ("cid", "dan", "eve", "gil"))
    far = Client(slave, "far")
    ann.send("r_newgroup", title="Soak", usenet="local.soak", isnntp="on", defaultpost="on", isworld="on", days=10)
    ann.send("r_newchat", title="Lounge", defaultpost="on", ispersistent="on")
    to_dan = {"to_hid": 1, "to_uid": 4, "to_group": 0, "to_display": "Dan"}
    article = "From: sue@far.example\nNewsgroups: local.soak\nSubject: {}\n\n" + TEXT + "."

    def look_around(mark):
        for command in "r_popup_sub", "group_items", "cmd_list_groups", "cmd_friends", "ft_search", "cmd_chat_items":
            bea.send(command, gid=ROOM if "chat" in command else GROUP, search_string="chew")
        return True

    def send_several(mark):
        marks = [mark, new_mark(), new_mark()]
        replies = gil.send_at_once("u_send_message", [to_dan | {"subject": each, "message": TEXT} for each in marks])
        return [each for each, reply in zip(marks, replies) if "result success" in reply]

    def import_users(mark):
        names, file = [mark] + [new_mark() for _ in range(19)], master.dir / "staff.txt"
        file.write_text("".join(f'user="{name}" pass="{PASSWORD}"\n' for name in names))
        answer = subprocess.run([master.dir / "parlevosvr", "-ini", master.dir / "parlevosvr.ini", "-addusers", file],
                                capture_output=True, text=True).stdout
        over.wait(5)
        return names if f"Added {len(names)} users" in answer else []

    def renew_certificate(mark):
        certificate, key = (master.dir / f"{name}_127.0.0.1.pem" for name in ("certificate", "private_key"))
        subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes",
                        "-subj", f"/CN={mark}", "-keyout", key, "-out", certificate], check=True, capture_output=True)
        (master.dir / "work/parlevo.reload").touch()
        over.wait(10)
        return ssl.get_server_certificate(("127.0.0.1", master.port + 1)) == certificate.read_text()

    to_inbox = {
        "browser to user": lambda mark: "Sent to" in ann.send("u_send_message", subject=mark, message=TEXT, **to_dan),
        "client to user": lambda mark: "result success" in cid.send("u_send_message", subject=mark, message=TEXT, **to_dan),
        "slave's user to user": lambda mark: "result success" in far.send("u_send_message", subject=mark, message=TEXT, **to_dan),
        "mail to user": lambda mark: mail("dan@127.0.0.1", mark),
        "client, three at once": send_several,
    }
    to_group = {
        "browser to group": lambda mark: "Successfully" in ann.send("r_post", gid=GROUP, subject=mark, message=TEXT, attach=("a.bin", b"x" * 3000)),
        "mail to group": lambda mark: mail(f"1_{GROUP}@127.0.0.1", mark),
        "newsreader to group": lambda mark: news("POST", article.format(mark)).startswith("240"),
    }
    to_room = {"client to room": lambda mark: re.match("result success|OK", cid.send("cmd_chat_say", gid=ROOM, message=mark))}
    to_relay = {"client to mail address": lambda mark: "result success" in gil.send(
        "u_send_message", to=f"{mark}@far.example", subject=mark, message=TEXT)}
    to_accounts = {"imported user": import_users}
    readers = {"browser reads": look_around, "small request": probe, "client listens": lambda _: not dan.listen("cmd_updates"),
               "client is in the room": lambda _: not eve.listen("cmd_changes", gid=ROOM, zelvik_listen="true"),
               "new certificate": renew_certificate}
    threads = [keep_doing(*each) for each in
               (to_inbox | to_group | to_room | to_relay | to_accounts | readers).items()]
    try:
        kill_at_random(time.monotonic() + MINUTES * 60)
    finally:
        over.set()
        for thread in threads:
            thread.join()

    eventually(lambda: listens(nntp_port), "No news")
    room = b"".join(bucket.read_bytes() for bucket in (master.dir / "items" / str(ROOM)).glob("*.idx")).decode(errors="replace")
    eventually(lambda: not any((master.dir / "work").glob("email.*")), "The queue of mail does not end")
    bounced = re.findall(r"message to <(mark\d+x)@", gil.all_messages())
    accounts = re.findall(r"^v:.*?\|0:(mark\d+x)\|", master.read("users.dat"), re.M)
    stored = [(to_inbox, dan.all_messages()), (to_group, news("GROUP local.soak", "XOVER 1-")), (to_room, room),
              (to_relay, " ".join(Relay.marks() + bounced)), (to_accounts, " ".join(accounts))]
    sound = bool(done["new certificate"]) and not any(growing)
    for senders, text in stored:
        found = collections.Counter(re.findall(r"mark\d+x", text))
        for name in senders:
            lost, doubled = sum(found[mark] == 0 for mark in done[name]), sum(found[mark] > 1 for mark in done[name])
            print(f"{name:22}{len(done[name]):7} done, {failed[name]:5} not answered, {lost} lost, {doubled} doubled")
            sound &= bool(done[name]) and not lost and not doubled
    print(f"{len(done['new certificate'])} new certificates; {sum(growing)} of {len(growing)} lives with ever more memory or files")
    waits.sort()
    print(f"{len(waits)} small requests: half within {waits[len(waits) // 2] * 1000:.1f} ms, "
          f"99 % within {waits[len(waits) * 99 // 100] * 1000:.0f} ms, the longest {waits[-1] * 1000:.0f} ms")
finally:
    for server in slave, master, spare:
        server.remove()
sys.exit(not sound)
