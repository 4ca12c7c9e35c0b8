"""The login page and its neighbours."""
import signal

from harness import PASSWORD, BrowserTest, Keys, main

CLICK_TWICE = """
const button = document.querySelector("form button:not([type])");
button.click();
return new Promise((done) => setTimeout(() => done(button.click()), 300));"""

CLICK_AND_LEAVE = """
return new Promise((done) => {
  navigation.addEventListener("navigate", () => setTimeout(done));
  document.querySelector("#login button").click();
});"""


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
        ann.driver.delete_cookies("TOKEN_")  # as closing the browser does
        ann.open()
        ann.open_own_menu()
        ann.menu.click("Log out")
        ann.see("You have logged out")
        ann.shot("logged-out")
        ann.click("Log in again")
        self.assertEqual(ann.value("User name"), "ann")

        ann.click("Come in as a guest")
        ann.menu.see("Guest")

    def test_a_second_click_on_create_makes_no_second_account(self):
        self.server.sign_up("ann")
        bob = self.visitor()
        bob.open("/?cmd=cmd_newuser")
        bob.fill({"User name": "bob", "Display name": "Bob", "Password": PASSWORD, "pass2": PASSWORD})
        self.server.process.send_signal(signal.SIGSTOP)
        try:
            bob.script(CLICK_TWICE)
        finally:
            self.server.process.send_signal(signal.SIGCONT)
        bob.see("Your account has been created")

    def test_who_stops_the_browser_can_press_the_same_button_again(self):
        self.server.sign_up("ann")
        ann = self.visitor()
        ann.open()
        ann.fill({"User name": "ann", "Password": PASSWORD})
        self.server.process.send_signal(signal.SIGSTOP)
        try:
            ann.script(CLICK_AND_LEAVE)
            ann.driver.call("Page.stopLoading")
            ann.script("document.querySelector('#login button').click()")
        finally:
            self.server.process.send_signal(signal.SIGCONT)
        ann.menu.find("#myself")

    def test_a_login_elsewhere_costs_nothing_that_was_written(self):
        ann, phone = self.user("ann"), self.visitor()
        self.server.sign_up("bob")
        ann.go("Messages")
        ann.click("New message")
        ann.fill({"To": "bob", "Message": "A long letter"})
        phone.log_in("ann")
        ann.click("Send")
        ann.menu.see("You have logged in somewhere else")
        ann.shot("ended")
        ann.press("a guess" + Keys.ENTER)
        ann.menu.see("Invalid user or password")
        ann.press(PASSWORD + Keys.ENTER)
        ann.menu.see_no("somewhere else")
        ann.click("Send")
        ann.see("To Bob")

        # Another tab of the same browser: its login is the first one's too.
        ann.go("Settings")
        ann.fill({"Display name": "Ann B"})
        ann.menu.script("return fetch('/parlevo', {method: 'POST', body: new URLSearchParams(arguments[0])}).then(() => 1)",
                        {"user": "ann", "pass": PASSWORD, "r_login": "Login"})
        ann.click("Save")
        ann.menu.see("Ann B")
        ann.driver.back()  # to a page that had the old token
        ann.driver.back()
        ann.see("A long letter")

        ann.open()
        ann.shot("other-tab")
        ann.click("Go on as Ann B")
        ann.menu.see("Ann B")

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
