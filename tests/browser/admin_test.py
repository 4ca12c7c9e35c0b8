"""The administration area: as the console, and inside an administrator's frame."""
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
        admin.driver.get(self.server.url.replace("://", f"://zovav:{PASSWORD}@") + "/admin")  # also for what it fetches
        admin.see("Welcome!")
        admin.shot("quick")
        admin.fill({"Name of the site": "Harbour Chat", "Visitors may sign up": False})
        admin.click("Save")
        admin.see("Changes Saved")
        self.assertIn("\nuser_accounts false\n", self.server.read("parlevosvr.ini"))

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
        admin.script("document.querySelector('[data-color]').closest('.sheet').scrollIntoView()")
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

        open_section(admin, "Groups and rooms")
        admin.follow("New group")
        admin.fill({"Name": "Regatta"})
        admin.follow("Create the group")
        admin.shot("group")
        admin.follow("Members")
        admin.follow("Add members")
        admin.fill({"search_text": "an"})
        admin.follow("Search")
        admin.fill({"Ann": True})
        admin.shot("add-members")
        admin.follow("Add to the group")
        admin.click("Ann")
        admin.fill({"Moderates": True})
        admin.follow("Save")
        admin.see("Moderator")
        admin.shot("members")
        open_section(admin, "Groups and rooms")
        admin.fill({"Select: Regatta": True})
        admin.shot("groups")
        admin.follow("Delete", confirm=True)
        admin.see("Deleted 1 group(s)")

        admin.follow("New room")
        admin.fill({"Name": "Galley"})
        admin.follow("Create the room")
        admin.shot("room")
        admin.follow("Delete the room", confirm=True)
        admin.see("Group deleted")

        open_section(admin, "User groups")
        admin.follow("New user group")
        admin.fill({"Name of the user group": "Crew"})
        admin.follow("Add people")
        admin.fill({"Ann": True})
        admin.follow("Add to the user group")
        admin.shot("user-group")
        open_section(admin, "User groups")
        admin.see("Crew")
        admin.shot("user-groups")

        open_section(admin, "Online support")
        admin.see_no("Decide what guests may do")
        admin.fill({"Guests at one time": "3"})
        admin.click("Crew")
        admin.click("Save")
        admin.see("Decide what guests may do")
        self.assertIn("\nguest_login_private_talks g1\n", self.server.read("parlevosvr.ini"))
        admin.shot("guests")
        admin.follow("Decide what guests may do")
        admin.see("Guest")
        admin.shot("guest")

        open_section(admin, "Slave servers")
        admin.fill({"Host name": "127.0.0.2"})
        admin.shot("new-slave")
        admin.click("Save")
        admin.see("Not connected")
        admin.shot("slaves")

        ann = self.visitor()
        ann.open()
        ann.see("Harbour Chat")
        ann.see_no("Create an account")
        admin.open("/admin?cmd=cmd_server_stop")  # as a link from elsewhere would
        admin.see("Nothing has been done")


class Administrator(BrowserTest):
    def test_rights_and_fields_reach_the_users(self):
        ann, bob = self.user("ann"), self.user("bob", "Böb")
        bob.menu.see("Rooms")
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
        ann.fill({"Name": "Quiet", "No chat rooms": True})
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
        bob.menu.see_no("Rooms")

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
        ann.fill({"Name of the site": "Harbour Chat"})
        ann.click("Save")
        ann.see("Changes Saved")
        open_section(ann, "Logs")
        if not ann.on_phone:
            ann.menu.see("Harbour Chat")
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
        self.assertIn("Änn", ann.find(".choice + .report").text)


class Everybody(BrowserTest):
    settings = "tpl_sets Standard,Blue\nad_change_time 1 second"

    def test_the_help_is_searched(self):
        ann = self.user("ann")
        if ann.on_phone:
            ann.go("Settings")
        (ann.follow if ann.on_phone else ann.go)("Help")
        ann.shot("help")
        ann.fill({"Search the help": "remind"})
        ann.follow("Search")
        ann.shot("help-found")
        ann.follow("Messages")
        self.assertEqual(ann.find("mark").get_property("textContent"), "remind")
        ann.shot("help-page")
        ann.open("/help/English/Blue/smileys.htm")
        ann.shot("help-blue")

    def test_an_advert_stands_above_the_pages_and_changes(self):
        ads = self.server.dir / "ads"
        (ads / "wide.svg").write_text('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 728 90">'
                                      '<rect width="728" height="90" fill="gold"/></svg>')
        (ads / "ads.txt").write_text("1 wide.svg 728 90 1 http://example.org/ Gold\n"
                                     "2 special_ad.htm 0 0 1 http://example.org/ Fish on Friday\n")
        self.server.stop()
        self.server.start()
        ann = self.user("ann")
        ann.driver.refresh()
        ann.menu.see("Fish on Friday")
        ann.menu.find(".advert img")
        ann.shot("advert")


class AdministratorElsewhere(BrowserTest):
    settings = "admin_from 10.0.0.1"

    def test_he_reads_how_to_admit_his_address(self):
        ann = self.user("ann")
        open_administration(ann)
        ann.see("admin_from 10.0.0.1,127.0.0.1")
        ann.shot("elsewhere")


if __name__ == "__main__":
    main()
