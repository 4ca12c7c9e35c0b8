"""News: real newsreaders at our server, and our pulled groups at INN."""
import email
import email.policy

from peers import PASSWORD, PeerTest, User, eventually, listens, main
from servers import start_inn

PICTURE = bytes(range(256)) * 20
GERMAN = "Schöne Grüße\n.\nAnn"


def article(name, headers="", body=b"text\n"):
    return (f"From: sue@far.example\nNewsgroups: local.test\nMessage-ID: <{name}@far.example>\n{headers}"
            f"{'' if 'Subject' in headers else f'Subject: {name}{chr(10)}'}\n").encode() + body


class News(PeerTest):
    def setUp(self):
        self.home = self.folder("reader")

    def site(self, settings="", **group):
        self.ours = self.server(f"{settings}\nnntp_listen true\nnntp_port 1119\nmax_daily_posts_per_user -1")
        eventually(lambda: listens(1119), "We serve no news")
        self.ann = User(self.ours, "ann")
        self.ann.send("r_newgroup", title="Tests", usenet="local.test", isnntp="on", defaultpost="on", days=10, **group)

    def post_in_browser(self, **fields):
        self.ann.send("r_post", gid=1, message=GERMAN, attach=("Übersicht.png", PICTURE), **fields)

    def rpost(self, text, port=1119, password=PASSWORD):
        self.shell(f"rpost 127.0.0.1 -N {port} -U ann -P {password} -u", self.home, text)

    def suck(self, port=1119, password=PASSWORD):
        """All articles of the group, in their order."""
        self.shell(f"""rm -rf got; mkdir got; echo 'local.test 0' >sucknewsrc
                       suck 127.0.0.1 -N {port} -U ann -P {password} -H -K -q -m -dd . -dt . -dm got || [ $? = 1 ]""", self.home)
        return [self.parsed(each) for each in sorted((self.home / "got").iterdir())]

    def parsed(self, file):
        return email.message_from_bytes(file.read_bytes(), policy=email.policy.default)

    def assert_is_the_browser_s(self, got, subject):
        self.assertEqual(got["Subject"], subject)
        self.assertIn(GERMAN, got.get_body().get_content())
        picture = got.get_payload(1)
        self.assertEqual((picture.get_filename(), picture.get_content()), ("Übersicht.png", PICTURE))

    def test_newsreaders_read_what_a_browser_posted_and_answer(self):
        self.site()
        self.post_in_browser(subject="Grüße aus Köln")
        self.assert_is_the_browser_s(self.suck()[0], "Grüße aus Köln")

        self.shell(f"""echo 'local.test 100 14' >slrnpull.conf; printf 'ann\\n{PASSWORD}\\n' >authinfo
                       slrnpull -d "$PWD" -h 127.0.0.1:1119""", self.home)
        self.assert_is_the_browser_s(self.parsed(self.home / "news/local/test/1"), "Grüße aus Köln")

        self.shell(f"""echo '127.0.0.1 {PASSWORD} ann' >.newsauth; chmod 600 .newsauth; echo 'local.test:' >.newsrc
                       HOME=$PWD TERM=dumb tin -r -g 127.0.0.1 -p 1119 -S -s "$PWD/saved" """, self.home)
        self.assert_is_the_browser_s(self.parsed(self.home / "saved/local/test/1"), "Grüße aus Köln")

        self.rpost(article("answer", "Subject: =?iso-8859-1?Q?Zur=FCck?=\nReferences: <1_1_1@test.example>\n"
                                     "Content-Type: text/plain; charset=iso-8859-1\n", "Danke schön\n".encode("latin-1")))
        for part in "Zurück", "Danke schön":
            self.ann.sees(part, "group_item", gid=1, item=2)

    def test_a_pulled_group_and_inn_exchange_threads_and_a_restart_doubles_nothing(self):
        start_inn(self)
        at_inn = {"port": 119, "password": "secret"}
        self.rpost(article("question"), **at_inn)
        self.site("pull_host 127.0.0.1\npull_user ann\npull_pass secret\npull_time 1 second\nlog_error on 1MB 2 flush",
                  ispull="on")
        self.ann.sees("question", "group_items", gid=1)

        self.post_in_browser(subject="Re: Grüße", item=1)
        theirs = eventually(lambda: (got := self.suck(**at_inn))[1:] and got, lambda: self.ours.read("log/error.log"))
        self.assert_is_the_browser_s(theirs[1], "Re: Grüße")
        self.assertEqual(theirs[1]["References"], "<question@far.example>")

        self.rpost(article("thanks", f"References: <question@far.example> {theirs[1]['Message-ID']}\n"), **at_inn)
        self.ann.sees("thanks", "group_item", gid=1, item=3)
        self.ours.stop()
        self.ours.start()
        eventually(lambda: listens(1119), "We serve no news")
        self.rpost(article("ours", "References: <thanks@far.example>\n"))
        self.rpost(article("last"), **at_inn)

        def both_sides():
            sides = [sorted(each["Subject"] for each in side) for side in (self.suck(), self.suck(**at_inn))]
            return all(len(side) >= 5 for side in sides) and sides
        self.assertEqual(eventually(both_sides, "Not all articles arrive"), [["Re: Grüße", "last", "ours", "question", "thanks"]] * 2)
        self.assertEqual(self.suck()[2]["References"].split(), ["<question@far.example>", "<1_1_2@test.example>"])

        self.rpost(article("cancel", "Control: cancel <ours@far.example>\n"))
        self.assertEqual(len(self.suck()), 4)
        self.assertNotIn("rejected", self.ours.read("log/error.log"))


if __name__ == "__main__":
    main("innd", "suck", "rpost", "slrnpull", "tin")
