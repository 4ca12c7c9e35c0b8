// What every page gets. A page asks for it with data- attributes, which docs/pages.md lists, and has no script of its
// own. Links and forms work without any of this.
"use strict";

const parlevo = (() => {
  const all = (selector, root = document) => [...root.querySelectorAll(selector)];
  const parse = (html) => new DOMParser().parseFromString(html, "text/html");

  // Whoever opens http://NAME:PASSWORD@HOST/ has them in the address of every link and form, and fetch refuses those.
  // The browser sends them by itself.
  const bareAddress = (address) => Object.assign(new URL(address, document.baseURI), { username: "", password: "" });

  // Fails when the server cannot be reached or does not answer in time.
  async function fetchPage(address, options = {}) {
    const reply = await fetch(bareAddress(address), { cache: "no-store", signal: AbortSignal.timeout(30000), ...options });
    if (!reply.ok) throw new Error(reply.statusText);
    return parse(await reply.text());
  }

  // ---- Regions that follow the news

  const isTyped = (field) => field.value !== field.defaultValue;
  const textFields = (root) => all("textarea, input:not([type=hidden], [type=checkbox], [type=radio])", root);

  // What makes a link or control the same one in a newer copy of its page, whose links have a newer token.
  function identity(element) {
    const address = (element.getAttribute("href") ?? "").replace(/\b(tok|link_pass)=[^&]*/g, "");
    return element.id || [element.tagName, address, element.name, element.value].join(" ");
  }

  // Ticks, choices and the keyboard's place stay. A region in which somebody has typed stays as it is.
  function renew(region, page) {
    const fresh = page.getElementById(region.id);
    if (!fresh || textFields(region).some(isTyped)) return;
    const boxes = "[type=checkbox], [type=radio]";
    const changed = all(boxes, region).filter((box) => box.checked !== box.defaultChecked);
    const ticks = new Map(changed.map((box) => [identity(box), box.checked]));
    const choices = new Map(all("select", region).map((list) => [list.name, list.value]));
    const focused = document.hasFocus() && region.contains(document.activeElement) && identity(document.activeElement);

    region.replaceChildren(...fresh.childNodes);
    for (const box of all(boxes, region)) box.checked = ticks.get(identity(box)) ?? box.checked;
    for (const list of all("select", region)) list.value = choices.get(list.name) ?? list.value;
    all("a, button, input, select", region).find((each) => identity(each) === focused)?.focus({ preventScroll: true });
    followTicks();
  }

  function renewRegions(isDue) {
    const pages = new Map();
    for (const region of all("[data-live]")) {
      if (!isDue(region.dataset.live.split(" "))) continue;
      const source = region.dataset.source;
      if (!pages.has(source)) pages.set(source, fetchPage(source));
      pages.get(source).then((page) => renew(region, page), () => {});  // the frame reports a lost connection
    }
  }

  document.addEventListener("parlevo:news", ({ detail: kinds }) => {
    renewRegions((followed) => followed.some((kind) => kinds.includes(kind)));
  });

  // After Back the browser shows the page as it was left, with its ticks. What has been read since is read.
  addEventListener("pageshow", ({ persisted }) => {
    followTicks();
    if (persisted || performance.getEntriesByType("navigation")[0]?.type === "back_forward") renewRegions(() => true);
  });

  // ---- Forms

  const rowBoxes = (form) => [...form.elements].filter((each) => each.matches(".line > [type=checkbox]"));

  function followTicks() {
    for (const control of all("[data-needs-tick]")) control.disabled = !rowBoxes(control.form).some((box) => box.checked);
  }

  document.addEventListener("change", ({ target }) => {
    if (target.matches("[data-tick-all]")) for (const box of rowBoxes(target.form)) box.checked = target.checked;
    if (target.matches("[data-submit]")) target.form.requestSubmit();
    followTicks();
  });

  let submitted = null, checked = null;

  // An answer that says that the session has ended would take the place of what was typed, and so would an error of the
  // browser's. So the frame asks first, and lets him log in there. Some forms are sent in the background: they tell
  // themselves that the server is lost. A room or talk does so for each line, while the next is being written.
  document.addEventListener("submit", async (event) => {
    const { target: form, submitter } = event, { SessionState } = frameWindow() ?? {};
    const canLoseText = form.matches("[method=post]:not(#ended, #say)") && textFields(form).some(isTyped);
    if (!SessionState || form === checked || !canLoseText) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (form.ariaBusy) return;
    form.ariaBusy = "true";
    const state = await SessionState(), keepsText = form.matches("[data-next], [data-in-place]");
    form.ariaBusy = null;
    if (state === "ended" || (state === "lost" && !keepsText)) return;
    checked = form;
    form.requestSubmit(submitter);
    checked = null;
  }, true);

  document.addEventListener("submit", (event) => {
    const question = event.submitter?.dataset.confirm ?? event.target.dataset.confirm;
    if (question && !confirm(question)) return event.preventDefault();
    if (!event.defaultPrevented) submitted = event.target;
  });

  addEventListener("beforeunload", (event) => {
    const unsent = all("form[data-unsent]").filter((form) => form !== submitted);
    if (unsent.some((form) => textFields(form).some(isTyped))) event.preventDefault();
    submitted = null;
  });

  // Until the next page comes, a second click or Enter would send the form again, only to read that the name is taken. Not
  // every browser tells when somebody has stopped it: so he may try again after a while, and at once when he has changed
  // something, comes back, or has stayed for what he would lose. The window hears of it last, when nothing else has taken
  // it to send it in the background.
  const answerMs = 10000;
  let sent = null;

  addEventListener("submit", (event) => {
    const { target: form, submitter, timeStamp } = event;
    if (event.defaultPrevented || form.matches("[target]:not([target=_top])")) return;
    const isAgain = form === sent?.target && submitter === sent.submitter && timeStamp < sent.timeStamp + answerMs;
    if (isAgain) event.preventDefault();
    else sent = event;
  });

  for (const kind of ["input", "pageshow"]) addEventListener(kind, () => (sent = null));
  addEventListener("beforeunload", (event) => event.defaultPrevented && (sent = null));
  window.navigation?.addEventListener("navigate", ({ signal }) => {
    const stopped = sent;
    signal.addEventListener("abort", () => sent === stopped && (sent = null));  // else it is the next form that stops it
  });

  document.addEventListener("keydown", (event) => {
    if (event.key === "Enter" && (event.ctrlKey || event.metaKey) && event.target.matches("textarea"))
      event.target.form?.requestSubmit(event.target.form.querySelector("button:not([type=button])"));
  });

  document.addEventListener("keydown", ({ key }) => {
    const menu = key === "Escape" && document.querySelector(".more[open]");
    if (!menu) return;
    menu.open = false;
    menu.querySelector("summary").focus();
  });

  document.addEventListener("click", ({ target }) => {
    if (target.closest("[data-back]")) history.back();
    for (const menu of all(".more[open]")) menu.open = menu.contains(target);
  });

  // ---- A list stays where it was while one of its rows after the other is opened

  // On a phone the list is a page of its own, and that is what scrolls.
  function keepScroll(pane) {
    const key = "parlevo.scroll." + pane.dataset.keepScroll;
    const scroller = () => (getComputedStyle(pane).overflowY === "visible" ? document.scrollingElement : pane);
    const isShown = () => pane.checkVisibility();
    if (isShown()) scroller().scrollTop = Number(sessionStorage.getItem(key));
    addEventListener("pagehide", () => isShown() && sessionStorage.setItem(key, scroller().scrollTop));
  }

  // ---- Windows

  // A browser shows no http page in a frame of an https one, and says nothing. So a page of another server of the
  // installation then gets a window of its own, and the frame stays as it is.
  const needsWindow = (address) => location.protocol === "https:" && new URL(address, location).protocol === "http:";

  // Shows that page in a frame of this one. Where no window may be opened, it takes this one's place: Back leads here.
  function showIn(frame, address) {
    if (!needsWindow(address)) frame.location.href = address;
    else if (!open(address)) top.location.href = address;
  }

  function leaveFrame(element, address) {
    const target = element.getAttribute("target");  // a form may have a field of that name
    const staysInFrame = target ? !target.startsWith("_") : window !== top;
    if (staysInFrame && needsWindow(address)) element.setAttribute("target", "_blank");
  }

  document.addEventListener("click", ({ target }) => {
    const link = target.closest("a[href]");
    if (link) leaveFrame(link, link.href);
  });
  document.addEventListener("submit", ({ target: form, submitter }) => {
    leaveFrame(form, submitter?.getAttribute("formaction") ?? form.getAttribute("action") ?? "");
  });

  // Null for a page that stands alone, or in the frames of another site.
  function frameWindow() {
    for (let each = window; each; each = each.frameElement?.ownerDocument.defaultView)
      if (each.document.body?.classList.contains("frame")) return each;
    return null;
  }

  if (frameWindow()) document.documentElement.classList.add("framed");

  document.addEventListener("DOMContentLoaded", () => {
    followTicks();
    all("[data-keep-scroll]").forEach(keepScroll);
    for (const button of all("[data-back]")) button.hidden = history.length < 2;
    if ("close" in document.body.dataset && opener) close();
  });

  return { all, bareAddress, fetchPage, renew, frameWindow, showIn };
})();

// The server's own answers call these by name.

// The window "update" only runs a script, so nobody has to see it.
function AltOpenWindow(address, name) {
  if (name !== "update") return open(address, name);
  document.body.append(Object.assign(document.createElement("iframe"), { src: address, hidden: true }));
}

function FindFrame(name) {
  const frame = parlevo.frameWindow();
  if (!frame || ["menu", "main_frame", frame.name].includes(name)) return frame;
  return frame.document.getElementsByName(name)[0]?.contentWindow ?? null;
}

function Logout() {
  const frame = parlevo.frameWindow();
  if (frame) frame.location.assign(frame.document.body.dataset.logout);
  else close();
}
