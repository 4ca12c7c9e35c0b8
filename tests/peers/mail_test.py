"""Mail: through Postfix in both directions, from Dovecot's mailbox, and the odd mails of Python's own tests."""
import email
import email.policy
import smtplib
from email.message import EmailMessage
from pathlib import Path

from peers import PeerTest, User, eventually, listens, main
from servers import start_dovecot, start_exim, start_postfix

SAMPLES = Path("/usr/lib/python3.11/test/test_email/data")
PICTURE = bytes(range(256)) * 20


def german_mail(sender="Jörg Müller <ann@far.test>"):
    mail = EmailMessage()
    mail["From"], mail["Subject"] = sender, "Grüße aus Köln"
    mail.set_content("Schöne Grüße\n.\n", charset="iso-8859-1", cte="quoted-printable")
    mail.add_attachment(PICTURE, "image", "png", filename="Übersicht.png")
    return mail


class Mail(PeerTest):
    def site(self, settings=""):
        server = self.server(f"{settings}\nsmtp_listen true\nsmtp_port 2525")
        eventually(lambda: listens(2525), "We take no mail")
        ann = User(server, "ann")
        ann.send("r_newgroup", title="Tests", usenet="local.test", isnntp="on", defaultpost="on", days=10)
        return server, ann

    def test_postfix_delivers_to_a_user_a_user_group_and_a_discussion_and_takes_its_copies(self):
        postfix = start_postfix(self)
        server, ann = self.site("smtp_host 127.0.0.1\nsmtp_users_from 127.0.0.1\nuser_group_incoming_email true\n"
                                "email_from parlevo@test.example")
        bob, cid = User(server, "bob"), User(server, "cid")
        cid.send("r_setuser", display="Cid", email="cid@far.test")
        cid.send("cmd_sub_set", gid=1, hid=1, email=1)
        ann.send("cmd_ugroup_save", ugid=0, ugroup_name="Team", c_i_1="true", c_hid_1=1, c_uid_1=1, c_receive_1="on")

        with smtplib.SMTP("127.0.0.1") as postman:
            postman.send_message(german_mail(), to_addrs=[f"{name}@test.example"
                                                          for name in ("bob", "usergroup_1", "local.test", "nobody")])
        for user in ann, bob:
            user.sees("Grüße aus Köln", "read_old_messages")
            for part in "Jörg Müller", "Schöne Grüße", "Übersicht.png":
                self.assertIn(part, user.send("show_msg", mid=1))
        for part in "Jörg Müller", "Grüße aus Köln", "Schöne Grüße", "Übersicht.png":
            bob.sees(part, "group_item", gid=1, item=1)

        inbox = postfix / "mail/ann/new"
        eventually(lambda: len(list(inbox.glob("*"))) == 2, lambda: (postfix / "log").read_text())
        mails = [email.message_from_bytes(each.read_bytes(), policy=email.policy.default) for each in inbox.glob("*")]
        copy, bounce = sorted(mails, key=lambda mail: "Undelivered" in mail["Subject"])
        self.assertIn("501 Invalid user name", bounce.as_string())
        self.assertEqual((copy["Subject"], copy["From"].addresses[0].display_name), ("[Tests] Grüße aus Köln", "Jörg Müller"))
        self.assertIn("Schöne Grüße\n.\n", copy.get_body().get_content())
        picture = copy.get_payload(1)
        self.assertEqual((picture.get_filename(), picture.get_content()), ("Übersicht.png", PICTURE))

    def test_postfix_brings_one_mail_to_more_users_than_fit_into_a_transaction(self):
        start_postfix(self)
        server, ann = self.site("smtp_users_from 127.0.0.1")
        users = [User(server, f"user{n}") for n in range(13)]
        with smtplib.SMTP("127.0.0.1") as postman:
            postman.send_message(german_mail(), to_addrs=[f"user{n}@test.example" for n in range(13)])
        for user in users:
            user.sees("Grüße aus Köln", "read_old_messages")

    def test_exim_takes_our_mail_after_a_login(self):
        exim = start_exim(self)
        server, ann = self.site("smtp_host 127.0.0.1:2526\nsmtp_user ann\nsmtp_pass secret\nemail_from p@test.example")
        ann.send("u_send_message", to="sue@far.test", message="Good morning")
        inbox = exim / "mail/new"
        eventually(lambda: list(inbox.glob("*")), lambda: (exim / "mainlog").read_text() + server.read("log/error.log"))
        mail = email.message_from_bytes(next(inbox.glob("*")).read_bytes())
        self.assertIn("Good morning", mail.get_payload())
        self.assertRegex(mail["Message-ID"], "^<.+@test.example>$")

    def test_new_mail_at_dovecot_is_announced_once(self):
        dovecot = start_dovecot(self)

        def arrives(name, mail):
            self.shell(f"cat >{name}; chown mail {name}; mv {name} mail/ann/new", dovecot, mail)

        def after_two_more_checks():
            def checks():
                return (dovecot / "log").read_text().count("Logged out")
            before = checks()
            eventually(lambda: checks() >= before + 2, "The mailbox is not checked")
            return bob.send("read_old_messages")

        arrives("old", b"From: sue@far.test\nSubject: Old news\n\ntext\n")
        bob = User(self.server("check_email_min_interval 1"), "bob")
        bob.send("cmd_save_prefs", is_check_email=1, ce_host_1="127.0.0.1", ce_user_1="ann", ce_pass_1="secret",
                 ce_enabled_1=1, ce_interval_1=1)
        self.assertNotIn("Old news", after_two_more_checks())
        arrives("new", bytes(german_mail()))
        bob.sees("Grüße aus Köln", "read_old_messages")
        self.assertEqual(after_two_more_checks().count('name="c_i_'), 1)
        self.assertIn("You have new email at ann@127.0.0.1", bob.send("show_msg", mid=1))

    def test_other_people_s_mails_are_readable_or_refused_with_a_reason(self):
        server, ann = self.site()
        samples, refusals, stored = sorted(SAMPLES.glob("msg_*.txt")), set(), {"ann": 0, "1_1": 0}
        self.assertGreater(len(samples), 40)
        with smtplib.SMTP("127.0.0.1", 2525) as postman:
            for sample in samples:
                for to in stored:
                    try:
                        postman.sendmail("sue@far.test", f"{to}@test.example", sample.read_bytes())
                    except smtplib.SMTPDataError as refusal:
                        refusals.add((to, refusal.smtp_code, refusal.smtp_error.decode().split(" (")[0]))
                        continue
                    stored[to] += 1
                    page = ann.send("show_msg", mid=stored[to]) if to == "ann" else ann.send("group_item", gid=1, item=stored[to])
                    subject = email.message_from_bytes(sample.read_bytes(), policy=email.policy.default)["Subject"] or ""
                    self.assertIn("".join(subject.split()[:1]), page, sample.name)
                    self.assertNotIn("\ufffd", page, sample.name)
        self.assertEqual(stored["ann"], len(samples))
        self.assertEqual(refusals, {("1_1", 582, reason) for reason in (
            "Must specify a subject", "Must specify a from field", "Email ignored - empty reply-to address",
            "Article rejected - already have that message-id")})


if __name__ == "__main__":
    main("master", "dovecot")
