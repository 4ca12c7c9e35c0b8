"""The part of the preferences that is about mail."""
from harness import BrowserTest, main

RULE = '(Subject: a "b" c)'


class Mailboxes(BrowserTest):
    settings = "smtp_listen true\nsmtp_port 0"

    def test_several_mailboxes_are_edited_in_one_form(self):
        bob = self.user("bob")
        bob.go("Settings")
        bob.follow("Preferences")
        bob.see("Your address here is bob@test.example")
        bob.fill({"Accept e-mail": False, "ce_account": "<Add Email Account>"})
        bob.fill({"POP3 server": "pop.example", "Mailbox user": "robert", "Mailbox password": "pondfox",
                  "Check this mailbox": False, "Send me the whole": True, "ce_match": RULE})
        bob.fill({"ce_account": "test.example - bob"})  # the one that his address suggested
        self.assertEqual((bob.value("ce_match"), bob.value("Check this mailbox")), ("", True))
        bob.fill({"POP3 server": ""})
        bob.follow("Save")
        bob.follow("Save")

        shown = [bob.value(name) for name in ("Accept e-mail", "ce_host", "ce_pass", "ce_send_full_message", "ce_match")]
        self.assertEqual(shown, [False, "pop.example", "#######", True, RULE])
        self.assertEqual(bob.script("return document.getElementById('ce_account').length"), 2)
        bob.script("document.getElementById('ce_account').scrollIntoView({block: 'start'}); scrollBy(0, -260)")
        bob.shot("saved")


if __name__ == "__main__":
    main()
