"""Both gateways: Jabber against Prosody, and ICQ against a stand-in whose datagrams tshark reads."""
import concurrent.futures
import os
import signal
import socket
import struct

import peers
from peers import PATIENCE_S, PeerTest, eventually, main

TEXT = "Grüße & <b> 😀"


class User(peers.User):
    def sees_online(self, name):
        eventually(lambda: name in self.send("cmd_friends2").split("<h2>Offline")[0], f"{name} is not online")


# A domain that is an address needs no name server.
PROSODY = """
run_as_root = true; data_path = "."; certificates = "."; plugin_paths = { "HOME" }; log = { debug = "HOME/log" }
modules_enabled = { "dialback" }; modules_disabled = { "c2s", "offline" }; s2s_close_timeout = 0
s2s_require_encryption = false; s2s_secure_auth = false; s2s_interfaces = { "127.0.0.3" }
VirtualHost "unused.test"; Component "127.0.0.3" "gateway"
"""

# It knows one password. Every contact is online and echoes, but for 404, of whom Prosody itself says so.
GATEWAY = """
local st = require "util.stanza"
module:hook("iq/host/jabber:iq:register:query", function(e)
  local reply = st.reply(e.stanza)
  if e.stanza.attr.type == "get" then reply:query("jabber:iq:register"):tag("username"):up():tag("password")
  elseif e.stanza.tags[1]:get_child_text("password") ~= "p&w" then
    reply = st.error_reply(e.stanza, "auth", "not-authorized", "Wrong password") end
  module:send(reply); return true end)
module:hook("message/bare", function(e) local a = e.stanza.attr
  if a.to:find("^404@") then return end
  module:send(st.message({ from = a.to, to = a.from }, "Echo: " .. e.stanza:get_child_text("body"))); return true end)
module:hook("presence/bare", function(e) local a = e.stanza.attr
  module:send(st.presence { from = a.to, to = a.from, type = "subscribed" })
  module:send(st.presence { from = a.to .. "/home", to = a.from }); return true end)
"""


class Jabber(PeerTest):
    def test_a_user_registers_writes_and_outlasts_a_restart_of_the_gateway(self):
        home = self.folder("prosody")
        (home / "prosody.cfg.lua").write_text(PROSODY.replace("HOME", str(home)))
        (home / "mod_gateway.lua").write_text(GATEWAY)
        prosody = f"prosody -F --config {home}/prosody.cfg.lua"
        self.peer(f"{prosody} & echo $! >first; wait; echo >again; exec {prosody}", home, 5269, "127.0.0.3")
        server = self.server("jabber_gateways_enabled true\njabber_domain 127.0.0.2\nbind_address 127.0.0.2\n"
                             "jabber_gateway 127.0.0.3 127.0.0.3 @icq 'ICQ' 'ICQ Number' 'ICQ Password'")
        server.url = f"http://127.0.0.2:{server.port}"

        ann, bob = User(server, "ann"), User(server, "BobÄИß")  # his name comes back as "bobäиss"
        for user, password in (ann, "wrong"), (bob, "p&w"):
            user.send("cmd_save_prefs", is_jabber_gateways_listed=1, tr__icq_user=12345, tr__icq_pass=password)
        ann.sees("127.0.0.3 said: Wrong password", "cmd_prefs")
        bob.sees(">Connected<", "cmd_prefs")

        bob.send("u_friends_add", user="777@icq", display="Eve")
        bob.sees_online("Eve")
        bob.send("u_send_message", to="Eve", message=TEXT + "\x01")
        bob.sees(f"Echo: {TEXT}\ufffd", "read_old_messages")

        os.kill(int((home / "first").read_text()), signal.SIGTERM)
        eventually((home / "again").exists, "Prosody does not end")
        bob.send("u_send_message", to="777@icq", message="Still there?")
        bob.sees("Echo: Still there?", "read_old_messages")

        bob.send("u_send_message", to="404@icq", message="Anybody?")
        bob.sees("Your message to 404@icq could not be delivered.", "read_old_messages")


class Icq(PeerTest):
    LOGIN_SERVER = "192.0.2.1"
    next_numbers = ()  # of the session's first ten packets

    def receive(self, command):
        """The next such packet's text, as tshark finds it."""
        while True:
            datagram, self.client = self.udp.recvfrom(600)
            for seq1 in self.next_numbers:  # at once: on a busy machine tshark takes longer than a sender waits
                self.tell(10, seq1=seq1 & 0xFFFF)
            fields = self.shell("text2pcap -q -u 5000,4000 - p.pcap >&2 && tshark -n -r p.pcap -T fields -e icq.client_cmd"
                                " -e icq.sessionid -e icq.seqnum1 -e icq.msg", self.home, f"0000 {datagram.hex(' ')}\n".encode())
            its_command, session, seq1, text = fields.decode().rstrip("\n").split("\t")
            self.session = int(session, 0)
            self.next_numbers = self.next_numbers or range(int(seq1, 0), int(seq1, 0) + 10)
            if int(its_command, 0) == command:
                return text

    def tell(self, command, parameters=b"", seq1=1):
        self.udp.sendto(struct.pack("<HxIHHHII", 5, self.session, command, seq1, 0, 12345, 0) + parameters, self.client)

    def test_a_user_logs_in_and_writes(self):
        self.home = self.folder("icq")
        self.shell(f"ip address add {self.LOGIN_SERVER}/32 dev lo", self.home)
        self.udp = self.enterContext(socket.socket(socket.AF_INET, socket.SOCK_DGRAM))
        self.udp.bind((self.LOGIN_SERVER, 4000))
        self.udp.settimeout(PATIENCE_S)
        bob = User(self.server("icq_enabled true\nbind_address 127.0.0.1\nremote_server_timeout 1 minute"), "bob")
        bob.send("u_friends_add", user="777@icq", display="Eve")
        bob.send("cmd_save_prefs", is_icq_number=1, icq_number=12345, icq_password="pw")
        self.receive(1000)

        # In one datagram, so that there is one acknowledgement for tshark to read.
        def part(command, parameters):
            packet = struct.pack("<HxIHHHII", 5, self.session, command, 1, 0, 12345, 0) + parameters
            return struct.pack("<H", len(packet)) + packet

        text = TEXT.encode() + b"\0"
        self.tell(530, b"\3" + part(90, bytes(4)) + part(110, struct.pack("<I17x", 777)) +
                  part(260, struct.pack("<IHH", 777, 1, len(text)) + text))
        bob.sees_online("Eve")
        bob.sees(TEXT, "read_old_messages")
        self.receive(1030)

        self.assertIn("Message too long (450 byte maximum)", bob.send("u_send_message", to="Eve", message="x" * 450))
        longest = ("Hello there " * 40)[:449]
        with concurrent.futures.ThreadPoolExecutor() as meanwhile:
            page = meanwhile.submit(bob.send, "u_send_message", to="Eve", message=longest)
            self.assertEqual(self.receive(270), longest)
            self.assertIn("Sent to 777@icq", page.result())


if __name__ == "__main__":
    main("prosody", "tshark", "text2pcap")
