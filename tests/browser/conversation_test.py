"""Rooms and talks, with several people side by side."""
import re
import tempfile
from pathlib import Path

from harness import BrowserTest, Keys, eventually, main

AT_END = "const box = document.querySelector('.scroller'); return box.scrollHeight - box.scrollTop - box.clientHeight < 5"

# The server gets the next line, but its answer waits for answer(n), which loses the first n.
HOLD_ANSWER = """
const { fetch } = window, decision = new Promise((decide) => (window.answer = decide));
let tries = 0;
window.fetch = async (address, options) => {
  const answer = await fetch(address, options);
  if (!String(options.body).includes("cmd_chat_say")) return answer;
  if (tries++ < await decision) throw new TypeError("lost");
  window.fetch = fetch;
  return answer;
};"""
# No poll leaves the page until wake(). It returns when the last one has its answer.
FALL_ASLEEP = """
const { fetch } = window, morning = new Promise((wake) => (window.wake = wake));
window.fetch = (...request) => morning.then(() => fetch(...request));
return conversation.catchUp(() => {});"""
SAID = "return lines.innerText.match(/first|second|third/g)"


def say(visitor, text):
    visitor.fill({"message": text + Keys.ENTER})


def befriend(visitor, name):
    visitor.go("People")
    visitor.fill({"user": name + Keys.ENTER})
    visitor.find("#friends .row")


def show_people(visitor):
    if visitor.on_phone:
        visitor.click("People")


class Conversation(BrowserTest):
    settings = "web_chat_refresh 1 second\nweb_talk_refresh 1 second\nweb_chat_users_refresh 1 second\n" \
               "chat_timeout 5 minutes\nguest_logins 2\nguest_login_private_talks ann\nchat_reject_words casino"

    def create_room(self, owner, options={}):
        owner.go("Rooms")
        owner.follow("New room")
        owner.fill({"title": "Workshop", "intro": "Questions about shelves, and where the tools are.", **options})
        owner.shot("new-room")
        owner.follow("Create")
        owner.see("Welcome to Workshop")

    def test_a_room_from_its_making_to_its_transcript(self):
        ann, bob, cid = self.user("ann"), self.user("bob"), self.user("cid")
        befriend(ann, "bob")
        self.create_room(ann)
        show_people(ann)
        ann.click("Invite")
        ann.see("Invitation sent")
        ann.see("Workshop")
        show_people(ann)
        bob.menu.see("Ann invites you to Workshop")
        bob.shot("invitation")
        bob.menu.click("Accept")
        bob.see("Welcome to Workshop")
        ann.go("Messages")
        say(bob, "Anybody here?")
        ann.menu.find("#places [data-place=rooms] .news")
        for each in (ann, cid):
            each.command("cmd=chat_list&gid=1")

        cid.fill({"message": "half a thou"})
        say(ann, "Good morning <all> :-)")
        say(ann, "The wood for the new shelves has come, see http://example.org/order")
        say(bob, "At last!")
        cid.see("At last!")
        cid.see("Good morning <all>")
        cid.press("ght", Keys.ENTER)
        ann.see("half a thought")

        show_people(bob)
        bob.find("#user-1-1 summary").click()
        bob.shot("people")
        bob.click("Whisper")
        with tempfile.TemporaryDirectory() as folder:
            (Path(folder) / "plan.txt").write_text("three shelves")
            bob.fill({"attach": Path(folder) / "plan.txt", "message": "Do not tell Cid yet"})
            bob.shot("whisper")
            bob.press(Keys.ENTER)
            ann.see("plan.txt")
        ann.see("Only to you")
        bob.click("Only to")
        say(bob, "Coffee at ten?")
        cid.see("Coffee at ten?")
        self.assertNotIn("Do not tell", cid.text())
        ann.see("Coffee at ten?")
        ann.shot("room")

        say(cid, "To the casino")
        cid.find("#problem")
        self.assertEqual(cid.value("message"), "To the casino")

        show_people(ann)
        ann.find("#user-1-3 summary").click()
        ann.click("Ignore")
        ann.see("Ignored")
        show_people(ann)
        say(cid, "Can you hear me?")
        bob.see("Can you hear me?")
        say(bob, "\n".join(f"line {n}" for n in range(30)).replace("\n", " " + "word " * 12))
        ann.see("line 29")
        self.assertNotIn("Can you hear me?", ann.text())
        self.assertTrue(ann.script(AT_END))

        links = " ".join(f"http://example.org/{n}/{'x' * 95}" for n in range(8))
        say(bob, "See " + links)
        ann.see("/7/xxx")
        for link in links.split():
            self.assertIn(link, ann.text())

        cid.go("Messages")
        say(bob, "Is Cid still here?")
        cid.menu.find("#places [data-place=rooms] .news")
        bob.follow("Leave")
        bob.follow("View transcript")
        bob.see("Coffee at ten?")

    def test_unsaid_lines_come_back_in_order_and_are_said_once(self):
        ann = self.user("ann")
        self.create_room(ann)

        def say_all(*texts, lost_answers):
            ann.script(HOLD_ANSWER)
            ann.fill({"message": ""})
            ann.press(Keys.ENTER.join(texts))
            ann.script("window.answer(arguments[0])", lost_answers)

        def see_in_box(text):
            eventually(lambda: ann.value("message") == text, lambda: f"In the box: {ann.value('message')}")

        def see_said(*texts):
            eventually(lambda: ann.script(SAID) == [*texts], lambda: f"There is {ann.script(SAID)}")
            self.assertEqual(ann.value("message"), "")

        say_all("casino", "second", "third", lost_answers=0)
        see_in_box("casino\nsecond\nthird")
        say_all("first", "second", "third", lost_answers=2)
        see_in_box("first\nsecond\nthird")
        ann.see("The server has not confirmed it")
        ann.press(Keys.ENTER)
        see_said("first", "second", "third")

        say_all("first", "", lost_answers=1)
        see_said("first", "second", "third", "first")
        say_all("third", "", lost_answers=2)
        see_in_box("third")
        ann.fill({"message": ""})  # she sees that it is there, and says the same again
        say(ann, "third")
        see_said("first", "second", "third", "first", "third", "third")

    def test_a_waiting_line_is_accepted_or_deleted(self):
        ann, bob = self.user("ann"), self.user("bob")
        self.create_room(ann, {"ismoderated": True})
        bob.command("cmd=chat_list&gid=1")
        say(bob, "Buy my things")
        say(bob, "A fair question")
        ann.see("A fair question")
        ann.shot("waiting")
        ann.click("Delete")
        bob.see_no("Buy my things")
        ann.see_no("Buy my things")
        ann.click("Accept")
        bob.see_no("Waits for a moderator")
        self.assertEqual(bob.text().count("A fair question"), 1)

    def test_a_talk_is_asked_for_held_and_left(self):
        ann, bob = self.user("ann"), self.user("bob")
        befriend(ann, "bob")
        ann.shot("friends")
        ann.follow("Talk")
        ann.see("Waiting for Bob to respond")
        bob.menu.see("Ann would like to talk to you")
        bob.menu.click("Accept")
        ann.see("Bob is here now")
        for n in range(6):
            say(ann, f"Shelf {n} is cut")
            bob.see(f"Shelf {n} is cut")
        say(bob, "Well done. Is the middle one deeper than the others, as we said on Monday?")
        ann.see("as we said")
        bob.fill({"message": "And what about the"})
        ann.see("And what about the")
        ann.shot("talk")

        bob.go("Messages")
        say(ann, "Bob?")
        bob.menu.find("#open-talks .news")
        bob.menu.find("#places .news")
        bob.shot("way-back")
        bob.menu.click("Back to your talk with Ann")
        bob.see("Shelf 0 is cut")
        bob.press(" lowest?")
        self.assertEqual(bob.value("message"), "And what about the lowest?")
        bob.fill({"talk_show_typing": False})
        ann.see_no("And what about the")

        ann.follow("Leave Conversation")
        bob.see("Ann has left")
        bob.see("This talk is over.")
        bob.fill({"message": "And the lowest?"})
        bob.press(Keys.ENTER)
        self.assertEqual(bob.value("message"), "And the lowest?")
        ann.script("history.back()")
        ann.see("Friends")
        ann.script("history.forward()")
        ann.follow("View transcript")
        ann.see("Transcript of private conversation between Ann and Bob")
        self.assertNotIn("Back to your talk", ann.menu.text())
        self.assertEqual(bob.text().count("Ann is here now"), 0)
        bob.go("Messages")
        bob.menu.see_no("Back to your talk")

        for _ in range(2):  # as one does who has gone elsewhere meanwhile
            bob.command("cmd=user_list&hid=1&uid=1")
            bob.follow("Talk")
        ann.menu.click("Accept")
        bob.see("Ann is here now")
        bob.follow("Leave Conversation")

        bob.command("cmd=user_list&hid=1&uid=1")
        bob.follow("Talk")
        ann.menu.click("Decline")
        bob.see("Ann has declined your talk request")

        for _ in range(2):
            bob.command("cmd=user_list&hid=1&uid=1")
            bob.follow("Talk")
            ann.menu.see("Bob would like to talk to you")
            bob.follow("Leave Conversation")
        ann.menu.see_no("Bob would like to talk to you")

    def test_a_site_keeps_its_older_frame_and_talk(self):
        for page, parts in (("main_frame", {'(?s)<form id="ended".*?</form>': '<p id="ended" hidden>Over. <a href="/">Log in</a></p>',
                                            '(?s)<aside class="advert".*?</aside>': ""}),
                            ("t_frame", {'<p id="over".*?</p>': ""})):
            file = self.server.dir / f"tpl/{page}.htm"
            text = file.read_text()
            for part, older in parts.items():
                text, found = re.subn(part, older, text)
                self.assertEqual(found, 1, part)
            file.write_text(text)
        ann, bob = self.user("ann"), self.user("bob")
        befriend(ann, "bob")
        ann.follow("Talk")
        bob.menu.click("Accept")
        say(ann, "Can you read this?")
        bob.see("Can you read this?")
        ann.driver.refresh()
        ann.see("Can you read this?")
        ann.follow("Leave Conversation")
        bob.see("Ann has left")
        self.server.post(tok=bob.token(), cmd="cmd_logout")
        bob.menu.see("Over.")

    def test_a_visitor_asks_for_support(self):
        ann, guest = self.user("ann"), self.visitor()
        guest.open()
        guest.see("Talk to Ann")
        guest.open("/parlevo?cmd_guest_talk=1")
        guest.shot("support-link")
        guest.click("Talk to Ann")
        guest.see("Hi, Ann here. How can I help you?")
        say(guest, "My parcel has not come")
        ann.menu.see("@ 127.0.0.1 would like to talk to you")
        ann.menu.click("Accept")
        ann.see("My parcel has not come")
        say(ann, "It left us today")
        guest.see("It left us today")
        guest.shot("support")
        guest.follow("Leave Conversation")
        guest.see("Ann: It left us today")
        guest.shot("support-transcript")
        guest.driver.refresh()
        guest.see("Ann: It left us today")
        self.assertNotIn("is here now", ann.text())
        guest.click("Done")
        guest.see("Thank you for your visit")


class AbsentPartner(BrowserTest):
    settings = "web_talk_refresh 1 second\nchat_timeout 10 seconds"
    widths = (1280,)

    def test_he_is_asked_for_the_same_talk_again(self):
        ann, bob = self.user("ann"), self.user("bob")
        befriend(ann, "bob")
        ann.follow("Talk")
        bob.menu.click("Accept")
        ann.see("Bob is here now")
        bob.go("Messages")
        ann.see("Bob is probably no longer here")
        ann.go("People")
        ann.follow("Talk")
        bob.menu.see("Ann would like to talk to you")


class Asleep(BrowserTest):
    settings = "web_chat_refresh 1 second\nchat_timeout 5 minutes\nchat_messages_from 0"
    widths = (1280,)

    def test_a_page_that_was_asleep_says_that_it_lacks_lines(self):
        ann, bob = self.user("ann"), self.user("bob")
        self.server.post(tok=ann.token(), cmd="r_newchat", title="Workshop", defaultpost="on")
        for each in (ann, bob):
            each.command("cmd=chat_list&gid=1")
        say(bob, "Good morning")
        ann.see("Good morning")
        ann.script(FALL_ASLEEP)
        self.server.post(tok=ann.token(), cmd="cmd_chat_leave", hid=1, gid=1)  # as by her silence
        say(bob, "Coffee at ten?")
        bob.see("Coffee at ten?")
        ann.script("window.wake()")
        ann.see("Some lines are missing here.")
        ann.shot("asleep")
        say(bob, "It was good")
        ann.see("It was good")
        self.assertNotIn("Coffee", ann.text())
        self.assertEqual(ann.text().count("lines are missing"), 1)


if __name__ == "__main__":
    main()
