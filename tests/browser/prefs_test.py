"""The pages of the preferences, and of their defaults."""
from harness import BrowserTest, main


class Preferences(BrowserTest):
    settings = "smtp_host 127.0.0.1\nusers_can_send_email true\ncheck_email_enabled false"

    def open_tab(self, visitor, tab):
        visitor.go("Settings")
        visitor.follow(tab)

    def test_a_user_changes_his_own_and_the_administrator_everybody_s(self):
        ann, bob = self.user("ann"), self.user("bob")
        self.open_tab(bob, "Preferences")
        bob.see_no("Administration")
        bob.shot("first")

        # Saving an untouched form changes nothing: every field has its marker, and shows the value that it has.
        def values():
            return bob.script("return [...new FormData(document.forms[0])].filter(([name]) => name !== 'tok')")

        before = values()
        bob.follow("Save")
        self.assertEqual(values(), before)
        stored = {line.split()[0] for line in self.server.read("users/u0/2/info.dat").splitlines()}
        self.assertEqual(stored - {"web_show_page"}, {"play_sound_name"})

        # Every field, turned into something else, comes back as it was sent.
        bob.script("""for (const field of document.querySelectorAll("fieldset :is(input:not([type=hidden]), textarea, select)"))
                        if (field.type === "checkbox") field.checked = !field.checked;
                        else if (field.tagName === "SELECT") field.selectedIndex = 0;
                        else field.value = field.type === "number" ? 9 : `<"Bob" & 'co'>`;""")
        turned = values()
        bob.follow("Save")
        bob.see("Preferences Saved")
        bob.shot("saved")
        self.open_tab(bob, "Preferences")
        self.assertEqual(values(), turned)
        if not bob.on_phone:
            bob.menu.see_no("Find people")

        bob.follow("Restore defaults", confirm=True)
        bob.see("back at their defaults")
        self.assertEqual(values(), before)
        for legend in ("Writing messages", "Forwarding by e-mail"):
            bob.script("""[...document.querySelectorAll("legend")]
                            .find((each) => each.innerText === arguments[0]).scrollIntoView()""", legend)
            bob.shot(legend.split()[0].lower())

        ann.command("cmd=cmd_default_prefs_new")
        ann.shot("defaults")
        ann.fill({"Messages on a page": 35, "select_page_size": True, "Play a sound": False})
        ann.shot("defaults-ticked")
        ann.follow("Save")
        ann.see("Default Preferences Saved (and updated for ")
        self.assertEqual(self.server.read("users/u0/-4/info.dat"), "play_sound false\npage_size 35\n")
        self.open_tab(bob, "Preferences")
        self.assertEqual(bob.value("Messages on a page"), "35")
        self.assertTrue(bob.value("Play a sound"))


if __name__ == "__main__":
    main()
