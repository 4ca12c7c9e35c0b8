// The page of a private talk. The server keeps only each side's last five lines: the page collects them, and leaves
// them with the frame while he is elsewhere.
"use strict";

(() => {
  const { form, box, lines, command, poll, show, pieces, say, showProblem } = conversation;
  const given = document.body.dataset;
  const typing = document.getElementById("typing");
  // An older page, which the site has edited, has no such note. There only the partner's last line tells.
  const over = document.getElementById("over") ?? Object.assign(document.createElement("p"), { hidden: true });
  const showTyping = form.elements.talk_show_typing;
  const lineBytes = 999;

  // A form began the talk, and a reload must not begin another.
  history.replaceState(null, "", given.self);

  const openTalks = parlevo.frameWindow()?.openTalks, id = form.elements.tid.value;
  const kept = openTalks?.get(id) ?? { mine: 0, theirs: 0, html: "", draft: "" };  // and the numbers of the next lines
  openTalks?.set(id, kept);
  lines.innerHTML = kept.html;
  box.value = box.defaultValue = kept.draft;
  box.setSelectionRange(box.value.length, box.value.length);
  if (openTalks) delete form.dataset.unsent;
  addEventListener("pagehide", () => Object.assign(kept, { html: lines.innerHTML, draft: box.value }));
  document.addEventListener("parlevo:over", () => openTalks?.delete(id));

  function take(answer) {
    const isFirst = !lines.firstChild;
    const rows = [];
    let hasGap = false;
    for (const side of ["mine", "theirs"]) {
      const his = parlevo.all(`#${side} > [data-line]`, answer).slice(isFirst ? -Math.max(1, given.firstLines) : 0);
      if (his.length === 0) continue;
      hasGap ||= Number(his[0].dataset.line) > kept[side];
      kept[side] = Number(his.at(-1).dataset.line) + 1;
      rows.push(...his.filter((row) => !row.matches(".notice.mine")));  // those are for the partner
    }
    rows.sort((a, b) => a.dataset.order - b.dataset.order);
    for (const { firstChild: words } of rows.filter((row) => row.matches(".notice")))
      words.textContent = words.textContent.slice(1, -1);  // without its brackets
    if (hasGap) rows.unshift(document.getElementById("gap").content.firstChild.cloneNode(true));

    const { typing: typed, over: isOver } = answer.getElementById("theirs").dataset;
    over.hidden = !isOver;
    if (isOver) showProblem("");
    typing.lastChild.textContent = typed;
    typing.hidden = !typed;
    show(rows);
  }

  let hasBothSides = false;

  async function fetchBothSides() {
    take(await command("cmd_talk_data", { talk_from_me: kept.mine, talk_from_him: kept.theirs }, "#theirs"));
    hasBothSides = true;
  }

  // Our lines go one after the other, so they need no sequence number: 0 is never refused as too old.
  let choice = {};  // the preference, once he has changed it here
  showTyping.addEventListener("change", () => (choice = { talk_show_typing: showTyping.checked }));

  async function refresh() {
    if (!hasBothSides) return fetchBothSides();
    const fields = { talk_from_him: kept.theirs, web_id: 0, saying: showTyping.checked ? box.value : "", ...choice };
    take(await command("cmd_talk_refresh", fields, "#theirs"));
  }

  form.addEventListener("submit", (event) => {
    event.preventDefault();
    if (!over.hidden) return;  // nobody would read it, so it stays in the box
    const send = (message) => (mark) => command("cmd_talk_say", { message, mark, this_id: -1 }, "#mine");
    say(pieces(box.value, lineBytes).map((text) => ({ text, send: send(text) })), fetchBothSides);
  });

  poll(refresh, given.seconds);
})();
