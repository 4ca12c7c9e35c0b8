"""nginx and Apache in front of the server, with connections to it that all visitors share."""
import http.client
import re
import signal
import socket
import ssl
import threading
import time
import urllib.parse

from peers import PASSWORD, TREE, PeerTest, User, main

BUFFERED, UNBUFFERED = 80, 81
PAUSE_S = 0.05
NGINX = """daemon off; master_process off; pid nginx.pid;
events {}
http {
    access_log off;
    client_body_temp_path temp; proxy_temp_path temp; fastcgi_temp_path temp; uwsgi_temp_path temp; scgi_temp_path temp;
    upstream site { server 127.0.0.1:SITE; keepalive 1; }
    proxy_http_version 1.1; proxy_set_header Connection keep-alive; proxy_bind 127.0.0.2;
    server { listen 127.0.0.1:80; location / { proxy_pass http://site; } }
    server { listen 127.0.0.1:81; location / { proxy_pass http://site; proxy_request_buffering off; } }
}
"""
NGINX_REST = "daemon off; pid nginx.pid; user root; events {} http { access_log off; include site.conf; }"
APACHE_REST = "".join(f"LoadModule {name}_module /usr/lib/apache2/modules/mod_{name}.so\n" for name in (
    "mpm_event", "authz_core", "ssl", "proxy", "proxy_http")) + """
Listen 127.0.0.1:443
PidFile apache.pid
ErrorLog error.log
User daemon
Include site.conf
"""


def ask(port, request, *chunks, busy=None):
    """The status and the body of the answer. A busy server reads only when all has been sent."""
    with socket.create_connection(("127.0.0.1", port)) as visitor:
        head = f"{request} HTTP/1.1\r\nHost: site\r\nConnection: close\r\n" + "Transfer-Encoding: chunked\r\n" * bool(chunks)
        body = "".join(f"{len(chunk):x}\r\n{chunk}\r\n" for chunk in (*chunks, "")) if chunks else ""
        if busy:
            busy.send_signal(signal.SIGSTOP)
        visitor.sendall(f"{head}\r\n".encode())
        if busy:
            time.sleep(PAUSE_S)  # nginx counts a body that is there when it passes the request on
        visitor.sendall(body.encode())
        if busy:
            time.sleep(PAUSE_S)
            busy.send_signal(signal.SIGCONT)
        answer = b"".join(iter(lambda: visitor.recv(65536), b"")).decode()
    status, _, page = answer.partition("\r\n\r\n")
    return int(status.split()[1]), page


class Proxy(PeerTest):
    def test_every_visitor_gets_his_own_answer_whatever_the_others_send(self):
        server = self.server()
        User(server, "ann")
        home = self.folder("nginx")
        (home / "nginx.conf").write_text(NGINX.replace("SITE", str(server.port)))
        self.peer("exec nginx -p $PWD -c nginx.conf -e stderr", home, UNBUFFERED)
        # Taken for a request of its own, it would wait for its body and find it in the next visitor's request.
        hidden = "POST /css/parlevo.css HTTP/1.1\r\nConnection: keep-alive\r\nContent-Length: 40\r\n\r\n"
        for port in BUFFERED, UNBUFFERED:
            with self.subTest(port=port):
                for _ in range(5):
                    ask(port, "POST /blank.htm", hidden, busy=server.process)
                    self.assertEqual(ask(port, "GET /blank.htm"), (200, "<html></html>"))
                    self.assertEqual(ask(port, "HEAD /css/parlevo.css"), (200, ""))
                    self.assertEqual(ask(port, "GET /blank.htm"), (200, "<html></html>"))
                page = ask(port, "POST /parlevo", "r_login=Login&user=ann&", f"pass={PASSWORD}")[1]
                self.assertRegex(page, r"tok=\d+_\d+_[1-9]")

    def test_the_manuals_nginx_site_works_as_it_stands(self):
        self.use_site("nginx", NGINX_REST, "exec nginx -p $PWD -c rest.conf -e stderr")

    def test_the_manuals_apache_site_works_as_it_stands(self):
        self.use_site("apache", APACHE_REST, "exec apache2 -X -d $PWD -f rest.conf")

    def use_site(self, proxy, rest, start):
        manual = (TREE / "docs/manual/proxy.md").read_text()
        site, settings = re.search(rf"```{proxy}\n(.*?)```", manual, re.S)[1], re.search(r"```\n(domain .*?)```", manual, re.S)[1]
        home = self.folder(proxy)
        self.shell("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=chat.example.org -days 2 "
                   "-addext subjectAltName=DNS:chat.example.org -keyout privkey.pem -out fullchain.pem", home)
        (home / "site.conf").write_text(site.replace("/etc/letsencrypt/live/chat.example.org", str(home)))
        (home / "rest.conf").write_text(rest)
        self.peer(start, home, 443)
        server = self.server(settings + "port 8132\nuser_accounts true")
        trusted = ssl.create_default_context(cafile=home / "fullchain.pem")

        def ask(method, path, origin=None, **fields):
            link = http.client.HTTPSConnection("chat.example.org", context=trusted)
            link._create_connection = lambda *_: socket.create_connection(("127.0.0.1", 443))
            link.request(method, path, urllib.parse.urlencode(fields) or None,
                         {"Content-Type": "application/x-www-form-urlencoded", "Pragma": "no-cache",
                          **({"Origin": origin} if origin else {})} if fields else {})
            reply = link.getresponse()
            text = f"{reply.headers}\n{reply.read().decode()}"
            link.close()
            return text

        ask("POST", "/parlevo", cmd="r_newuser", user="ann", **{"pass": PASSWORD, "pass2": PASSWORD})
        login = ask("POST", "/parlevo", "https://chat.example.org", r_login="Login", user="ann", **{"pass": PASSWORD})
        self.assertRegex(login, r"(?s)Set-Cookie: .*; Secure.*tok=\d+_\d+_[1-9]")
        self.assertIn('go past the proxy: <a href="https://chat.example.org:', ask("GET", "/admin"))
        self.assertIn("0 Invalid originating ip address 127.0.0.2",
                      ask("POST", "/parlevo", cmd="host_cmd", host_id=1, host_cmd="user_list"))

        # Her news must not be the answer to the next visitor, who gets the same connection to the server.
        client = {"v1": "2.9e", "user": "ann", "pass": PASSWORD}
        token = re.search(r"tok (\S+)", ask("POST", "/parlevo", r_login="Login", **client))[1]
        news = urllib.parse.urlencode({"v1": "2.9e", "cmd": "u_send_message", "tok": token, "to": "ann", "message": "Private"})
        for _ in range(5):
            ask("POST", "/parlevo", v1="2.9e", cmd="cmd_updates", tok=token)
            with socket.create_connection(("127.0.0.1", server.port), source_address=("127.0.0.2", 0)) as sender:
                server.process.send_signal(signal.SIGSTOP)
                sender.sendall(f"POST /parlevo HTTP/1.0\r\nContent-Length: {len(news)}\r\n\r\n{news}".encode())
                threading.Timer(PAUSE_S, server.process.send_signal, [signal.SIGCONT]).start()
                self.assertIn("<html></html>", ask("GET", "/blank.htm"))
                self.assertIn(b"success", sender.makefile("rb").read())


if __name__ == "__main__":
    main("nginx", "apache2")
