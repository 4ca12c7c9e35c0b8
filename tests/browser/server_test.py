"""The administrator's page of reports and maintenance commands."""
from harness import BrowserTest, main


class Server(BrowserTest):
    def test_only_the_administrator_finds_the_commands_and_runs_them(self):
        ann, bob = self.user("ann"), self.user("bob", "Böb")
        bob.go("Settings")
        bob.see("Preferences")
        bob.see_no("Server")

        ann.go("Settings")
        ann.follow("Server")
        ann.shot("commands")
        ann.click("Show: User Status")
        ann.see("Böb")
        ann.shot("report")
        ann.go("Settings")
        ann.follow("Server")
        ann.follow("Run: Clean Users File", confirm=True)
        ann.see("users.dat commencing")
        ann.shot("done")
        ann.script("document.querySelector('form').scrollIntoView()")
        ann.shot("actions")
        ann.follow("Run: Reload", confirm=True)
        ann.see("reloaded OK")


if __name__ == "__main__":
    main()
