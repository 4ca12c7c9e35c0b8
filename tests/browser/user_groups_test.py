"""A user group is made, filled, joined and written to, by nothing but what the pages show."""
from harness import BrowserTest, main


class UserGroups(BrowserTest):
    def test_a_group_is_made_joined_and_written_to(self):
        ann, bob, cid = self.user("ann"), self.user("bob"), self.user("cid")
        ann.go("People")
        ann.follow("User groups")
        ann.shot("none")
        ann.follow("New user group")
        ann.fill({"Name of the user group": "Sales"})
        ann.shot("new")
        ann.follow("Add people")
        ann.fill({"Bob": True})
        ann.follow("Add to the user group")
        ann.see("The user group has been saved")
        ann.shot("members")
        ann.follow("Show the rights")
        ann.fill({"Anybody may find and join it": True, "Sees it": True, "May write to it": True})
        ann.follow("Save")
        ann.see("Others know of this user group")
        ann.shot("rights")

        cid.go("People")
        cid.follow("User groups")
        cid.follow("Find user groups")
        cid.shot("search")
        cid.follow("Join")
        cid.fill({"Receive": True})
        cid.follow("Save")
        cid.see("Saved")
        cid.shot("list")
        cid.follow("Write")
        cid.fill({"message": "Who has the figures?"})
        cid.shot("write")
        cid.click("Send")
        bob.go("Messages")
        bob.see("Who has the figures?")


if __name__ == "__main__":
    main()
