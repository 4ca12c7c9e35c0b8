"""Every link that each kind of person is shown leads to a page, which fits the screen and from which he can go on."""
from harness import PASSWORD, main
from tour import EVERYTHING, Tour


class OnAPhone(Tour):
    widths = (390,)

    def tour_in(self, language, person):
        person.go("Settings")
        person.fill({"language": language})
        person.follow("Save")
        person.menu.see_no("Settings")
        return self.walk(person)

    def test_the_administrator_in_german(self):
        ann, bob = self.user("ann"), self.user("bob")
        self.fill_site(ann, bob)
        bob.open("/pages/test.htm")  # where his window asks for nothing
        self.assertIn("/parlevo cmd=cmd_admin_group_members gid=2", self.tour_in("Deutsch(German)", ann))

    def test_a_user_in_spanish(self):
        ann, bob = self.user("ann"), self.user("bob")
        self.fill_site(ann, bob)
        ann.open("/pages/test.htm")
        self.assertIn("/parlevo cmd=cmd_chat_files gid=2", self.tour_in("Español(Spanish)", bob))

    def test_a_visitor_and_a_guest(self):
        self.fill_site(self.user("ann"), self.user("bob"))
        visitor = self.visitor()
        visitor.open("/forums")
        self.assertIn("/parlevo cmd=cmd_newuser", self.walk(visitor))
        visitor.open("/?lang=English")
        visitor.click("Come in as a guest")
        visitor.find("body[data-place]")
        self.walk(visitor)

    def test_the_console(self):
        admin = self.visitor()
        admin.open("/admin")
        admin.fill({"Password": PASSWORD, "The password again": PASSWORD})
        admin.follow("Save the password")
        self.fill_site(self.user("ann"), self.user("bob"))
        admin.give_console_password()
        admin.follow("Open the console")
        self.assertIn("/admin cmd=cmd_admin_group_members gid=1", self.walk(admin, within="/admin"))


class WithoutFeatures(Tour):
    widths = (1280,)
    settings = "".join(f"use_{feature} false\n" for feature in
                       ("instant_messages", "discussions", "chat_rooms", "user_groups", "todo")) + EVERYTHING

    def test_nothing_leads_to_what_is_switched_off(self):
        self.server.sign_up("ann")
        self.walk(self.user("bob"))


if __name__ == "__main__":
    main()
