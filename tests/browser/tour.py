"""A site with every feature on and something in each, and a walk along all the links of its pages."""
import urllib.parse

from harness import BrowserTest

# The ports 0 are none, and nothing answers on port 1.
EVERYTHING = """languages English,Español(Spanish),Deutsch(German)
tpl_sets Standard,Blue
fts_enabled true
direct_discussion_group_access true
guest_logins 5
guest_login_chat_rooms 2
guest_login_discussions 1
guest_login_private_talks ann
smtp_host 127.0.0.1:1
users_can_send_email true
smtp_listen true
smtp_port 0
nntp_listen true
nntp_port 0
invite_users true
user_broadcasts true
jabber_gateways_enabled true
jabber_server_port 0
jabber_gateway gw.test 127.0.0.1:1 @icq 'ICQ' 'ICQ Number' 'ICQ Password'
"""

LINKS = """
return [...document.querySelectorAll("a[href]")]
  .filter((link) => link.origin === location.origin && !link.getAttribute("href").startsWith("#"))
  .map((link) => link.pathname + link.search);"""

OVERFLOWING_LABELS = """
return [...document.querySelectorAll("nav a, button, .button, summary, label, h1")]
  .filter((each) => !each.matches(".unseen") && each.scrollWidth > each.clientWidth + 1 && each.clientWidth > 0)
  .map((each) => `${each.innerText} does not fit`);"""

SQUEEZED_HEADINGS = """
return [...document.querySelectorAll("h1")]
  .filter((each) => each.clientHeight > (each.innerText.split(" ").length + .5) * parseFloat(getComputedStyle(each).lineHeight))
  .map((each) => `${each.innerText} has more lines than words`);"""

# The pages that a link must not lead to, and those from which nothing leads on.
DEAD_END = """
const shown = (selector) => [...document.querySelectorAll(selector)].find((each) => each.checkVisibility());
if (document.contentType !== "text/html") return [];
const refusal = shown(".note.bad") ?? shown(".card.wide [data-back]")?.closest(".sheet");
return [refusal && `says ${refusal.innerText}`, !document.title && "has no title",
        !shown("a[href], [data-back], [popovertarget]") && !frameElement && !shown("iframe") && "has no way on"].filter(Boolean);"""

# Fields whose value makes another page of it. Of the others it only counts that they are there.
TELLING = {"cmd", "cmd_show", "gid", "page_type", "lang"}
UNTELLING = {"tok", "unique", "hid"}


def kind_of(address):
    path, _, query = address.partition("?")
    fields = [f"{name}={value}" if name in TELLING else name
              for name, value in urllib.parse.parse_qsl(query) if name not in UNTELLING]
    return " ".join([path, *sorted(fields)])


class Tour(BrowserTest):
    settings = EVERYTHING

    def fill_site(self, ann, bob):
        """Group 1, room 2, and messages for both. Ann is the administrator."""
        def do(person, cmd, **fields):
            self.server.post(tok=person.token(), cmd=cmd, **fields)

        do(ann, "r_newgroup", title="Workshop", intro="Tools, timber and what we build.", isratings="on", defaultpost="on")
        do(ann, "r_newchat", title="Kitchen", intro="For a word over coffee.", defaultpost="on")
        for one, other, name in ((ann, bob, "bob"), (bob, ann, "ann")):
            do(one, "u_friends_add", user=name)
            do(one, "u_send_message", to=name, message="Have you seen the drawings?")
        do(bob, "cmd_subscribe_groups", c_i_1="on", c_hid_1=1, c_gid_1=1, c_i_2="on", c_hid_2=1, c_gid_2=2)
        do(bob, "r_post", gid=1, subject="The new shelves", message="The drawings are ready.")
        do(ann, "r_post", gid=1, item=1, subject="Re:The new shelves", message="Make the middle one deeper.")

    def walk(self, visitor, within="/"):
        """From the page that is open, to one page of each kind whose address begins so. Returns their kinds."""
        is_framed = visitor.menu.script("return Boolean(document.querySelector('.stage'))")
        due, faults = {}, []

        def note_links(origin):
            for address in visitor.menu.script(LINKS) + visitor.script(LINKS):
                leaves = any(word in address for word in ("logout", "guest", "cmd_login")) or (is_framed and address == "/")
                if address.startswith(within) and not leaves and kind_of(address) not in due:
                    due[kind_of(address)] = (address, origin)

        note_links("the first page")
        done = 0
        while done < len(due):
            kind, (address, origin) = list(due.items())[done]
            done += 1
            try:
                visitor.visit(address)
                found = visitor.script(DEAD_END) + visitor.script(OVERFLOWING_LABELS) + visitor.script(SQUEEZED_HEADINGS)
                found += visitor.menu.script(OVERFLOWING_LABELS) if is_framed else []
            except AssertionError as fault:
                found = [str(fault)]
            faults += [f"{kind} (from {origin}): {fault}" for fault in found]
            note_links(kind)
        assert not faults, "\n".join(faults)
        return list(due)
