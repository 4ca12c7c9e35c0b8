"""The administration area: as the console, and inside an administrator's frame."""
import base64

from harness import PASSWORD, BrowserTest, main


def open_section(visitor, name):
    if visitor.on_phone:
        visitor.click("Sections")
    visitor.follow(name)


def open_administration(visitor):
    if visitor.on_phone:
        visitor.go("Settings")
        visitor.follow("Administration")
    else:
        visitor.go("Administration")


class Console(BrowserTest):
    def test_a_new_site_is_set_up_from_the_console(self):
        admin = self.visitor()
        admin.open("/admin")
        admin.shot("first-use")
        admin.fill({"Password": PASSWORD, "The password again": PASSWORD})
        admin.follow("Save the password")
        credentials = base64.b64encode(f"zovav:{PASSWORD}".encode()).decode()
        admin.driver.call("Network.enable")
        admin.driver.call("Network.setExtraHTTPHeaders", headers={"Authorization": "Basic " + credentials})
        admin.follow("Open the console")
        admin.see("Welcome!")
        admin.shot("quick")
        admin.fill({"Name of the site": "Harbour Chat", "Chat rooms": False})
        admin.click("Save")
        admin.see("Changes Saved")
        self.assertIn("\nuse_chat_rooms false\n", self.server.read("parlevosvr.ini"))

        open_section(admin, "All settings")
        admin.shot("settings")
        admin.fill({"filter": "oldest client"})
        admin.see_no("max_chans")
        admin.fill({"win_version_required": "2.4c"})
        in_the_way = self.server.dir / "parlevosvr.initmp"
        (in_the_way / "full").mkdir(parents=True)
        admin.click("Save")
        admin.see("Could not create temp ini file")
        admin.shot("refused")
        in_the_way.rename(self.server.dir / "gone")
        admin.click("Save")  # what was typed is still there
        admin.see("to restart before they take effect")
        admin.see_no("max_chans")
        admin.shot("restart")

        open_section(admin, "Web pages")
        admin.fill({"Buttons and accents": "#7a3e9d"})
        admin.click("Save")
        admin.see("Changes Saved")
        self.assertEqual(admin.script("return getComputedStyle(document.querySelector('.pinned button')).backgroundColor"),
                         "rgb(122, 62, 157)")
        admin.shot("colours")
        for section in ("Login methods", "Desktop client", "Online support", "Other options", "Default preferences",
                        "Status", "Commands"):
            open_section(admin, section)
            admin.shot(section.lower().replace(" ", "-"))
        admin.click("Run: Reload", confirm=True)
        admin.see("reloaded OK")

        open_section(admin, "Users")
        admin.follow("Create an account")
        admin.fill({"user": "ann", "display": "Ann", "pass": PASSWORD, "pass2": PASSWORD})
        admin.shot("new-user")
        admin.follow("Create the account")
        admin.see("The account of Ann")

        ann = self.visitor()
        ann.open()
        ann.see("Harbour Chat")
        admin.open("/admin?cmd=cmd_server_stop")  # as a link from elsewhere would
        admin.see("Nothing has been done")


class Administrator(BrowserTest):
    def test_rights_and_fields_reach_the_users(self):
        ann, bob = self.user("ann"), self.user("bob", "Böb")
        bob.menu.see("To-do")
        bob.go("Settings")
        bob.see("Preferences")
        bob.see_no("Administration")

        open_administration(ann)
        if ann.on_phone:
            ann.click("Sections")
            ann.shot("sections")
            ann.follow("Permission groups")
        else:
            open_section(ann, "Permission groups")
        ann.click("New permission group")
        ann.fill({"Name": "Quiet", "No to-do list": True})
        ann.click("Save")
        ann.see("Permission Groups Successfully Saved")
        ann.click("Standard Users")
        ann.shot("permissions")

        open_section(ann, "Users")
        ann.shot("users")
        ann.follow("Böb")
        ann.fill({"Permission group": "Quiet"})
        ann.follow("Save")
        ann.see("User details saved")
        ann.shot("user")
        bob.menu.see_no("To-do")

        open_section(ann, "User fields")
        ann.shot("fields")
        ann.fill({"filter": "custom0"})
        ann.click("Custom field 0")
        ann.fill({"Title": "Floor", "Use": "Required", "It is chosen from a list": True})
        ann.fill({"The choices": "Please choose,Cellar,Attic"})
        ann.click("Save")
        ann.see("User Fields Successfully Saved")
        ann.shot("field")
        newcomer = self.visitor()
        newcomer.open("/parlevo?cmd=cmd_newuser")
        newcomer.fill({"Floor": "Attic"})

    def test_the_server_is_watched_and_looked_after(self):
        ann = self.user("ann", "Änn")
        open_administration(ann)
        open_section(ann, "Logs")
        ann.fill({"log_name": "users.log"})
        ann.see("users.log]")
        ann.fill({"Only lines with": "ANN"})
        ann.follow("Show")
        ann.see('matching search "ANN"')
        ann.shot("log")

        open_section(ann, "Commands")
        ann.click("Run: Clean Users File", confirm=True)
        ann.see("users.dat commencing")
        ann.click("Run: Reload", confirm=True)
        ann.see("reloaded OK")
        ann.shot("done")
        ann.click("Show: User Status")
        ann.see("Änn")


if __name__ == "__main__":
    main()
