"""A master and two slaves, which the browser takes for three sites. Ann is on the master, Bob and Cid on a slave each."""
from harness import BrowserTest, Keys, Server, eventually, main
from installation import add_slave


def say(visitor, text):
    visitor.fill({"message": text + Keys.ENTER})


class ThreeServers(BrowserTest):
    # A browser brings no cookie to the user's own server from a page of another, as when he leaves a room there.
    settings = "web_chat_refresh 1 second\nweb_talk_refresh 1 second\nweb_chat_users_refresh 1 second\n" \
               "chat_timeout 5 minutes\nrequire_cookies true"
    widths = (1280,)  # the pages are those of the other tests

    def setUp(self):
        self.server = Server(self.settings + "\ndomain 127.0.0.1")
        self.two, self.three = (add_slave(self.server, hid, self.settings) for hid in (2, 3))
        for server in (self.server, self.two, self.three):
            self.addCleanup(server.remove)
            server.start()
        eventually(lambda: all((slave.dir / "hosts.dat").exists() for slave in (self.two, self.three)), "Nobody joins")

    def visitor(self, server=None):
        visitor = super().visitor(server)
        visitor.expected_errors.append("Blocked autofocusing")  # in a page of another server
        return visitor

    def test_people_of_two_slaves_meet(self):
        bob, cid = self.user("bob", server=self.two), self.user("cid", server=self.three)
        bob.go("People")
        bob.follow("Find people")
        bob.see("cid@test.example · 127.0.0.3")
        bob.fill({"Cid": True})
        bob.shot("search")
        bob.follow("Add to my friends")
        bob.see("Cid has been added")
        bob.go("People")
        bob.see("Online\n")
        self.assertNotIn("Cid is online", bob.menu.text())  # he has not come: we have only learnt that he is there
        cid.open_own_menu()
        cid.menu.click("Log out")
        bob.see("Seen just now")
        cid.log_in("cid")
        bob.see_no("Seen just now")
        bob.shot("friends")

        bob.follow("Cid")
        bob.shot("user")
        bob.follow("Send a message")
        plan = self.server.dir / "plan.txt"
        plan.write_text("three shelves")
        bob.fill({"Subject": "The plan", "Message": "Have a look.", "attach": plan})
        bob.follow("Send")
        bob.see("Sent to ")
        cid.go("Messages")
        cid.follow("The plan")
        cid.see("plan.txt")
        cid.fill({"Reply to Bob": "Deeper, please."})
        cid.shot("message")
        cid.follow("Send")
        cid.see("Sent to ")

        bob.go("People")
        bob.follow("Talk")
        cid.menu.see("Bob would like to talk to you")
        cid.menu.click("Accept")
        bob.see("Cid is here now")
        say(bob, "How much deeper?")
        cid.see("How much deeper?")
        say(cid, "By a hand")
        bob.see("By a hand")
        cid.shot("talk")
        cid.follow("Leave Conversation")
        bob.see("Cid has left")
        cid.shot("talk-left")

    def test_a_user_of_a_slave_joins_the_masters_group_and_room(self):
        ann, bob = self.user("ann"), self.user("bob", server=self.two)
        ann.go("Groups")
        ann.follow("New group")
        ann.click("More options")
        ann.fill({"Name": "Workshop", "World-wide": True})
        ann.follow("Create the group")
        ann.go("Rooms")
        ann.follow("New room")
        ann.click("More options")
        ann.fill({"title": "Canteen", "World-wide": True})
        ann.follow("Create")

        bob.go("Groups")
        bob.follow("Find groups")
        bob.shot("find-groups")
        bob.follow("Subscribe")
        bob.go("Groups")
        bob.follow("Workshop")
        bob.shot("group")
        bob.follow("New article")
        bob.fill({"Subject": "Who has the saw?", "Text": "It is not on its hook."})
        bob.follow("Post")
        bob.see("Article Successfully Posted")
        bob.shot("posted")

        bob.go("Rooms")
        bob.follow("Find rooms")
        bob.follow("Canteen")
        bob.see("Welcome to Canteen")
        say(bob, "Coffee at ten?")
        ann.see("Coffee at ten?")
        say(ann, "Gladly")
        bob.see("Gladly")
        bob.shot("room")
        bob.follow("Leave")
        bob.see("Hello, Bob")
        bob.shot("room-left")

        ann.go("Groups")
        ann.follow("Workshop")
        ann.follow("Who has the saw?")
        ann.fill({"Your reply": "I have."})
        ann.follow("Post reply")
        ann.shot("reply")
        bob.go("Groups")
        bob.see("1 new")
        bob.shot("subscriptions")

    def test_he_comes_home_to_the_name_by_which_he_has_opened_his_server(self):
        self.two.sign_up("bob")
        self.two.url = f"http://localhost:{self.two.port}"  # the other servers know it as 127.0.0.2
        ann, bob = self.user("ann"), self.visitor(self.two)
        bob.log_in("bob")
        ann.go("Rooms")
        ann.follow("New room")
        ann.click("More options")
        ann.fill({"title": "Canteen", "World-wide": True})
        ann.follow("Create")
        bob.go("Rooms")
        bob.follow("Find rooms")
        bob.follow("Canteen")
        bob.see("Welcome to Canteen")
        bob.follow("Leave")
        bob.see("Hello, Bob")

    def test_over_https_a_group_of_another_server_gets_a_window_of_its_own(self):
        ann = self.user("ann")
        ann.go("Groups")
        ann.follow("New group")
        ann.click("More options")
        ann.fill({"Name": "Workshop", "World-wide": True})
        ann.follow("Create the group")

        self.two.sign_up("bob")
        self.two.url = f"https://127.0.0.2:{self.two.port + 1}"
        bob = self.visitor(self.two)
        bob.log_in("bob")
        bob.go("Groups")
        bob.follow("Find groups")
        bob.click("Workshop")  # a browser would show nothing of it in the frame
        eventually(lambda: any("cmd=group_items" in each for each in bob.driver.open_pages()), "No window opens")
        bob.see("Find groups")

    def test_a_user_group_has_members_on_other_servers(self):
        ann, bob, cid = self.user("ann"), self.user("bob", server=self.two), self.user("cid", server=self.three)
        bob.go("People")
        bob.follow("User groups")
        bob.follow("New user group")
        bob.fill({"Name of the user group": "Sales"})
        bob.follow("Add people")
        bob.fill({"Ann": True})
        bob.follow("Add to the user group")
        bob.follow("Show the rights")
        bob.fill({"Finds it in a search": True, "May write to it": True})  # of new members
        bob.follow("Save")
        bob.follow("Add people")
        bob.fill({"Cid": True})
        bob.follow("Add to the user group")
        bob.shot("user-group")

        cid.go("People")
        cid.follow("User groups")
        cid.follow("Find user groups")
        cid.follow("Join")
        cid.see("You have joined")
        cid.shot("user-groups")
        cid.follow("Write")
        cid.fill({"message": "Who has the figures?"})
        cid.follow("Send")
        ann.go("Messages")
        ann.see("Who has the figures?")


if __name__ == "__main__":
    main()
