"""The message pages, with two people side by side."""
from pathlib import Path

from harness import BrowserTest, Keys, eventually, main

LETTER = ("Hello Ann,\n\nthe drawings for the new shelves are ready, have a look and tell me by Thursday whether the "
          "middle one should be deeper.\n\nBob")


# The server gets what is sent next, but its answer is lost.
LOSE_ANSWER = """
const { fetch } = window;
window.fetch = async (...request) => {
  window.fetch = fetch;
  await fetch(...request);
  throw new TypeError("lost");
};"""


class MessagePages(BrowserTest):
    settings = "max_file_size 2 MB"

    def file(self, name, size):
        path = Path(self.server.dir, name)
        path.write_bytes(b"x" * size)
        return path

    def to_list(self, person):
        """A wide screen shows the list beside the message."""
        if person.on_phone:
            person.follow(person.find(".back").text)

    def show(self, person, name):
        person._next_page(lambda: person.fill({"Show": name}))


class SharedNames(MessagePages):
    def test_the_writer_says_whom_he_means(self):
        bob = self.user("bob")
        self.server.sign_up("cmiller", "Chris")
        bob.go("People")
        bob.fill({"user": "cmiller"})
        bob.follow("Add")
        self.server.sign_up("chris", "Chris")

        bob.go("Messages")
        bob.follow("New message")
        bob.fill({"To": "Chris", "Message": "My salary is 4711."})
        bob.click("Send")
        bob.see("There is more than one Chris. Did you mean")
        bob.shot("shared-name")
        bob.click("cmiller")
        bob.follow("Send")
        bob.see("Sent to Chris")

        bob.go("People")
        bob.fill({"user": "Chris"})
        bob.follow("Add")
        bob.see("There is more than one Chris")
        bob.shot("shared-name-of-a-friend")


class TwoPeople(MessagePages):
    def test_from_writing_to_the_trash_and_back(self):
        ann, bob = self.user("ann"), self.user("bob")
        self.server.sign_up("dana")
        ann.go("Messages")
        ann.see("No messages")
        ann.shot("empty")

        # A mistake costs neither the text nor the files.
        bob.go("Messages")
        bob.follow("New message")
        bob.fill({"To": "ann, danna", "Subject": "The drawings for the new shelves" + Keys.ENTER, "Message": LETTER})
        bob.fill({"attach": self.file("huge.iso", 3 << 20)})
        bob.see("huge.iso: This file is too large")
        for name, size in (("shelves.pdf", 1_260_000), ("wrong.txt", 5), ("notes.txt", 2000)):
            bob.fill({"attach": self.file(name, size)})
        bob.click("Remove wrong.txt")
        bob.click("Send")
        bob.see("Unknown user name (danna)")
        bob.shot("composer")
        bob.fill({"To": "ann, dana"})
        bob.follow("Send")
        bob.see("Sent to ")

        ann.see("The drawings for the new shelves")  # without a reload
        ann.menu.find(".count")
        ann.shot("arrived")
        ann.follow("The drawings for the new shelves")
        for text in ("Bob to you and Dana", "should be deeper", "shelves.pdf", "1.2 MB", "notes.txt"):
            ann.see(text)
        ann.see_no("wrong.txt")
        ann.menu.see_no("unread")
        ann.shot("reading")

        # What arrives meanwhile leaves a half-written answer alone.
        ann.fill({"Reply to Bob": "Deeper, please."})
        bob.follow("New message")
        bob.fill({"To": "Ann", "Message": "Can you take my shift on Friday?"})
        bob.follow("Send")
        eventually(lambda: "my shift" in ann.script("return rows.textContent"), "The list stays as it was")
        ann.follow("Reply to all")
        ann.see("Sent to ")
        ann.see("Answered")
        bob.see("Re: The drawings")
        bob.follow("Re: The drawings")
        bob.see("Deeper, please.")
        bob.see("Ann to you and Dana")

        ann.follow("Forward")
        ann.fill({"To": "bob"})
        ann.click("Remove shelves.pdf")
        ann.click("Options")
        ann.fill({"Priority": "Urgent"})
        ann.shot("forward")
        ann.follow("Send")
        self.to_list(bob)
        bob.follow("Fwd: The drawings")
        for text in ("> Hello Ann,", "notes.txt", "Urgent"):
            bob.see(text)
        bob.see_no("shelves.pdf")

        ann.follow("my shift")
        ann.click("More")
        ann.shot("more")
        ann.fill({"Reply to Bob": "I can"})
        ann.driver.stays = True
        ann.click("Remind me tomorrow")
        eventually(lambda: not ann.driver.stays, "Nothing asks whether to lose the answer")
        ann.follow("Remind me tomorrow")
        ann.see("You will be reminded: Tomorrow")
        ann.click("Move")
        ann.fill({"Or to a new folder": "Work"})
        ann.shot("move")
        ann.follow("Move there")
        ann.see("Moved to Work")
        ann.see_no("my shift")
        self.show(ann, "Work")
        ann.see("my shift")

        self.show(ann, "Inbox")
        ann._next_page(lambda: ann.fill({"Search": "FRIDAY shift\n"}))
        ann.see("my shift")
        ann.see_no("drawings")
        ann.shot("search")

        ann.go("Messages")
        ann.click("Select: Re: The drawings for the new shelves")
        ann.shot("ticked")
        ann.follow("Move to trash")
        ann.see("Moved to the trash")
        ann.see_no("Re: The drawings")
        self.show(ann, "Trash")
        ann.follow("Re: The drawings")
        ann.shot("trash")
        ann.follow("Restore")
        ann.see("No messages")
        ann.go("Messages")
        ann.see("Re: The drawings")
        ann.shot("list")


class Mishaps(MessagePages):
    widths = (390,)

    def test_back_leads_to_a_list_that_knows_what_has_been_read(self):
        ann = self.user("ann")
        self.server.post(tok=ann.token(), cmd="u_send_message", to="ann", message="Buy milk")
        ann.go("Messages")
        ann.find(".row.unread")
        ann.click("Select: Buy milk")
        ann.follow("Buy milk")
        self.assertEqual(ann.script("return document.activeElement.tagName"), "H1")
        ann._next_page(lambda: ann.script("history.back()"))
        ann.see("Buy milk")
        eventually(lambda: not ann.script("return document.querySelector('.row.unread')"), "It is still unread")
        ann.find("[data-needs-tick]:enabled")

    def test_what_is_sent_again_since_its_answer_was_lost_arrives_once(self):
        ann, bob = self.user("ann"), self.user("bob")
        self.server.post(tok=ann.token(), cmd="r_newgroup", title="Shelves", defaultpost="on", isgroup="on")

        def send(button, text):
            bob.fill({"Message" if button == "Send" else "Text": text, "attach": self.file("plan.txt", 30)})
            bob.script(LOSE_ANSWER)
            bob.click(button)
            bob.see("The server has not confirmed it")
            bob.follow(button)

        bob.command("cmd=send_message_to&hid=1&uid=1")
        send("Send", "Can you take my shift?")
        bob.see("Sent to Ann")
        bob.command("cmd=cmd_post&gid=1")
        bob.fill({"Subject": "The middle one"})
        send("Post", "Is it deeper?")
        bob.see("Article Successfully Posted")
        self.assertEqual(bob.text().count("The middle one"), 1)
        ann.go("Messages")
        self.assertEqual(ann.text().count("my shift"), 1)

        # What has been changed is something else.
        bob.command("cmd=send_message_to&hid=1&uid=1")
        bob.fill({"Message": "On Friday"})
        bob.script(LOSE_ANSWER)
        bob.click("Send")
        bob.see("The server has not confirmed it")
        bob.fill({"Message": "On Friday or Monday"})
        bob.follow("Send")
        ann.see("On Friday or Monday")

    def test_what_is_not_sent_is_kept(self):
        ann = self.user("ann")
        self.server.sign_up("bob")
        self.server.sign_up("cid")
        ann.command("cmd=send_message_to&hid=1&uid=2")
        ann.fill({"Message": "Half a thought", "attach": self.file("plan.txt", 30)})
        ann.follow("Save draft")
        ann.see("Draft message saved")
        self.show(ann, "Drafts")
        ann.follow("Half a thought")
        ann.see("plan.txt")
        ann.shot("draft")
        ann.press(", more")
        self.assertEqual(ann.field("Message").get_property("value"), "Half a thought, more")

        # Only he who is missing stays in the form.
        self.server.post(cmd="u_ignore_add", hid=1, uid=3, display="Cid", tok=ann.token())
        ann.fill({"To": "cid"})
        ann.click("Send")
        ann.see("Sent to Bob, but not to everybody")
        self.assertEqual(ann.script("return document.querySelector('[name=to_uid]').value"), "3")
        ann.shot("partly")

        ann.click("Remove Cid")
        ann.fill({"To": "ann", "Message": "A whole thought"})
        ann.expected_errors.append("ERR_")
        self.server.stop()
        ann.click("Send")
        ann.see("What you wrote is still here")
        self.server.start()
        ann.follow("Send")
        ann.see("No messages")  # the draft has gone

        ann.command("cmd=cmd_messages")
        ann.see("A whole thought")
        ann.see("plan.txt")
        ann.shot("check")
        ann.command("cmd=cmd_broadcast")
        ann.fill({"Message": "Back at noon"})
        ann.shot("broadcast")
        ann.follow("Send")
        ann.see("Broadcast Message Sent")


if __name__ == "__main__":
    main()
