"""The real server and a real browser, for the tests in this folder.

    class Friends(BrowserTest):                 # every test_ method runs at each of `widths`: 390 and 1,280 pixels
        settings = "max_msg_to 3"

        def test_a_friend_is_added_by_name(self):
            ann, bob = self.user("ann"), self.user("bob")    # signed up and logged in, each in a window of his own
            ann.go("People")                                 # a place of the menu
            ann.fill({"Name": "bob"})                        # fields by their label, name or id
            ann.click("Add")                                 # a link, button or label by its text
            ann.see("bob has been added")
            ann.menu.see("Bob")
            ann.shot("friend-added")                         # build/*/screenshots/friends-friend-added-390.png

    if __name__ == "__main__":
        main()

A visitor works on the page inside the frame, and his `menu` on the frame itself. All that looks for something waits
for it. Whatever is opened, clicked, seen or photographed is checked: a script error, a missing file, a variable that
was not filled in, a question that nobody expected or a horizontal scroll bar fails the test.

By hand: python3 tests/browser/frame_test.py build/release [-k PART_OF_A_NAME]. PARLEVO_KEEP=1 keeps the
installations.
"""
import base64
import functools
import json
import sys
import unittest
from pathlib import Path

from chromium import PROGRAM, Browser, Element, Keys, Window, eventually
from installation import BUILD, PASSWORD, SKIPPED, TREE, Server

if not PROGRAM:
    print("Skipped: this test needs the package chromium-headless-shell")
    sys.exit(SKIPPED)

SCREENS = {390: 760, 1280: 760}  # width: height


# The frame moves the focus once both it and its page have loaded.
WHEN_LOADED = """
if ([window, frameElement ? top : window].some((view) => view.document.readyState !== "complete") || location.href === "about:blank") return;"""

VALUE = "return /checkbox|radio/.test(this.type) ? this.checked : this.value"

FIND_SHOWN = "return [...document.querySelectorAll(arguments[0])].find((each) => each.checkVisibility())"

# Among what is shown: the element with exactly that text or label, else the first whose text holds it.
FIND_CLICKABLE = """
const [text] = arguments;
const shown = [...document.querySelectorAll("a, button, summary, label, input[aria-label], input[type=submit]")]
  .filter((each) => each.checkVisibility() && !each.disabled);
const words = (each) => (each.ariaLabel ?? (each.innerText || each.value || "")).trim();
return shown.find((each) => words(each) === text) ?? shown.find((each) => words(each).includes(text));"""

FIND_FIELD = """
const [name] = arguments;
const fields = [...document.querySelectorAll("input:not([type=hidden]), textarea, select")]
  .filter((each) => each.type === "file" || each.checkVisibility());
const labels = (each) => [each.ariaLabel ?? "", ...[...each.labels].map((label) => label.textContent.trim())];
return fields.find((each) => each.name === name || each.id === name || labels(each).includes(name))
  ?? fields.find((each) => labels(each).some((label) => label.startsWith(name)));"""

FIND_FAULTS = """
function faults(view) {
  const page = view.document;
  if (page.readyState !== "complete" || page.contentType !== "text/html") return [];
  const found = [...page.querySelectorAll("html, .list, .reading, .menu, .friends, .sheet")]
    .filter((box) => box.scrollWidth > box.clientWidth + 1 && box.clientWidth > 0)
    .map((box) => `${box.className || "the page"} is ${box.scrollWidth} pixels wide in ${box.clientWidth}`);
  const leftOver = page.body?.innerText.match(/\\|\\|\\w+\\|\\||\\$\\$.+\\$\\$|Unable to read \\(.*/);
  if (leftOver) found.push("shows " + leftOver[0]);
  return found.map((fault) => `${page.title}: ${fault}`)
    .concat(...[...page.querySelectorAll("iframe")].map((frame) => frame.contentDocument ? faults(frame.contentWindow) : []));
}
return faults(frameElement ? top : window);"""


class Page:
    """What a visitor sees of one document: the frame itself (outer), or else the page that he works on."""

    def __init__(self, driver, outer=False):
        self.driver, self._outer = driver, outer
        self.expected_errors = []  # parts of the console messages that this test provokes

    def _expression(self, text, arguments):
        view = "window" if self._outer else "(document.querySelector('.stage iframe')?.contentWindow ?? window)"
        return f"{view}.Function({json.dumps(text)})(...{json.dumps(arguments)})"

    def _where(self):
        return {} if self._outer else self.driver.foreign

    def script(self, text, *arguments):
        """Runs in this document, as the body of a function. Arguments and result are what JSON can hold."""
        return self.driver.value_of(self._expression(text, arguments), **self._where())

    def text(self):
        return self.script("return document.body.innerText")

    def _wait(self, attempt, what):
        return eventually(attempt, lambda: f"{what}; the page shows:\n{self.text()}")

    def _loaded(self, text):
        return self.script(WHEN_LOADED + text)

    def _element(self, search, argument):
        return self.driver.element_of(self._expression(WHEN_LOADED + search, [argument]), **self._where())

    def _act(self, search, argument, action, failure):
        """A live region may replace the element at any moment: then it is looked for again."""
        return self._wait(lambda: (found := self._element(search, argument)) and [action(found)], failure)[0]

    def find(self, selector):
        return self._wait(lambda: self._element(FIND_SHOWN, selector), f"Nothing is {selector}")

    def field(self, name):
        return self._wait(lambda: self._element(FIND_FIELD, name), f"There is no field '{name}'")

    def value(self, name):
        """Of a field, as it is now: its text, or True or False for a checkbox."""
        return self._act(FIND_FIELD, name, lambda field: field.script(VALUE), f"There is no field '{name}'")

    def see(self, text):
        self._wait(lambda: text in (self._loaded("return document.body.innerText") or ""), f"'{text}' does not appear")
        self.check()

    def see_no(self, text):
        """Waits until it is gone. To know that the right page has come, see() something else first."""
        self._wait(lambda: text not in (self._loaded("return document.body.innerText + ' '") or text),
                   f"'{text}' does not go")

    def fill(self, values):
        """A text for a field, an option's text for a list, True or False for a checkbox, a Path for a file."""
        def enter(field, value):
            if isinstance(value, bool):
                if field.script(VALUE) != value:
                    field.click()
            elif isinstance(value, Path):
                field.choose_file(value)
            elif field.get_property("tagName") == "SELECT":
                field.choose(value)
            else:
                field.replace_text(str(value))

        for name, value in values.items():
            self._act(FIND_FIELD, name, lambda field: enter(field, value), f"The field '{name}' cannot be filled")

    def click(self, text, confirm=False):
        """With confirm, the question that it brings up is answered with yes."""
        self.check()
        self.driver.questions_due = int(confirm)
        self._act(FIND_CLICKABLE, text, Element.click, f"'{text}' cannot be clicked")
        assert self.driver.questions_due == 0, "Nothing was asked"

    def press(self, *keys):
        """To whatever has the focus: texts, and Keys."""
        self.driver.type("".join(keys))

    def check(self):
        faults = eventually(lambda: [self.script(FIND_FAULTS)], "The page cannot be checked")[0]
        faults += [error for error in self.driver.errors if not any(part in error for part in self.expected_errors)]
        self.driver.errors.clear()
        assert not faults, "\n".join(faults)


@functools.cache
def browser():
    return Browser()


class Visitor(Page):
    """A window of its own, with its own cookies."""

    def __init__(self, server, width, beside=None):
        self.server, self.width, self.on_phone = server, width, width == min(SCREENS)
        super().__init__(Window(browser(), width, SCREENS[width], scroll_bars=not self.on_phone,
                                beside=beside and beside.driver))
        self.menu = Page(self.driver, outer=True)
        self.menu.expected_errors = self.expected_errors

    def open(self, target="/"):
        self.driver.get(self.server.url + target)
        self.check()

    def log_in(self, name, password=PASSWORD):
        self.open()
        self.fill({"user": name, "pass": password + Keys.ENTER})
        self.menu.find(".stage iframe")
        self._wait(lambda: self._loaded("return true"), "The frame stays empty")

    def give_console_password(self):
        """With every request from now on, as a browser does once it has asked."""
        credentials = base64.b64encode(f"zovav:{PASSWORD}".encode()).decode()
        self.driver.call("Network.enable")
        self.driver.call("Network.setExtraHTTPHeaders", headers={"Authorization": "Basic " + credentials})

    def token(self):
        """For server.post, which then brings this browser's session cookie too."""
        for cookie in self.driver.call("Network.getCookies", urls=[self.server.url])["cookies"]:
            if cookie["name"].startswith("TOKEN_"):
                self.server.cookies[cookie["name"]] = cookie["value"]
        return self.menu.script("return document.querySelector('[name=tok]').value")

    def _next_page(self, action):
        self.script("window.left = true")
        action()
        self._wait(lambda: self._loaded("return !window.left"), "No other page comes")
        self.check()

    def go(self, place):
        """Clicks a link of the menu, and waits for its page."""
        self._next_page(lambda: self.menu.click(place))

    def open_own_menu(self):
        """Behind his own name: his state, and logging out."""
        self.menu._act(FIND_SHOWN, "#myself", Element.click, "His name cannot be clicked")

    def follow(self, text, confirm=False):
        """As click, and waits for the next page: for when the old one could be taken for it."""
        self._next_page(lambda: self.click(text, confirm))

    def visit(self, address):
        """As a link on the page that he works on would."""
        self._next_page(lambda: self.script("location.assign(arguments[0])", address))

    def command(self, query):
        """Opens "cmd=..." in the frame, for a page that no link leads to."""
        self.visit(f"/parlevo?tok={self.token()}&{query}")

    def shot(self, name):
        folder = BUILD / "screenshots"
        folder.mkdir(exist_ok=True)
        test = Path(sys.argv[0]).stem.removesuffix("_test")
        (folder / f"{test}-{name}-{self.width}.png").write_bytes(self.driver.picture())
        self.check()


class BrowserTest(unittest.TestCase):
    """Each test has a new server, and each of its visitors a new window."""

    settings = ""
    widths = tuple(SCREENS)
    width = None  # of the running test

    def setUp(self):
        self.server = Server(self.settings)
        self.addCleanup(self.server.remove)
        self.server.start()

    def visitor(self, server=None):
        visitor = Visitor(server or self.server, self.width)
        self.addCleanup(visitor.driver.close)
        self.addCleanup(visitor.check)
        return visitor

    def second_tab(self, visitor):
        """The frame of the same session once more, in the same browser."""
        tab = Visitor(visitor.server, self.width, beside=visitor)
        self.addCleanup(tab.driver.close)
        self.addCleanup(tab.check)
        tab.open(visitor.menu.script("return document.body.dataset.self"))
        tab.menu.find(".stage iframe")
        return tab

    def user(self, name, display=None, server=None):
        (server or self.server).sign_up(name, display)
        visitor = self.visitor(server)
        visitor.log_in(name)
        return visitor


class AtEachWidth(unittest.TestLoader):
    def loadTestsFromTestCase(self, case):
        load = super().loadTestsFromTestCase
        cases = (type(f"{case.__name__}{width}", (case,), {"width": width}) for width in case.widths)
        return self.suiteClass(map(load, cases))


def main():
    unittest.main(argv=[sys.argv[0], *sys.argv[2:]], testLoader=AtEachWidth(), verbosity=2)
