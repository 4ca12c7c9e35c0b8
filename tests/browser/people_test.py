"""Two newcomers sign up, find each other and change their accounts, by nothing but what the pages show them."""
from harness import PASSWORD, BrowserTest, main


class People(BrowserTest):
    settings = "search_page_size 4\ninvite_users true\nsmtp_host 127.0.0.1:9"

    def newcomer(self, name, display, shots=False):
        visitor = self.visitor()
        visitor.open()
        visitor.follow("Create an account")
        visitor.fill({"User name": name, "Display name": display, "Password": PASSWORD, "The password again": "other",
                      "E-mail address": f"{name}@test.example"})
        visitor.follow("Create the account")
        visitor.see("The two passwords are not the same")
        if shots:
            visitor.shot("sign-up")
        visitor.fill({"Password": PASSWORD, "The password again": PASSWORD})
        visitor.follow("Create the account")
        visitor.see("Your account has been created")
        if shots:
            visitor.shot("signed-up")
        visitor.fill({"Password": "wrong"})
        visitor.follow("Log in")
        visitor.see("Invalid user or password")
        visitor.fill({"Password": PASSWORD})
        visitor.click("Log in")
        visitor.menu.see("People")
        return visitor

    def test_from_sign_up_to_logout(self):
        ann, bob = self.newcomer("ann", "Ann Archer", shots=True), self.newcomer("bob", "Bob Brown")
        for name in ("bobby", "bobette", "jacobo", "roberta", "carl"):
            self.server.sign_up(name)

        ann.go("People")
        ann.follow("Find people")
        ann.see("1 to 4 of 7")
        ann.follow("Next")
        ann.see("5 to 7 of 7")
        ann.fill({"Name or e-mail address": "ob"})
        ann.follow("Search")
        ann.fill({"Bob Brown": True, "Bobby": True})
        ann.shot("search")
        ann.follow("Add to my friends")
        ann.see("2 friends have been added")
        ann.shot("search-added")

        ann.go("People")
        ann.fill({"User name of a new friend": "karl"})
        ann.follow("Add")
        ann.see("There is no user called karl")
        ann.fill({"User name of a new friend": "carl"})
        ann.follow("Add")
        ann.see("Carl has been added")
        ann.fill({"goes offline": True})

        bob.go("Settings")
        bob.fill({"Full name": "Robert Brown", "About me": "I build bridges.\nAsk me about concrete."})
        bob.follow("Save")
        bob.see("User details saved")
        bob.shot("account")
        bob.open_own_menu()
        bob.menu.fill({"Status message": "On site until three"})
        bob.menu.click("Save")
        ann.see("On site until three")
        ann.shot("friends")

        bob.go("To-do")
        bob.fill({"What you have to do": "Order the steel", "Who can read it": "Friends"})
        bob.follow("Save")
        bob.see("has been saved")
        bob.shot("todo")

        ann.follow("Bob Brown")
        ann.see("Ask me about concrete")
        ann.shot("user")
        ann.follow("To-do list")
        ann.see("Order the steel")
        ann.follow("Show the page")
        ann.follow("Change the account")
        ann.see("Permission group")
        ann.shot("account-of-another")

        bob.go("People")
        bob.follow("Ann Archer")
        bob.follow("Ignore")
        bob.see("Ignoring Ann Archer")
        bob.go("People")
        bob.find("form.line")
        bob.shot("ignored")
        bob.follow("Stop ignoring")
        bob.see("You can now receive messages from Ann Archer")

        ann.go("People")
        ann.follow("Invite somebody")
        ann.fill({"E-mail address": "dora@test.example"})
        ann.shot("invite")
        ann.follow("Send the invitation")
        ann.see("has been sent to dora@test.example")
        ann.go("People")
        ann.follow("Edit the list")
        ann.fill({"carl": "Uncle Carl", "c_delete_3": True})
        ann.shot("edit")
        ann.follow("Save")
        ann.see("Uncle Carl")
        ann.see_no("Bobby")
        ann.follow("Who is online")
        ann.see("Dora")
        ann.shot("online")

        token = bob.token()
        bob.open_own_menu()
        bob.menu.click("Log out")
        bob.see("Log in")
        ann.menu.see("Bob Brown has gone offline")
        ann.see_no("On site until three")
        self.assertIn("Your session has ended", self.server.post(cmd="cmd_friends", tok=token))

        bob.open()
        bob.follow("Forgot your password?")
        bob.shot("forgotten")
        bob.log_in("bob")
        bob.go("Settings")
        bob.click("Delete the account", confirm=True)
        bob.see("User account successfully deleted")


if __name__ == "__main__":
    main()
