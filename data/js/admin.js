// What the pages of the administration area get on top of parlevo.js. They work without it.
"use strict";

(() => {
  const { all, bareAddress, fetchPage } = parlevo;
  const byId = (id) => document.getElementById(id);

  // ---- The filter: a data-item stays if it holds every word, and a data-items while one of its own does

  function applyFilter() {
    if (!byId("filter")) return;
    const words = byId("filter").value.toLowerCase().split(/\s+/).filter(Boolean);
    const onlyChanged = Boolean(byId("only-changed")?.checked);
    for (const item of all("[data-item]")) {
      const texts = [item.querySelector("summary, div").textContent, ...all("input:not([type])", item).map((each) => each.value)];
      const text = texts.join(" ").toLowerCase();
      item.hidden = !words.every((word) => text.includes(word)) || (onlyChanged && !("changed" in item.dataset));
    }
    for (const group of all("[data-items]")) group.hidden = !group.querySelector("[data-item]:not([hidden])");
    for (const index of all(".index")) index.hidden = words.length > 0 || onlyChanged;
    byId("no-match").hidden = Boolean(document.querySelector("[data-item]:not([hidden])"));
  }

  // ---- A colour is typed, or picked beside its field

  function addPicker(field) {
    const picker = Object.assign(document.createElement("input"), { type: "color", ariaLabel: field.name });
    const follow = () => {
      const pen = document.createElement("canvas").getContext("2d");
      pen.fillStyle = field.value;  // it reads back as #rrggbb
      picker.value = picker.defaultValue = field.value === field.dataset.default ? field.dataset.color : pen.fillStyle;
    };
    follow();
    field.addEventListener("input", follow);
    picker.addEventListener("input", () => (field.value = picker.value));
    field.before(picker);
  }

  // ---- A field that takes numbers has the names beside it: a click puts one's number in, or takes it out

  const valuesIn = (field) => field.value.split(/[\s,]+/).filter(Boolean);

  function markNames(setting) {
    for (const name of all("[data-value]", setting))
      name.ariaPressed = String(valuesIn(setting.querySelector("input")).includes(name.dataset.value));
  }

  document.addEventListener("click", ({ target }) => {
    const name = target.closest("[data-value]");
    if (!name) return;
    const field = name.closest(".setting").querySelector("input");
    const others = valuesIn(field).filter((value) => value !== name.dataset.value);
    field.value = (name.ariaPressed === "true" ? others : [...others, name.dataset.value]).join(" ");
    field.dispatchEvent(new Event("input", { bubbles: true }));
  });

  function prepare() {
    all(".setting").forEach(markNames);
    for (const filter of all(".filter")) filter.hidden = false;
    all("[data-color]").forEach(addPicker);
    for (const log of all(".log")) log.scrollTop = log.scrollHeight;
    applyFilter();
  }

  // ---- A form with data-in-place is sent in the background: a refusal leaves what was typed, and a save the place

  function tell(form, text, isGood) {
    const note = Object.assign(document.createElement("p"), { textContent: text.trim() });
    note.className = isGood ? "note good outcome" : "note bad outcome";
    note.role = isGood ? "status" : "alert";
    for (const old of all(".outcome, .note.good")) old.remove();
    const bar = form.querySelector(".pinned");
    bar ? bar.append(note) : document.querySelector("main").append(note);
  }

  function takePage(answer) {
    const [scrolled, opened] = [scrollY, all("details[open]").map((each) => each.id)];
    const filter = document.querySelector(".filter");
    document.querySelector("main").replaceWith(answer.querySelector("main"));
    if (filter) document.querySelector(".filter").replaceWith(filter);
    for (const colors of all("head > style")) colors.remove();
    document.head.append(...all("head > style", answer));
    for (const each of all("details")) each.open = opened.includes(each.id);
    prepare();
    scrollTo(0, document.querySelector(".note.warning, main > .note[role]") ? 0 : scrolled);
  }

  async function sendInPlace(form, button) {
    const body = new URLSearchParams(new FormData(form, button));
    form.ariaBusy = "true";
    const answer = await fetchPage(form.getAttribute("action"), { method: "POST", body }).catch(() => null);
    form.ariaBusy = null;
    if (!answer) return tell(form, document.body.dataset.lost, false);
    if (answer.querySelector(".admin > main")) return takePage(answer);

    // The standard answer: a page with a note, or in the console a bare line.
    const note = answer.querySelector(".note"), line = answer.body.textContent;
    tell(form, note?.textContent ?? line.replace(/^(\+OK|-ERROR) /, ""), note?.matches(".good") ?? line.startsWith("+OK"));
  }

  document.addEventListener("submit", (event) => {
    if (event.defaultPrevented || !event.target.matches("[data-in-place]")) return;
    event.preventDefault();
    sendInPlace(event.target, event.submitter);
  });

  // ---- A report is plain text, from which no link would lead back: so it is shown below its row

  async function showReport(link) {
    const reply = await fetch(bareAddress(link.href), { cache: "no-store" }).catch(() => null);
    if (!reply?.headers.get("Content-Type")?.startsWith("text/plain")) return location.assign(link.href);
    const report = Object.assign(document.createElement("pre"), { className: "report", tabIndex: 0, textContent: await reply.text() });
    for (const old of all(".report")) old.remove();
    link.closest(".choice").after(report);
    report.scrollIntoView({ block: "nearest" });
  }

  document.addEventListener("click", (event) => {
    if (!event.target.matches("[data-report]") || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    showReport(event.target);
  });

  document.addEventListener("input", ({ target }) => {
    if (target.closest(".filter")) return applyFilter();
    if (target.closest(".setting")) markNames(target.closest(".setting"));
    for (const note of all(".pinned .note.good")) note.remove();
    if (target.dataset.oneOf && target.checked)
      for (const box of all(`[data-one-of="${target.dataset.oneOf}"]`)) box.checked = box === target;
  });

  prepare();
})();
