"""The accounts on other networks, on the page of the preferences."""
from harness import BrowserTest, main


def preferences_of(test, name):
    visitor = test.user(name)
    visitor.go("Settings")
    visitor.follow("Preferences")
    return visitor


def save(visitor, picture):
    visitor.follow("Save")
    visitor.script("document.getElementById('gateways').scrollIntoView()")
    visitor.shot(picture)


class Jabber(BrowserTest):
    # Port 0 is none, and nothing answers on port 1.
    settings = ("jabber_gateways_enabled true\njabber_server_port 0\n"
                "jabber_gateway gw.test 127.0.0.1:1 @icq 'ICQ' 'ICQ Number' 'ICQ Password'\n"
                "jabber_gateway aim.test 127.0.0.1:1 @aim 'AIM (AOL)' 'AIM Name' 'AIM Password'")

    def test_an_account_keeps_its_password_when_the_page_is_saved_again(self):
        bob = preferences_of(self, "bob")
        bob.fill({"ICQ Number": "12345", "ICQ Password": "swordfish"})
        bob.follow("Save")
        save(bob, "jabber")
        bob.find("#gateways + fieldset .tag")  # its status
        self.assertEqual((bob.value("ICQ Number"), bob.value("ICQ Password")), ("12345", ""))
        self.assertIn("|12345|swordfish|", self.server.read("work/tu.dat"))


class Icq(BrowserTest):
    settings = "icq_enabled true\nbind_address 127.0.0.1"

    def test_the_password_stays_until_it_is_forgotten(self):
        bob = preferences_of(self, "bob")
        bob.fill({"ICQ Number": "12345", "ICQ Password": "swordfish"})
        bob.follow("Save")
        save(bob, "icq")
        bob.click("Forget the stored password")
        bob.follow("Save")
        bob.see_no("Forget the stored password")
        self.assertEqual(bob.value("ICQ Number"), "12345")


if __name__ == "__main__":
    main()
