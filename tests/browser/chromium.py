"""Chromium, driven over its DevTools pipe: one browser for a whole test file, and a private window for each visitor.

A WebDriver in between would need a browser for each visitor, and several times the processor time for each step.
"""
import atexit
import base64
import fcntl
import itertools
import json
import os
import select
import shutil
import subprocess
import sys
import tempfile
import time
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[1] / "support"))
import installation
from installation import PATIENCE_S

PROGRAM = shutil.which("chromium-headless-shell") or shutil.which("chromium")  # the first is the lighter one


class BrowserError(Exception):
    """A step that cannot be taken now: the page may just be being replaced."""


def eventually(attempt, failure):
    """The first true result of attempt(). A BrowserError counts as "not yet"."""
    return installation.eventually(attempt, failure, not_yet=BrowserError)


class Keys:
    ENTER, TAB, ESCAPE, BACKSPACE = "\n", "\t", "\x1b", "\b"
    EVENTS = {ENTER: {"key": "Enter", "windowsVirtualKeyCode": 13, "text": "\r"},
              TAB: {"key": "Tab", "windowsVirtualKeyCode": 9},
              ESCAPE: {"key": "Escape", "windowsVirtualKeyCode": 27},
              BACKSPACE: {"key": "Backspace", "windowsVirtualKeyCode": 8}}


class Browser:
    """It reads commands from descriptor 3 and writes answers and events to 4, each as JSON and a zero byte."""

    OPTIONS = ("--headless", "--remote-debugging-pipe", "--no-sandbox", "--disable-gpu", "--disable-dev-shm-usage",
               "--mute-audio", "--no-first-run", "--password-store=basic", "--ignore-certificate-errors",
               "--allow-pre-commit-input",  # else keys are lost until a new page has been painted
               "--disable-background-timer-throttling", "--disable-renderer-backgrounding")

    def __init__(self):
        self.windows = {}  # by their DevTools session
        self._numbers, self._unread = itertools.count(1), bytearray()
        self._profile = tempfile.mkdtemp(prefix="parlevo-chromium-")
        (its_input, commands), (self._answers, its_output) = os.pipe(), os.pipe()

        def connect():
            for place, end in enumerate([fcntl.fcntl(end, fcntl.F_DUPFD, 5) for end in (its_input, its_output)], 3):
                os.dup2(end, place)

        self._process = subprocess.Popen([PROGRAM, *self.OPTIONS, f"--user-data-dir={self._profile}"], close_fds=False,
                                         preexec_fn=connect, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        os.close(its_input)
        os.close(its_output)
        self._commands = open(commands, "wb")
        atexit.register(self._quit)

    def _quit(self):
        self._commands.close()  # at which it ends
        self._process.wait(PATIENCE_S)
        shutil.rmtree(self._profile, ignore_errors=True)

    def send(self, method, session=None, **params):
        command = {"id": next(self._numbers), "method": method, "params": params}
        self._commands.write(json.dumps({**command, "sessionId": session} if session else command).encode() + b"\0")
        self._commands.flush()
        return command["id"]

    def _receive(self):
        while (end := self._unread.find(0)) < 0:
            ready = select.select([self._answers], [], [], 3 * PATIENCE_S)[0]
            piece = ready and os.read(self._answers, 1 << 20)
            assert piece, "The browser has ended" if ready else "The browser does not answer"
            self._unread += piece
        message, self._unread = self._unread[:end], self._unread[end + 1:]
        return json.loads(message)

    def call(self, method, session=None, **params):
        """The command's result. The events that come before it go to their windows."""
        number = self.send(method, session, **params)
        while (message := self._receive()).get("id") != number:
            if "method" in message and (window := self.windows.get(message.get("sessionId"))):
                window.take_event(message["method"], message["params"])
        if "error" in message:
            raise BrowserError(message["error"]["message"])
        return message["result"]


# A form is busy from the click until it has been sent.
IS_AT_REST = """
[document, document.querySelector(".stage iframe")?.contentDocument].every(
  (page) => !page?.querySelector("form[aria-busy]")) && document.readyState === "complete"
"""


class Window:
    """With cookies and a history of its own. What acts on a page returns when the next one, if any, is loaded."""

    def __init__(self, browser, width, height, scroll_bars, beside=None):
        """Beside another window it shares the cookies."""
        self.errors = []  # of scripts and of files, as the console would show them
        self.questions_due = 0  # so many are answered with yes; one more is an error
        self.stays = False  # once, when a page asks whether to lose what was typed
        self.foreign = {}  # while a frame shows a page of another server: what makes a script run in there
        self._browser, self._loading, self._origin = browser, set(), None
        self._context = beside._context if beside else browser.call("Target.createBrowserContext")
        self._target = target = browser.call("Target.createTarget", url="about:blank", **self._context)
        self._is_second = beside is not None
        self._session = browser.call("Target.attachToTarget", flatten=True, **target)["sessionId"]
        for domain in ("Page", "Runtime", "Log"):
            self.call(domain + ".enable")
        self.call("Emulation.setFocusEmulationEnabled", enabled=True)
        self.call("Emulation.setScrollbarsHidden", hidden=not scroll_bars)
        # Not as "mobile", which would shrink a page that is too wide.
        self.call("Emulation.setDeviceMetricsOverride", width=width, height=height, deviceScaleFactor=1, mobile=False)
        browser.windows[self._session] = self

    def close(self):
        del self._browser.windows[self._session]
        if self._is_second:
            self._browser.call("Target.closeTarget", **self._target)
        else:
            self._browser.call("Target.disposeBrowserContext", **self._context)

    def call(self, method, **params):
        return self._browser.call(method, self._session, **params)

    def open_pages(self):
        """The addresses of this window and of those that it has opened."""
        pages = self._browser.call("Target.getTargets")["targetInfos"]
        return [page["url"] for page in pages
                if page["type"] == "page" and page.get("browserContextId") == self._context["browserContextId"]]

    def take_event(self, name, about):
        match name, about:
            case ("Page.frameRequestedNavigation", {"disposition": "currentTab"}) | ("Page.frameStartedLoading", _):
                self._loading.add(about["frameId"])
            case "Page.frameStoppedLoading" | "Page.frameDetached", _:
                self._loading.discard(about["frameId"])
            case "Page.frameNavigated", {"frame": frame} if "parentId" not in frame:
                self._loading &= {frame["id"]}  # the frames of the former page are gone
                self._origin = frame["securityOrigin"]
            case "Runtime.executionContextCreated", {"context": {"origin": origin, "auxData": {"isDefault": True}}}:
                if origin.startswith("http") and origin != self._origin:
                    self.foreign = {"contextId": about["context"]["id"]}
            case "Runtime.executionContextDestroyed", _ if about["executionContextId"] in self.foreign.values():
                self.foreign = {}
            case "Runtime.executionContextsCleared", _:
                self.foreign = {}
            case "Page.javascriptDialogOpening", _:
                self._answer_dialog(about)
            case "Log.entryAdded", {"entry": {"level": "error"} as entry}:
                self.errors.append(f"{entry.get('url', '')} {entry['text']}")
            case "Runtime.exceptionThrown", {"exceptionDetails": details}:
                self.errors.append(f"{details.get('url', '')} {self._described(details)}")
            case "Runtime.consoleAPICalled", {"type": "error" | "assert"}:
                self.errors.append(" ".join(str(each.get("value", each.get("description"))) for each in about["args"]))

    def _answer_dialog(self, dialog):
        accept = False
        if dialog["type"] == "beforeunload":
            accept, self.stays = not self.stays, False
            if not accept:
                self._loading.clear()
        elif dialog["type"] == "confirm" and self.questions_due > 0:
            accept, self.questions_due = True, self.questions_due - 1
        else:
            self.errors.append(f"An unexpected {dialog['type']}: {dialog['message']}")
        self._browser.send("Page.handleJavaScriptDialog", self._session, accept=accept)

    @staticmethod
    def _described(exception_details):
        thrown = exception_details.get("exception", {})
        return thrown.get("description") or thrown.get("value") or exception_details["text"]

    # ---- Scripts

    def run(self, method, **params):
        answer = self.call(method, **params)
        if "exceptionDetails" in answer:
            raise BrowserError(self._described(answer["exceptionDetails"]))
        return answer["result"]

    def value_of(self, expression, **where):
        found = self.run("Runtime.evaluate", expression=expression, returnByValue=True, awaitPromise=True, **where)
        return found.get("value")

    def element_of(self, expression, **where):
        found = self.run("Runtime.evaluate", expression=expression, **where).get("objectId")
        return found and Element(self, found, where)

    def settle(self):
        # By the time a script has answered, the page has told of all that it began before.
        eventually(lambda: self.value_of(IS_AT_REST) and not self._loading,
                   "The page is never loaded")

    # ---- What a person does

    def _replace_page(self, method, **params):
        self.value_of("window.replaced = true")
        self.call(method, **params)
        eventually(lambda: self.value_of("!window.replaced"), "No other page comes")
        self.settle()

    def get(self, address):
        self._replace_page("Page.navigate", url=address)

    def refresh(self):
        self._replace_page("Page.reload")

    def _move_in_history(self, steps):
        history = self.call("Page.getNavigationHistory")
        place = history["currentIndex"] + steps
        self.call("Page.navigateToHistoryEntry", entryId=history["entries"][place]["id"])
        eventually(lambda: self.call("Page.getNavigationHistory")["currentIndex"] == place, "The history stands still")
        self.settle()

    def back(self):
        self._move_in_history(-1)

    def forward(self):
        self._move_in_history(1)

    def type(self, text):
        """To whatever has the focus: letters, and Keys."""
        for is_key, piece in itertools.groupby(text, Keys.EVENTS.__contains__):
            if not is_key:
                self.call("Input.insertText", text="".join(piece))
            for key, event in itertools.product(piece, ("keyDown", "keyUp")):
                self.call("Input.dispatchKeyEvent", type=event, **Keys.EVENTS[key])
        self.settle()

    def leave(self, is_hidden=True):
        """For another tab or window, which then hides the page; or comes back."""
        self.call("Emulation.setFocusEmulationEnabled", enabled=not is_hidden)
        window = self.call("Browser.getWindowForTarget")["windowId"]
        self.call("Browser.setWindowBounds", windowId=window,
                  bounds={"windowState": "minimized" if is_hidden else "normal"})
        eventually(lambda: self.value_of("document.hidden") == is_hidden, "The page does not notice")

    def delete_cookies(self, prefix):
        for cookie in self.call("Network.getCookies")["cookies"]:
            if cookie["name"].startswith(prefix):
                self.call("Network.deleteCookies", name=cookie["name"], url=self.address)

    def picture(self):
        return base64.b64decode(self.call("Page.captureScreenshot", optimizeForSpeed=True)["data"])

    title = property(lambda self: self.value_of("document.title"))
    address = property(lambda self: self.value_of("location.href"))


# Where the element is in the window. Should the page move before the click comes, that click does nothing.
AIM = """
this.scrollIntoView({block: "center", behavior: "instant"});
const box = this.getClientRects()[0], view = this.ownerDocument.defaultView;
let [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
const met = this.ownerDocument.elementFromPoint(x, y);
if (!this.contains(met)) throw `it is covered by ${met?.cloneNode().outerHTML}`;
for (let frame = view.frameElement; frame; frame = frame.ownerDocument.defaultView.frameElement) {
  x += frame.getBoundingClientRect().x + frame.clientLeft;
  y += frame.getBoundingClientRect().y + frame.clientTop;
}
const aim = ((view.frameElement ? top : view).aim = new AbortController());
view.addEventListener("click", (event) => {
  if (this.contains(event.target)) return aim.abort();
  event.preventDefault();
  event.stopImmediatePropagation();
}, {capture: true, signal: aim.signal});
return {x, y};"""

HAS_MISSED = "[window.aim?.signal.aborted === false, window.aim?.abort()][0]"

STAGE_CORNER = "document.querySelector('.stage iframe').getBoundingClientRect().toJSON()"


class Element:
    """Once its page has replaced it, all that is asked of it ends in a BrowserError."""

    def __init__(self, window, identity, where):
        self._window, self._identity, self._where = window, identity, where

    def script(self, text, *arguments):
        """With the element as `this`."""
        function = f"""function () {{
            if (!this.isConnected || !this.ownerDocument.defaultView) throw "it has left the page"; {text} }}"""
        return self._window.run("Runtime.callFunctionOn", objectId=self._identity, functionDeclaration=function,
                                arguments=[{"value": each} for each in arguments], returnByValue=True).get("value")

    def get_property(self, name):
        return self.script("return this[arguments[0]]", name)

    text = property(lambda self: self.get_property("innerText").strip())

    def click(self):
        """With the mouse. True, or a BrowserError when nothing was clicked."""
        place = self.script(AIM)
        if self._where:  # a page of another server cannot see its frame
            corner = self._window.value_of(STAGE_CORNER)
            place = {axis: place[axis] + corner[axis] for axis in place}
        for event in ("mousePressed", "mouseReleased"):
            self._window.call("Input.dispatchMouseEvent", type=event, button="left", clickCount=1, **place)
        self._window.settle()
        if eventually(lambda: [self._window.value_of(HAS_MISSED, **(self._where and self._window.foreign))],
                      "The page is gone")[0]:
            raise BrowserError("it has moved from under the mouse")
        return True

    def replace_text(self, text):
        self.script("this.focus(); this.select()")
        self._window.type(text or Keys.BACKSPACE)

    def choose(self, option_text):
        self.script("""const option = [...this.options].find((each) => each.text === arguments[0]);
            if (!option) throw "it has no such option";
            if (option.selected) return;
            option.selected = true;
            for (const kind of ["input", "change"]) this.dispatchEvent(new Event(kind, {bubbles: true}));
            """, option_text)
        self._window.settle()

    def choose_file(self, path):
        self._window.call("DOM.setFileInputFiles", files=[str(path)], objectId=self._identity)
