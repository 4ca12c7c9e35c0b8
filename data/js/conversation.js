// What the page of a room (room.js) and that of a talk (talk.js) share: lines that stay at their end, the box for
// writing, and the poll. Nothing that arrives touches the box.
"use strict";

const conversation = (() => {
  const byId = (id) => document.getElementById(id);
  const form = byId("say"), box = form.elements.message;  // no box for one who may only read
  const scroller = document.querySelector(".scroller"), lines = byId("lines"), pending = byId("pending");
  let isOver = false;

  // Its tasks run one after the other, whatever became of the one before.
  function queue() {
    let last = Promise.resolve();
    return (task) => {
      const result = last.then(task);
      last = result.catch(() => {});
      return result;
    };
  }

  // ---- Asking the server

  class Refusal extends Error {}

  function showProblem(text) {
    byId("problem").textContent = text;
    byId("problem").hidden = !text;
  }

  // `expected` selects something that the answer has when all is well. Any other page is the server's refusal.
  async function ask(address, fields, expected) {
    const isUpload = fields instanceof FormData;  // which may take any time
    const options = isUpload ? { body: fields, signal: null } : { body: new URLSearchParams(fields) };
    const answer = await parlevo.fetchPage(address, { method: "POST", ...options });
    const refusal = answer.querySelector(".note.bad")?.textContent;
    if (refusal || !answer.querySelector(expected)) throw new Refusal(refusal ?? byId("problem").dataset.endedText);
    return answer;
  }

  // A command about this room or talk.
  function command(cmd, fields, expected) {
    const subject = form.elements.gid ?? form.elements.tid;
    return ask(form.action, { tok: form.elements.tok.value, [subject.name]: subject.value, cmd, ...fields }, expected);
  }

  const reportFailure = (error) =>
    showProblem(error instanceof Refusal ? error.message : byId("problem").dataset.unsentText);

  function end() {
    isOver = true;
    document.dispatchEvent(new Event("parlevo:over"));
  }

  const inTurn = queue();

  // Runs a task that fetches news, unless he has left: asking would bring him back in.
  function catchUp(task) {
    return inTurn(async () => {
      if (isOver) return;
      try {
        await task();
        byId("lost").hidden = true;
      } catch (error) {
        byId("lost").hidden = error instanceof Refusal;
        if (!(error instanceof Refusal)) return;
        showProblem(error.message);
        document.body.classList.add("over");
        end();
      }
    });
  }

  async function poll(task, seconds) {
    while (!isOver) {
      await catchUp(task);
      await new Promise((due) => setTimeout(due, Math.max(1, Number(seconds)) * 1000));
    }
  }

  // ---- The lines

  let follows = true;  // he has not scrolled back

  function toEnd() {
    scroller.scrollTop = scroller.scrollHeight;
    follows = true;
    byId("newest").hidden = true;
  }

  scroller.addEventListener("scroll", () => {
    follows = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < 40;
    if (follows) byId("newest").hidden = true;
  });
  byId("newest").addEventListener("click", toEnd);

  // Lines come, pictures load, the box grows and the keyboard opens.
  const sizes = new ResizeObserver(() => follows && toEnd());
  for (const each of [scroller, ...scroller.children]) sizes.observe(each);

  function show(rows) {
    for (const row of rows) {
      const { author } = row.dataset;
      row.classList.toggle("follows", Boolean(author) && author === lines.lastElementChild?.dataset.author);
      for (const link of parlevo.all(".words a", row)) link.target = "_blank";
      if (row.matches(".said.mine")) pending.querySelector(".sent")?.remove();
      lines.append(row);
    }
    if (follows) toEnd();
    else if (rows.length > 0) byId("newest").hidden = false;
  }

  // ---- Writing

  // The server cuts what is too long, so each line is said by itself. Only a word that is longer than a line is broken.
  function pieces(text, maxBytes) {
    const fitting = (part) => new TextEncoder().encodeInto(part, new Uint8Array(maxBytes)).read;
    const found = [];
    for (let rest of text.split("\n")) {
      while ((rest = rest.trim())) {
        const fits = fitting(rest), blank = rest.lastIndexOf(" ", fits);
        const [word] = rest.slice(blank + 1).split(" ", 1);
        const length = fits < rest.length && blank > 0 && fitting(word) === word.length ? blank : fits;
        found.push(rest.slice(0, length));
        rest = rest.slice(length);
      }
    }
    return found;
  }

  function echo(text) {
    const row = document.createElement("div"), words = document.createElement("p");
    row.className = "said mine";
    words.className = "words";
    words.textContent = text;
    row.append(words);
    pending.append(row);
    return row;
  }

  const inOrder = queue();
  const unsaid = [];  // for each time that he pressed Enter, what has yet to be said
  let inDoubt = null;  // the line that went back into the box. By its mark the server knows it again, and says it once.

  // When only the answer was lost, the second one tells.
  async function send({ send: attempt, mark }) {
    try {
      await attempt(mark);
    } catch (error) {
      if (error instanceof Refusal) throw error;
      await attempt(mark);
    }
  }

  // Who empties the box while the news come has seen whether his line is there. The same words are then a new one.
  box?.addEventListener("input", () => {
    if (!box.value && byId("lost").hidden) inDoubt = null;
  });

  function takeBack(sayings) {
    box.value = [...sayings.map((each) => each.text), box.value].filter(Boolean).join("\n");
    for (const each of sayings) {
      each.restore?.();
      each.row.remove();
    }
  }

  // Each saying is { text, key, echo, send, restore }: only text and send are needed. It is shown at once, and stays until
  // `fetchNews` has brought the server's own line. What cannot be sent goes back into the box, and so does all that was to
  // follow, or it would overtake that line. `key` is the same for what says the same to the same people.
  function say(sayings, fetchNews) {
    box.value = "";
    box.focus();
    showProblem("");
    const newMark = () => Math.floor(Math.random() * 2 ** 31);
    const said = sayings.map((each) => ({ key: each.text, mark: newMark(), row: echo(each.echo ?? each.text), ...each }));
    const rows = said.map((each) => each.row);
    if (inDoubt && inDoubt.key === said[0]?.key) said[0].mark = inDoubt.mark;
    inDoubt = null;
    unsaid.push(said);
    toEnd();
    inOrder(async () => {
      if (!unsaid.includes(said)) return;
      try {
        for (; said.length > 0; said.shift()) {
          said[0].row.classList.add("sent");
          await send(said[0]);
        }
        unsaid.shift();
      } catch (error) {
        inDoubt = said[0];
        takeBack(unsaid.splice(0).flat());
        reportFailure(error);
      }
      await catchUp(fetchNews);
      for (const row of rows) row.remove();
    });
  }

  box?.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    form.requestSubmit();
  });

  // Back and Reload would bring him in again, so they lead elsewhere.
  function forgetPage() {
    const { elsewhere } = document.body.dataset;
    if (!elsewhere || new URL(elsewhere, location).origin !== location.origin) return;
    history.replaceState(null, "", elsewhere);
    const frame = parlevo.frameWindow();
    frame?.history.replaceState({ ...frame.history.state, page: location.href }, "");
  }

  // What he has said goes first, and no poll comes after.
  byId("leave").addEventListener("submit", async (event) => {
    event.preventDefault();
    await inOrder(() => inTurn(end));
    if (box) box.value = "";
    const { action } = event.target;
    forgetPage();
    event.target.action = action;
    event.target.submit();
  });

  // Back shows the page as it was, which may be one that he has left.
  addEventListener("pageshow", ({ persisted }) => persisted && isOver && location.reload());

  return { form, box, lines, ask, command, catchUp, poll, show, pieces, say, showProblem, reportFailure };
})();
