"""The login page and its neighbours."""
from harness import PASSWORD, BrowserTest, main


class Login(BrowserTest):
    settings = "guest_logins 2\nlanguages English,Deutsch(German),Español(Spanish)"

    def test_from_a_wrong_password_to_the_logout(self):
        self.server.sign_up("ann")
        ann = self.visitor()
        ann.open()
        ann.shot("page")
        ann.fill({"User name": "ann", "Password": "a guess", "Keep me logged in": True})
        ann.click("Log in")
        ann.see("Invalid user or password")
        ann.click("More options")
        ann.fill({"Password": PASSWORD, "How others see you": "Idle"})
        ann.shot("refused")
        ann.click("Log in")
        ann.menu.find("#myself .face.idle")

        self.assertNotIn("qz_pass", ann.menu.script("return document.cookie"))
        ann.driver.delete_cookie("TOKEN_1")  # as closing the browser does
        ann.open()
        ann.open_own_menu()
        ann.menu.click("Log out")
        ann.see("You have logged out")
        ann.shot("logged-out")
        ann.click("Log in again")
        self.assertEqual(ann.value("User name"), "ann")

        ann.click("Come in as a guest")
        ann.menu.see("Guest")

    def test_the_pages_for_those_who_link_to_us(self):
        self.server.sign_up("ann")
        visitor = self.visitor()
        visitor.open("/?cmd=top_frame_error")
        visitor.shot("top-frame")
        visitor.open("/?cmd=cmd_online_support_setup")
        visitor.fill({"Who answers": "1"})
        visitor.click("Make the link")
        self.assertIn('?cmd_guest_talk=1">', visitor.value("link"))
        visitor.shot("support")
        visitor.open("/?cmd=cmd_login_sample")
        visitor.shot("sample")
        visitor.fill({"User name": "ann", "Password": PASSWORD})
        visitor.click("Log in")
        visitor.menu.see("Ann")


if __name__ == "__main__":
    main()
