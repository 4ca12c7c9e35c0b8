"""Other languages have longer words, and a phone has no room to spare."""
from harness import BrowserTest, main
from tour import OVERFLOWING_LABELS

PAGES = ("read_old_messages", "send_message_to", "show_msg&mid=1", "cmd_friends", "user_list&uid=2", "cmd_prefs",
         "cmd_default_prefs_new", "cmd_manager_commands", "cmd_newchat", "chat_list&gid=1", "u_talk&hid=1&uid=1",
         "cmd_main_config", "cmd_get_permissions", "cmd_admin_groups", "cmd_admin_user_manage", "cmd_admin_logs", "cmd_slaves",
         "group_items&gid=2&show_options=1", "group_item&gid=2&item=1", "cmd_reply&gid=2&item=1", "cmd_group_mod&gid=2",
         "r_search_group")


class Languages(BrowserTest):
    settings = "languages English,Español(Spanish),Deutsch(German)"
    widths = (390,)

    def test_a_change_of_language_reaches_the_menu_and_every_label_fits(self):
        ann = self.user("ann")
        self.server.sign_up("bob")
        self.server.post(cmd="u_send_message", tok=ann.token(), to="bob", message="Hello")
        self.server.post(cmd="r_newchat", tok=ann.token(), title="Hall")
        self.server.post(cmd="r_newgroup", tok=ann.token(), title="Workshop", isratings="on")
        self.server.post(cmd="r_post", tok=ann.token(), gid=2, subject="Shelves", message="Hello")
        settings = "Settings"
        for language, translated in (("Español(Spanish)", "Ajustes"), ("Deutsch(German)", "Einstellungen")):
            ann.go(settings)
            ann.fill({"language": language})
            ann.follow(ann.find(".actions button").text)
            ann.menu.see(settings := translated)
            for page in PAGES:
                ann.command("cmd=" + page)
                self.assertEqual(ann.script(OVERFLOWING_LABELS) + ann.menu.script(OVERFLOWING_LABELS), [], page)
                ann.shot(f"{language[:3]}-{page.partition('&')[0]}")


if __name__ == "__main__":
    main()
