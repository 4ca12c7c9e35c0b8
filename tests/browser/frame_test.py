"""The frame and the pages that belong to no feature."""
from harness import BrowserTest, Keys, Server, eventually, main

# Two halves of what docs/pages.md promises to any page: a region that follows the news, and a form beside it.
LIVE_PAGE = """||include||head.htm||<title>Live</title>
<body data-place="messages"><main class="page">
<form><div id="rows" data-live="messages" data-source="||base_ref||&amp;cmd=cmd_show&amp;cmd_show=live.htm">
<p>Copy ||unique_count||</p><div class="line"><input type="checkbox" name="first"></div></div>
<button data-needs-tick>Delete</button></form>
<form data-unsent><textarea name="answer"></textarea></form></main>
"""

LOAD_EACH = """
const [addresses, kind] = arguments;
return Promise.all(addresses.map((src) => new Promise((done) => Object.assign(new window[kind](), {
  src, onload: () => done(src), oncanplay: () => done(src), onerror: () => done(`${src} is refused`)}))));"""


class Frame(BrowserTest):
    settings = "languages English,Español(Spanish),Deutsch(German)"

    def test_a_visitor_meets_the_login_page_an_error_and_refusals(self):
        visitor = self.visitor()
        visitor.open()
        visitor.field("pass")
        visitor.shot("login")
        visitor.fill({"user": "nobody", "pass": "wrong" + Keys.ENTER})
        visitor.find(".note.bad")
        visitor.shot("login-refused")

        visitor.open("/nothing?a_rather_long_field=" + "<img>" * 30)
        visitor.click("What was asked for")
        visitor.see("<img><img>")
        visitor.shot("error")
        visitor.click("To the start page")
        visitor.field("pass")

        visitor.open("/parlevo?tok=1_1_1&cmd=cmd_setup")
        visitor.see("Your session has ended")
        visitor.shot("relogin")
        visitor.open("/pages/test.htm")
        visitor.follow("Files in include/")

        strict = Server("connections_from 192.0.2.1")
        self.addCleanup(strict.remove)
        strict.start()
        visitor.expected_errors.append(strict.url)
        visitor.driver.get(strict.url)
        visitor.see("No access from your address")
        visitor.shot("refusal")

    def test_the_menu_leads_everywhere_and_reload_and_back_keep_the_page(self):
        ann = self.user("ann", "Ann with a name that is far too long for any menu")

        def is_at(place):
            eventually(lambda: ann.menu.find("[aria-current]").text == place, f"The menu does not mark {place}")
            ann.find(f"body[data-place={place.lower()}]")

        ann.see("Hello, Ann")
        ann.shot("start")
        ann.go("Messages")
        is_at("Messages")
        ann.go("People")
        ann.menu.script("document.querySelector('[data-place=settings]').focus()")  # it outlasts a renewal of the menu
        ann.press(Keys.ENTER)
        is_at("Settings")
        self.assertTrue(ann.script("return document.hasFocus()"), "the keyboard goes on in the page")
        ann.driver.back()
        is_at("People")
        ann.driver.refresh()
        is_at("People")
        ann.driver.forward()
        is_at("Settings")
        ann.driver.back()
        ann.driver.back()
        is_at("Messages")

        # Whoever is sent her address gets no further than the door, even from her own machine.
        self.assertNotIn(ann.token().split("_")[2], ann.driver.address)
        neighbour = self.visitor()
        neighbour.driver.get(ann.driver.address)
        neighbour.field("pass")

        ann.go("Settings")
        ann.open("/pages/test.htm")
        ann.driver.back()
        is_at("Settings")

        ann.command("cmd=cmd_list_groups")
        ann.shot("overview")
        ann.open_own_menu()
        ann.shot("own-menu")
        ann.menu.click("Log out")
        ann.menu.see_no("Settings")
        ann.driver.back()
        ann.menu.see("Your session has ended")
        ann.driver.refresh()
        ann.menu.see("You have logged out, or")
        ann.shot("reloaded-too-late")


IS_FOREIGN = "return !document.querySelector('.stage iframe').contentDocument"
# It tells nobody that it has loaded its own page.
LIKE_FIREFOX = """
document.addEventListener("load", (event) => event.target.contentDocument ?? event.stopImmediatePropagation(), true)"""
# As when the connection went down right after the login.
LOSE_FIRST_PAGE = """
history.replaceState({ frame: history.state.frame }, "");
frames.middle.location.reload();"""
PLACE_SHOWN = "return document.querySelector('.stage iframe').contentDocument?.body.dataset.place"


# Counts the sounds that are played. Chromium loads none in a background tab, though its headless shell does.
LISTEN = """
window.heard = 0;
const { play } = Audio.prototype;
Audio.prototype.play = function () { return play.call(this).then(() => { window.heard++; }); };
window.Audio = class extends Audio { play() { return document.hidden ? new Promise(() => {}) : super.play(); } };"""
KEEP_NOTICES = """
window.notices = "";
const keep = (line) => (window.notices += line.textContent);
new MutationObserver((changes) => changes.forEach((change) => change.addedNodes.forEach(keep)))
  .observe(document.querySelector(".toasts"), {childList: true});"""


class WideOnly(BrowserTest):
    widths = (1280,)

    def test_messages_and_calls_are_heard_in_a_background_tab(self):
        ann, bob = self.user("ann"), self.user("bob")
        bob.go("People")
        ann.menu.script(LISTEN)
        ann.driver.leave()
        for heard in (1, 2):
            self.server.post(tok=bob.token(), cmd="u_send_message", to="ann", message="Hello")
            eventually(lambda: ann.menu.script("return window.heard") == heard, "Nothing is heard")
        self.server.post(tok=bob.token(), cmd="u_talk", hid=1, uid=1)
        eventually(lambda: ann.menu.script("return window.heard") == 3, "The call is not heard")
        self.assertTrue(ann.driver.title.startswith("(2) Bob would like to talk to you"), ann.driver.title)
        ann.driver.leave(False)
        ann.menu.click("Decline")
        eventually(lambda: "Bob" not in ann.driver.title, lambda: f"The title stays {ann.driver.title}")
        self.assertEqual(ann.menu.script("return window.heard"), 3)

    def test_a_frame_without_its_menu_stays_so_after_a_reload(self):
        ann = self.user("ann")
        ann.open(f"/parlevo?tok={ann.token()}&cmd=cmd_main_frame&hide_menu_and_friends=1&window_title=Desk"
                 "&after_login_page=cmd%3Dcmd_setup")
        for _ in range(2):
            ann.see("Display name")
            ann.menu.see_no("People")
            self.assertEqual(ann.driver.title, "Account – Desk")
            ann.driver.refresh()

    def test_every_picture_and_sound_is_one_to_a_browser(self):
        visitor = self.visitor()
        visitor.open()
        for files, kind in (("img/**/*.*", "Image"), ("sounds/*.wav", "Audio")):
            addresses = [f"/{file.relative_to(self.server.dir)}" for file in self.server.dir.glob(files)]
            self.assertEqual(visitor.script(LOAD_EACH, addresses, kind), addresses)

    def test_all_tabs_learn_what_the_server_tells_one_of_them(self):
        ann, bob = self.user("ann"), self.visitor()
        self.server.sign_up("bob")
        self.server.post(tok=ann.token(), cmd="r_newgroup", title="Shelves", defaultpost="on", isgroup="on")
        self.server.post(tok=ann.token(), cmd="u_friends_add", user="bob")
        tabs = ann, self.second_tab(ann), self.second_tab(ann)
        for tab in tabs:
            tab.go("Groups")
            tab.menu.script(LISTEN + KEEP_NOTICES)
        bob.log_in("bob")
        self.server.post(tok=bob.token(), cmd="r_post", gid=1, subject="The middle one", message="Is it deeper?")
        self.server.post(tok=bob.token(), cmd="u_send_message", to="ann", message="Hello")
        for tab in tabs:
            tab.menu.find("#places .count")
            tab.menu.find("#friends .face.online")
            eventually(lambda: "Bob" in tab.menu.script("return window.notices"), "A tab has no notice")
            tab.see("1 new")
        heard = sum(tab.menu.script("return window.heard") for tab in tabs)
        self.assertLess(heard, len(tabs), "The first to ring does not tell the others")

    def test_news_arrive_and_leave_what_is_being_typed_alone(self):
        (self.server.dir / "tpl/live.htm").write_text(LIVE_PAGE)
        ann, bob = self.user("ann"), self.visitor()
        self.server.sign_up("bob")
        self.server.post(tok=ann.token(), cmd="u_friends_add", user="bob")
        ann.menu.see("Offline")
        ann.menu.script("new MutationObserver(([change]) => window.toast ??= change.addedNodes[0].textContent)"
                        ".observe(document.querySelector('.toasts'), {childList: true})")
        bob.log_in("bob")
        self.assertIn("Bob", eventually(lambda: ann.menu.script("return window.toast"), "Ann gets no notice"))

        ann.command("cmd=cmd_show&cmd_show=live.htm")
        first_copy = ann.find("#rows p").text
        ann.fill({"first": True, "answer": "Half a sent"})

        ann.menu.script("Audio.prototype.play = async function () { window.played = this.src }")
        self.server.post(tok=bob.token(), cmd="u_send_message", to="ann", message="Hello")
        sound = eventually(lambda: ann.menu.script("return window.played"), "No sound is played")
        self.assertEqual(ann.script(LOAD_EACH, [sound], "Audio"), [sound])
        ann.menu.find("#places .count")
        ann.see_no(first_copy)
        self.assertTrue(ann.driver.title.startswith("(1) Live"), ann.driver.title)

        bob.open_own_menu()
        bob.menu.fill({"Idle": True, "Status message": "In the workshop until four" + Keys.ENTER})
        bob.menu.find("#myself .face.idle")
        eventually(lambda: "In the workshop" in ann.menu.script("return friends.textContent"), "Ann is not told")
        ann.shot("news")

        for each in (ann, bob):
            each.expected_errors.append("net::ERR_")
        self.server.stop()
        ann.menu.see("The server cannot be reached")
        ann.shot("lost")
        bob.menu.script(LOSE_FIRST_PAGE)
        eventually(lambda: bob.menu.script(IS_FOREIGN), "The browser shows no error of its own")
        self.server.start()
        bob.see("Hello, Bob")
        self.server.stop()
        bob.menu.click("Settings")
        eventually(lambda: bob.menu.script(IS_FOREIGN), "The browser shows no error of its own")
        self.server.start()
        eventually(lambda: bob.menu.script(PLACE_SHOWN) == "settings", "The page does not come with the server")
        self.server.stop()
        bob.menu.script(LIKE_FIREFOX)
        bob.menu.click("People")
        eventually(lambda: bob.menu.script(IS_FOREIGN), "The browser shows no error of its own")
        self.server.start()
        eventually(lambda: bob.menu.script(PLACE_SHOWN) == "people", "Without a load the page does not come")
        ann.menu.see_no("The server cannot be reached")
        self.server.post(tok=ann.token(), cmd="cmd_logout")
        ann.menu.see("Your session has ended")

        ann.press("ence")
        self.assertEqual(ann.value("answer"), "Half a sentence")
        self.assertTrue(ann.value("first") and ann.find("[data-needs-tick]:enabled"))


if __name__ == "__main__":
    main()
