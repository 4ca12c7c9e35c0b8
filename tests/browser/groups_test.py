"""Discussion groups, with three people side by side and a visitor."""
from pathlib import Path

from harness import PASSWORD, BrowserTest, Keys, main

PLAN = ("Hello all,\n\nthe drawings for the new shelves are ready. Have a look, and tell me by Thursday whether the middle "
        "one should be deeper: the timber has to be ordered on Friday.\n\nBob")


class GroupPages(BrowserTest):
    settings = "direct_discussion_group_access true\nmin_ratings_before_average 1"

    def create(self, person, name, boxes=()):
        person.go("Groups")
        person.follow("New group")
        person.fill({"Name": name, "intro": f"All about the {name.lower()}.", **{box: True for box in boxes}})
        person.follow("Create the group")
        person.see("has been created")

    def enter(self, person, name):
        person.go("Groups")
        person.follow(name)

    def subscribe(self, person, name):
        person.go("Groups")
        person.follow("Find groups")
        person.fill({"words": name})
        person.follow("Search")
        person.follow("Subscribe")
        person.see("Subscribed")

    def post(self, person, subject, text, **more):
        person.follow("New article")
        person.fill({"Subject": subject + Keys.ENTER})  # which leads on, and posts nothing yet
        person.press(text)
        person.fill(more)
        person.follow("Post")

    def reply(self, person, text):
        person.fill({"Your reply": text})
        person.follow("Post reply")

    def to_list(self, person):
        """A wide screen shows the list beside the article."""
        if person.on_phone:
            person.follow(person.find(".back").text)


class ThreePeople(GroupPages):
    def test_from_a_new_group_to_a_thread_that_a_visitor_reads(self):
        ann, bob, cid = self.user("ann"), self.user("bob"), self.user("cid")
        bob.go("Groups")
        bob.see("No groups yet")
        self.create(ann, "Workshop", ["Readers can rate articles"])
        ann.shot("settings")
        self.subscribe(bob, "Workshop")
        cid.go("Groups")
        cid.follow("Find groups")
        cid.shot("find")
        cid.follow("Subscribe")
        cid.see("Subscribed")
        cid.go("Groups")

        # The count rises for one who only looks on.
        bob.follow("Workshop")
        bob.see("No articles yet")
        drawing = Path(self.server.dir, "shelves.pdf")
        drawing.write_bytes(b"x" * 20000)
        self.post(bob, "The new shelves", PLAN, attach=drawing)
        bob.see("Article Successfully Posted")
        self.post(bob, "Who has the <b>big</b> saw?", "It is not on its hook.")
        cid.see("2 new")
        cid.menu.find("#places .news")
        cid.shot("subscriptions")

        cid.follow("Workshop")
        cid.follow("The new shelves")
        cid.see("whether the middle one should be deeper: the timber")
        cid.see("shelves.pdf")
        cid.follow("4 stars")
        cid.see("Rated 1 time")
        cid.shot("article")
        self.reply(cid, "Deeper, please.")
        cid.see("2 articles")

        bob.see("1 reply")
        bob.shot("list")
        bob.follow("The new shelves")
        bob.see("Deeper, please.")
        bob._next_page(bob.find("#a3 footer a").click)
        bob.press("By how much?")
        bob.shot("quoting")
        bob.follow("Post")
        bob.see("3 articles")
        bob.shot("thread")

        bob._next_page(bob.find("#a1 footer a:last-child").click)
        bob.follow("Edit")
        self.assertEqual(bob.value("Text").strip(), PLAN)
        bob.fill({"Text": PLAN.replace("Thursday", "Wednesday")})
        bob.follow("Save")
        bob.see("by Wednesday")

        self.to_list(bob)
        bob._next_page(lambda: bob.fill({"search_string": "SAW" + Keys.ENTER}))
        bob.see("Who has the <b>big</b> saw?")
        bob.see_no("Deeper")
        bob.follow("Show all articles")
        bob.click("Options")
        bob.fill({"Open every thread": True})
        bob.shot("options")
        bob.follow("Save")
        bob.see("Re:The new shelves")
        bob.shot("unfolded")
        bob.follow("Files")
        bob.see("shelves.pdf")
        bob.shot("files")
        bob.follow("About")
        bob.see("All about the workshop.")
        bob.shot("about")

        visitor = self.visitor()
        visitor.open("/forums")
        visitor.shot("forums")
        visitor.follow("Workshop")
        visitor.follow("The new shelves")
        visitor.see("By how much?")
        visitor.see("Log in to reply")
        self.assertEqual(visitor.script("return document.activeElement.innerText"), "The new shelves")
        visitor.shot("visitor")
        self.server.sign_up("dora")
        visitor.click("Log in to reply")
        visitor.fill({"User name": "dora", "Password": PASSWORD + Keys.ENTER})
        visitor.menu.find(".stage iframe")
        visitor.see("By how much?")
        visitor.press("By ten centimetres")
        self.assertEqual(visitor.value("Your reply"), "By ten centimetres")
        visitor.shot("login-to-reply")

    def test_a_moderator_accepts_moves_and_bans(self):
        ann, bob, cid = self.user("ann"), self.user("bob"), self.user("cid")
        self.create(ann, "Archive")
        self.create(ann, "Notices", ["Moderated"])
        self.enter(ann, "Notices")
        ann.click("Options")
        ann.fill({"Send them to me as messages": True})
        ann.follow("Save")
        for person in (bob, cid):
            self.subscribe(person, "Notices")
            person.follow("Notices")

        # A draft opens from the messages, and goes when it is posted.
        bob.follow("New article")
        bob.fill({"Subject": "Summer party", "Text": "On the first of July."})
        bob.follow("Save draft")
        bob.see("Draft message saved")
        bob.go("Messages")
        bob._next_page(lambda: bob.fill({"Show": "Drafts"}))
        bob.follow("Summer party")
        bob.follow("Post")
        bob.see("Your article will appear when a moderator has accepted it")
        self.post(bob, "Cheap watches", "Buy now!")
        ann.see("Articles are waiting to be accepted")
        ann.shot("waiting")
        cid.see("No articles yet")

        ann.go("Messages")
        ann.follow("Summer party")
        ann.shot("notice")
        ann.follow("Accept")
        ann.see("The article has been accepted")
        cid.follow("Summer party")
        self.reply(cid, "I will bring the salad.")
        self.enter(ann, "Notices")
        ann.fill({"Select: Re:Summer party": True})
        ann.follow("Accept")
        ann.see("Successfully accepted 1 articles.")

        ann.follow("Summer party")
        ann._next_page(ann.find("#a1 footer a:last-child").click)
        ann.click("Move")
        ann.fill({"To the group": "Archive"})
        ann.shot("moving")
        ann.follow("Move it")
        ann.see("2 articles have been moved here")
        ann.see("I will bring the salad.")

        self.enter(ann, "Notices")
        ann.follow("Cheap watches")
        ann.click("More")
        ann.shot("more")
        ann.follow("Ban Bob", confirm=True)
        ann.see("Bob has been banned")
        self.enter(bob, "Notices")
        bob.see("You've been banned from that group")

        self.to_list(ann)
        ann.follow("Members")
        ann.click("Bob")
        ann.shot("members")
        ann.fill({"Is banned": False})
        ann.follow("Save")
        ann.see("Group Members Details Saved")
        self.enter(bob, "Notices")
        bob.see("Cheap watches")

        bob.go("Groups")
        bob.click("Get new articles sent, or leave a group")
        bob.fill({"Leave": True})
        bob.shot("leaving")
        bob.follow("Save")
        bob.see("No groups yet")

    def test_members_of_a_user_group_write_after_one_click(self):
        ann, bob = self.user("ann"), self.user("bob")
        team = {"ugid": 0, "ugroup_name": "Team", "c_i_1": 1, "c_hid_1": 1, "c_uid_1": 2, "c_receive_1": "on"}
        self.server.post(cmd="cmd_ugroup_save", tok=ann.token(), **team)
        for command, title in {"r_newgroup": "Plans", "r_newchat": "Corner"}.items():
            self.server.post(cmd=command, tok=ann.token(), title=title, defaultpost="on", is_ugroup=1, ugroup="1 (Team)")

        self.open(bob, "Plans")
        bob.shot("join")
        bob.follow("Subscribe and write")
        bob.see("New article")
        self.open(bob, "Corner")
        bob.shot("join-room")
        bob.follow("Subscribe and write")
        bob.fill({"Your message": "Here I am"})

    def open(self, person, name):
        person.go("Rooms" if name == "Corner" else "Groups")
        person.follow("Find rooms" if name == "Corner" else "Find groups")
        person.follow("Search")
        person.follow(name)


if __name__ == "__main__":
    main()
