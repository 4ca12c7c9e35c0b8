// The frame's own work: asking for news, keeping the menu current, and following the page that is open.
"use strict";

// A discussion's pages call it on the window "menu" when their articles have changed.
function RefreshArticles() {
  frames.middle.document.dispatchEvent(new CustomEvent("parlevo:news", { detail: ["articles"] }));
}

(async () => {
  const { all, fetchPage, renew } = parlevo;
  const given = document.body.dataset;
  const stage = document.querySelector(".stage > iframe");

  // ---- Reload and Back

  // The address bar must hold no token, since people copy it. So it shows the address of an empty frame, and the entry
  // in the window's history has the real ones: `frame`, and `page` for the last that a link led to.
  const emptyFrame = "/tpl/main_frame.htm";

  // The inline frame itself stays: the browser has its history. False when there is no session to come back to.
  async function fillEmptyFrame() {
    const fresh = history.state?.frame && (await fetchPage(history.state.frame).catch(() => null));
    if (!fresh) {
      location.replace("/");
      return false;
    }
    document.title = fresh.title;
    if (!fresh.body.dataset.self) {
      document.body = fresh.body;  // it says that the session has ended
      return false;
    }
    Object.assign(given, fresh.body.dataset);
    document.body.prepend(...all(".menu", fresh));
    for (const id of ["lost", "ended"]) document.getElementById(id).replaceWith(fresh.getElementById(id));
    document.querySelector(".advert")?.replaceWith(fresh.querySelector(".advert"));

    // After Back the browser brings the page itself, scrolled and filled in as it was.
    if (document.readyState !== "complete") await new Promise((loaded) => addEventListener("load", loaded));
    if (!stage.contentDocument || stage.contentDocument.URL === "about:blank")
      stage.contentWindow.location.replace(history.state.page ?? fresh.querySelector(".stage > iframe").src);
    return true;
  }

  if (given.self) history.replaceState({ frame: given.self }, "", emptyFrame);
  else if (!(await fillEmptyFrame())) return;

  const siteTitle = document.title;
  const me = document.querySelector(".me");
  const toastMs = 6000;
  const menuAgeMs = 60000;  // its "idle for 12 minutes" goes stale without any news

  // Null while it shows a page of another server.
  const page = () => stage.contentDocument;

  // ---- The menu

  let place = null;
  let menuAskedAt = Date.now();

  function showPlace() {
    for (const link of all("#places a")) link.ariaCurrent = link.dataset.place === place ? "page" : null;
    const { gid, tid } = page()?.getElementById("say")?.elements ?? {};  // of the room or talk that is open
    for (const news of all("#places [data-place=rooms] .news")) news.hidden = Boolean(gid);
    for (const link of all("#open-talks a")) link.hidden = link.dataset.talk === tid?.value;
    const unread = document.querySelector("#places .count")?.firstChild.textContent;
    const call = document.querySelector("#requests p")?.textContent;
    const titles = new Set([call, page()?.title, siteTitle].filter(Boolean));
    document.title = (unread ? `(${unread}) ` : "") + [...titles].join(" – ");
  }

  async function renewMenu() {
    if (!me) return;
    const askedAt = (menuAskedAt = Date.now());
    const fresh = await fetchPage(given.menu).catch(() => null);  // the poll reports a lost connection
    if (!fresh || askedAt !== menuAskedAt) return;
    for (const region of all("#site, #places, #open-talks, #friends, #myself, .me:not([open]) .sheet")) renew(region, fresh);
    given.sound = fresh.body.dataset.sound ?? "";
    loadSound();
    showPlace();
  }

  function closeMe() {
    if (me) me.open = false;
  }

  // Sent behind the page's back, which may hold a message that is half written.
  me?.addEventListener("submit", async (event) => {
    event.preventDefault();
    const form = event.target;
    const body = new URLSearchParams(new FormData(form));
    const answer = await fetchPage(form.action, { method: "POST", body }).catch(() => null);
    if (!answer) return;  // the poll reports a lost connection
    const refusal = answer.querySelector(".note.bad");
    if (refusal) return toast(refusal.textContent);
    form.reset();
    closeMe();
    me.querySelector("summary").focus();
    renewMenu();
  });

  addEventListener("blur", () => document.activeElement === stage && closeMe());
  addEventListener("click", ({ target }) => me?.contains(target) || closeMe());
  addEventListener("keydown", ({ key }) => {
    if (key !== "Escape" || !me?.open) return;
    closeMe();
    me.querySelector("summary").focus();
  });

  // ---- Adverts

  const advert = document.querySelector(".advert");

  async function renewAdvert() {
    const fresh = !document.hidden && (await fetchPage(advert.dataset.source).catch(() => null));
    if (fresh && fresh.querySelector(".advert")) advert.replaceChildren(...fresh.querySelector(".advert").childNodes);
  }

  if (advert?.hasChildNodes() && advert.dataset.seconds > 0) setInterval(renewAdvert, advert.dataset.seconds * 1000);

  // ---- The page that is open

  // Only a page that a link led to can be asked for again: the answer to a form has no command in its address.
  function rememberPage() {
    if (page().body.dataset.place && new URLSearchParams(page().location.search).has("cmd"))
      history.replaceState({ frame: given.self, page: page().URL }, "");
  }

  // The last that a link of the menu led to. When the connection was down the browser shows a page of its own there, and
  // the frame cannot look into that, nor into one of another server. Firefox does not even say that it has loaded it.
  let wanted = null;
  let isMissing = false, isElsewhere = false;

  addEventListener("click", ({ target }) => {
    const link = target.closest("a[target=middle]");
    if (!link) return;
    wanted = link.href;
    isMissing ||= !isElsewhere;  // until it has loaded
  });

  async function pageLoaded() {
    const isHidden = !page();
    isMissing = isHidden && !(await fetchPage(given.menu).catch(() => null));
    isElsewhere = isHidden && !isMissing;
    if (!page()?.body || page().URL === "about:blank" || askedAgain()) return;
    place = page().body.dataset.place ?? place;
    rememberPage();
    showPlace();
    const first = page().querySelector(":target") ? null : page().querySelector("[autofocus]");
    if (!me?.open) (first ?? stage.contentWindow).focus();
    renewMenu();
  }

  // ---- Sounds

  // One for all, and loaded before it is due: a browser loads none in a background tab, and plays all that it owes at once
  // when he comes back.
  const bell = new Audio();
  const rung = new Set();  // here or in another of his tabs

  function loadSound() {
    if (given.sound && bell.getAttribute("src") !== given.sound) bell.src = given.sound;
  }

  async function ring(reason) {
    if (!given.sound || rung.has(reason)) return;
    rung.add(reason);
    if (bell.error) bell.load();
    await bell.play();
    otherTabs.postMessage({ reason });
  }

  const ringIfAllowed = (reason) => ring(reason).catch(() => {});  // a browser may forbid it

  document.addEventListener("parlevo:request", ({ detail: request }) => {
    showPlace();
    if (request) ringIfAllowed("request " + request);
    else rung.clear();  // the same may ask again
  });

  // ---- His other tabs

  // The server tells most news only once, to whichever tab asks first. That one tells the others, which tell nobody.
  let otherTabs = null;

  function findOtherTabs() {
    otherTabs?.close();
    otherTabs = new BroadcastChannel("parlevo." + tokenIn(given.self));  // those of this session
    otherTabs.addEventListener("message", ({ data }) => (data.reason ? rung.add(data.reason) : follow(data)));
  }

  // ---- News

  let known = { unread: "", lastMessage: Number(given.lastMessage) };

  function toast(text) {
    const line = document.createElement("p");
    line.textContent = text;
    document.querySelector(".toasts").append(line);
    setTimeout(() => line.remove(), toastMs);
  }

  function takeNews(answer) {
    const { unread = "", lastMessage = known.lastMessage, friends, menu, articles } = answer.body.dataset;
    const notices = answer.getElementById("notices").value.split("\n").filter((line) => line.trim());
    const arrived = Number(lastMessage) > known.lastMessage;
    const kinds = [
      (arrived || unread !== known.unread) && "messages",
      (friends || notices.length > 0) && "friends",
      menu && "menu",
      articles && "articles",
    ].filter(Boolean);
    known = { unread, lastMessage: Number(lastMessage) };

    document.dispatchEvent(new CustomEvent("parlevo:poll", { detail: answer }));
    if (arrived) ringIfAllowed("message " + lastMessage);
    const toldOnce = kinds.filter((kind) => kind !== "messages");
    if (toldOnce.length > 0) otherTabs.postMessage({ kinds: toldOnce, notices });
    if (kinds.length > 0) follow({ kinds, notices });
    else if (Date.now() - menuAskedAt > menuAgeMs) renewMenu();
  }

  function follow({ kinds, notices }) {
    notices.forEach(toast);
    page()?.dispatchEvent(new CustomEvent("parlevo:news", { detail: kinds }));
    renewMenu();
  }

  function bringMissingPage() {
    if (!isMissing || page()) return;
    isMissing = false;
    const address = wanted ?? history.state.page ?? stage.src;
    if (address) stage.contentWindow.location.replace(address);
  }

  const lost = document.getElementById("lost");
  let pollSeconds = 5;  // until the first answer says otherwise
  let nextPoll;

  async function poll() {
    const address = given.poll;
    const answer = await fetchPage(address).catch(() => null);
    const { seconds, relogin, elsewhere } = answer?.body.dataset ?? {};
    if (relogin && ((await joinOtherTab()) || given.poll !== address)) return poll();
    lost.hidden = Boolean(seconds || relogin);
    sayEnded(relogin, elsewhere);
    clearTimeout(nextPoll);
    if (seconds) pollSeconds = Math.max(1, Number(seconds));
    if (seconds || (given.reconnect && !relogin)) nextPoll = setTimeout(poll, pollSeconds * 1000);
    if (seconds) bringMissingPage();
    else isMissing ||= !page() && !isElsewhere;
    if (seconds) takeNews(answer);
  }

  window.SessionState = async () => {
    await poll();
    if (!lost.hidden) return "lost";
    if (ended.hidden) return "open";
    ended.querySelector("input:not([hidden], [type=hidden]), button")?.focus();
    return "ended";
  };

  document.querySelector("#lost button")?.addEventListener("click", () => {
    lost.hidden = true;
    poll();
  });

  // ---- When the session has ended, the page stays, with all that was written. A new login goes on in it.

  const ended = document.getElementById("ended");
  const tokenIn = (address = "") => address.match(/\btok=(\d+_\d+_\d+)/)?.[1] ?? "";
  const userIn = (token) => token.replace(/\d+$/, "");

  function sayEnded(hasEnded, elsewhere) {
    ended.hidden = !hasEnded;
    const [because, plainly] = all("span", ended);
    if (!plainly) return;  // a page that the site has edited may be older: it has one text, and a link to the login
    because.hidden = !elsewhere;
    plainly.hidden = Boolean(elsewhere);
  }

  // Every address and form of the open page gets the token of that other frame. False when it is somebody else's.
  function goOnWith(frame) {
    const old = tokenIn(given.self), now = tokenIn(frame?.body.dataset.self);
    if (!now || now === old || userIn(now) !== userIn(old)) return false;
    for (const element of [document, page()].flatMap((each) => (each ? all("*", each) : [])))
      for (const attribute of element.attributes)
        if (attribute.name !== "src" && attribute.value.includes(old)) attribute.value = attribute.value.replaceAll(old, now);
    history.replaceState(JSON.parse(JSON.stringify(history.state).replaceAll(old, now)), "");
    findOtherTabs();
    askedAgain();
    return true;
  }

  // A page that was asked for with an old token, by Back or after the end; and a talk or room, which has given up.
  function askedAgain() {
    const now = tokenIn(given.self), old = tokenIn(page()?.URL);
    if (!old || old === now || userIn(old) !== userIn(now) || !page().body.matches("[data-relogin], .over")) return false;
    const unsaid = page().querySelector("#say textarea")?.value;
    const restore = () => unsaid && page()?.querySelector("#say textarea")?.setRangeText(unsaid, 0, 0, "end");
    stage.addEventListener("load", restore, { once: true });
    stage.contentWindow.location.replace(page().URL.replace(old, now));
    return true;
  }

  // The browser may have a newer session of his: then he has logged in in another tab.
  async function joinOtherTab() {
    const door = ended.dataset.login && (await fetchPage(ended.dataset.login).catch(() => null));
    const way = door?.getElementById("own-session")?.href;
    return userIn(tokenIn(way)) === userIn(tokenIn(given.self)) && goOnWith(await fetchPage(way).catch(() => null));
  }

  // Whoever is remembered here gets in by the front page.
  ended.addEventListener("submit", async (event) => {
    event.preventDefault();
    const { pass } = ended.elements;
    const login = { method: "POST", body: new URLSearchParams(new FormData(ended)) };
    const answer = await (pass.hidden ? fetchPage("/") : fetchPage(ended.action, login)).catch(() => null);
    if (!answer || goOnWith(answer)) return poll();
    const refusal = answer.querySelector(".note.bad");
    if (refusal) toast(refusal.textContent);
    pass.hidden = false;
    pass.value = "";
    pass.focus();
  });

  window.name = given.name;
  loadSound();
  findOtherTabs();
  stage.addEventListener("load", pageLoaded);
  if (page()?.readyState === "complete") pageLoaded();
  poll();
})();
