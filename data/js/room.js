// The page of a chat room: its lines, who is there, whispers, files, invitations and moderation.
"use strict";

(() => {
  const { form, box, lines, ask, command, catchUp, poll, show, pieces, say, showProblem, reportFailure } = conversation;
  const given = document.body.dataset;
  const byId = (id) => document.getElementById(id);
  const keptLines = 1000;

  // ---- The lines

  let next = null;  // the address of the next poll

  async function refresh(more = {}) {
    const waiting = parlevo.all(".waiting", lines);
    const fields = { catch_up: true, waiting: waiting.map((row) => row.dataset.line).join(" "), ...more };
    const answer = await (next ? ask(next, fields, "#next") : command("cmd_chat_items", {}, "#next"));
    const link = answer.getElementById("next"), settled = link.dataset.settled.split(" ");
    next = link.getAttribute("href");
    for (const row of waiting) if (settled.includes(row.dataset.line)) row.remove();
    const missing = parlevo.all(".notice", answer);  // it says that there are lines before these
    show([...missing, ...parlevo.all("#lines > [data-line]", answer)]);
    while (lines.childElementCount > keptLines) lines.firstElementChild.remove();
  }

  // ---- Who is there

  const people = byId("show-people");
  const withoutTokens = (html) => html.replace(/\btok=[^&"]*/g, "");
  const shown = new Map();

  // A region that has not changed is left alone, so that a list that he has opened stays open.
  function showUsers(answer) {
    const open = document.querySelector("#present [open]")?.id;
    for (const id of ["present", "invitees"]) {
      const html = withoutTokens(answer.getElementById(id).innerHTML);
      if (shown.get(id) !== html) parlevo.renew(byId(id), answer);
      shown.set(id, html);
    }
    if (open && byId(open)) byId(open).open = true;
    people.lastChild.textContent = parlevo.all("#present details").length || "";
  }

  people.addEventListener("click", () => (people.ariaExpanded = people.ariaExpanded !== "true"));

  byId("invite").addEventListener("submit", (event) => {
    event.preventDefault();
    ask(event.target.action, [...new FormData(event.target)], "#invited").then((answer) => {
      const { className, textContent } = answer.getElementById("invited");
      Object.assign(byId("invited"), { className, textContent, hidden: false });
    }, reportFailure);
  });

  // ---- Writing

  // It stays until he takes it away, also when the other has left: the next line must not go to everybody by surprise.
  function whisperTo(who, name) {
    form.elements.sendto.value = who;
    byId("whisper").hidden = !who;
    byId("whisper").lastChild.textContent = name;
    people.ariaExpanded = false;
    box.focus();
  }

  let file = null;

  function attach(chosen) {
    const isTooLarge = chosen?.size > Number(given.fileBytes);
    if (isTooLarge) showProblem(given.tooLarge);
    file = isTooLarge ? null : chosen;
    form.elements.attach.value = "";
    byId("file").textContent = file?.name ?? "";
    byId("file").hidden = !file;
    box.focus();
  }

  function saying(text, attached) {
    const fields = new FormData(form);
    fields.set("message", text);
    fields.delete("attach");
    if (attached) fields.set("attach", attached);
    const recipient = byId("whisper").lastChild.textContent;
    return {
      text,
      key: [fields.get("sendto"), text, attached?.name, attached?.lastModified].join(),
      echo: attached ? `${text}\n${attached.name}`.trim() : text,
      send(mark) {
        fields.set("mark", mark);
        return ask(form.action, attached ? fields : [...fields], "#say");
      },
      restore() {
        if (attached) attach(attached);
        if (fields.get("sendto")) whisperTo(fields.get("sendto"), recipient);
      },
    };
  }

  if (box) {
    byId("whisper").addEventListener("click", () => whisperTo("", ""));
    byId("file").addEventListener("click", () => attach(null));
    form.elements.attach.addEventListener("change", ({ target }) => attach(target.files[0]));
    form.addEventListener("submit", (event) => {
      event.preventDefault();
      const texts = pieces(box.value, Number(given.lineBytes));
      if (file && texts.length === 0) texts.push("");
      say(texts.map((text, i) => saying(text, i === texts.length - 1 && file)), refresh);
      attach(null);
    });
  }

  // ---- The buttons among the lines and the people

  const lineOf = (button) => button.closest("[data-line]").dataset.line;
  const actions = {
    accept: (button) => catchUp(() => refresh({ accept_mid0: lineOf(button) })),
    delete: (button) => command("chat_delete", { mid: lineOf(button) }, ".note.good").then(() => catchUp(refresh)),
    whisper: async (button) => box && whisperTo(button.value, button.dataset.name),
    post: (button) => ask(button.formAction, {}, "#present").then(showUsers),
  };

  document.addEventListener("click", ({ target }) => actions[target.dataset.does]?.(target).catch(reportFailure));

  poll(refresh, given.seconds);
  poll(async () => showUsers(await command("cmd_chat_users", {}, "#present")), given.usersSeconds);
})();
