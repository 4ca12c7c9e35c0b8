"""A desktop client that knows only what docs/formats.md says."""
import re
import socket
import sys
import unittest
import urllib.parse

from peers import PASSWORD, PATIENCE_S, PeerTest


def unescaped(field):
    return re.sub(r"\\(.?)", lambda m: {"n": "\n", "r": "\r", "c": ":", "b": "|"}.get(m[1], "\\"), field)


class Lines:
    def __init__(self, body, is_push):
        self.is_push = is_push
        self.lines = [line.partition(" ")[::2] for line in body.decode().split("\r\n") if line]

    def all(self, key):
        return [[unescaped(field) for field in value.split(":")] for name, value in self.lines if name == key]

    def __getitem__(self, key):
        assert self.all(key), f"No {key} in {self.lines}"
        return self.all(key)[0]


class Connection:
    def __init__(self, port):
        with socket.create_connection(("127.0.0.1", port), PATIENCE_S) as link:
            self.stream = link.makefile("rwb")

    def ask(self, **fields):
        form = urllib.parse.urlencode(fields | {"v1": "2.9e"}).encode()
        self.stream.write(b"POST /parlevo HTTP/1.0\r\nCL: %d\r\n\r\n%s" % (len(form), form))
        self.stream.flush()
        while (lines := self.read()).is_push:
            pass
        return lines

    def read(self):
        head = dict(line.decode().strip().partition(": ")[::2] for line in iter(self.stream.readline, b"\r\n")
                    if line or sys.exit("The server has hung up"))
        return Lines(self.stream.read(int(head.get("CL") or head["Content-Length"])), "KaltoMessage" in head)

    def push(self, kind):
        """The next of that kind."""
        while not (lines := self.read())["TYPE"][0].startswith(kind):
            pass
        return lines


class Client:
    def __init__(self, test, server, name):
        self.test, self.port = test, server.port
        self.login = self.connect().ask(r_login="Login", user=name, **{"pass": PASSWORD})
        self.token, self.hid, self.uid = (self.login[key][0] for key in ("tok", "my_hid", "my_uid"))

    def connect(self):
        connection = Connection(self.port)
        self.test.addCleanup(connection.stream.close)
        return connection

    def ask(self, command, on=None, **fields):
        lines = (on or self.connect()).ask(cmd=command, tok=self.token, **fields)
        assert lines.lines[0] in (("result", "success"), ("+", "OK")), lines.lines
        return lines


class DesktopClient(PeerTest):
    def test_logs_in_listens_and_is_told_what_happens(self):
        server = self.server("max_file_size 2MB\nuser_quota 1MB")
        for name in "ann", "bob":
            server.sign_up(name)
        ann = Client(self, server, "ann")
        room = ann.ask("r_newchat", title="Lobby", defaultpost="on")["gid"][0]
        bob = Client(self, server, "bob")
        self.assertEqual(bob.login["ser_data"][:3], ["2097152", "20000", "10"])
        self.assertEqual([len(bob.login[key]) for key in ("ser_data", "sd", "vv", "prefs")], [26, 6, 20, 321])
        status = bob.ask("s_info")["vv"]
        self.assertEqual((status[9], status[18]), ("0", "1024"))

        bob.ask("u_friends_add", hid=ann.hid, uid=ann.uid)
        held = bob.connect()
        waiting = bob.ask("cmd_updates", held)
        self.assertEqual(waiting["listen"], ["connection"])
        self.assertIn([ann.hid, ann.uid, "2", "Ann"], [friend[:4] for friend in waiting.all("friend")])

        ann.ask("u_send_message", to="bob", message="Hello:\nBob")
        self.assertEqual(held.push("msg2")["message"], ["Hello:\nBob"])
        ann.ask("cmd_set_state", state=3)
        self.assertEqual(held.push("friend")["TYPE"][1:3], [ann.uid, "3"])
        ann.ask("u_talk", hid=bob.hid, uid=bob.uid)
        self.assertEqual(held.push("talk")["TYPE"], [f"talk {ann.hid}", ann.uid, "1", "Ann"])
        in_room = bob.connect()
        bob.ask("cmd_changes", in_room, gid=room)
        ann.ask("cmd_chat_say", gid=room, message="Welcome")
        self.assertEqual(in_room.push("addline")["message"], ["Welcome"])


if __name__ == "__main__":
    unittest.main(argv=[sys.argv[0], *sys.argv[2:]], verbosity=2)
