// For the forms that send a message (msg_attach.htm): several files, and sending without leaving the page, so that
// whatever goes wrong, the text and the chosen files are still there. Without this the form takes one file at a time.
"use strict";

(() => {
  const form = document.currentScript.closest("form");
  const picker = form.querySelector("[type=file]");
  const given = picker.dataset;
  const files = new Set();

  function element(tag, className, text) {
    return Object.assign(document.createElement(tag), { className, textContent: text });
  }

  function complain(text) {
    const note = Object.assign(element("p", "note bad", text), { role: "alert" });
    form.querySelector("#problem").replaceChildren(...(text ? [note] : []));
  }

  // ---- Files

  function sizeText(bytes) {
    if (bytes >= 1 << 20) return (bytes / (1 << 20)).toFixed(1) + " MB";
    return bytes >= 1024 ? Math.round(bytes / 1024) + " KB" : bytes + " B";
  }

  // The server would close the connection on a request that is too large, and could then not say why.
  function refusal(file) {
    if (file.size > Number(given.maxFile)) return given.tooLarge;
    return [...files].reduce((sum, each) => sum + each.size, file.size) > Number(given.maxFiles) ? given.tooMuch : "";
  }

  function attach(file) {
    const chip = element("button", "file chip", "");
    Object.assign(chip, { type: "button", ariaLabel: given.remove.replace("**FILE**", () => file.name) });
    chip.append(element("span", "", file.name), element("small", "", sizeText(file.size)));
    chip.addEventListener("click", () => files.delete(file) && chip.remove());
    files.add(file);
    form.querySelector(".files").append(chip);
  }

  // ---- Sending

  function fields(submitter) {
    const body = new FormData(form, submitter);
    body.delete(picker.name);
    [...files].forEach((file, n) => body.append(picker.name + (n ? n + 1 : ""), file));
    body.set("mark", markOf(body));
    return body;
  }

  // Of a try that seems to have failed only the answer may have been lost. The next one has the same mark, by which the
  // server knows it, and does it once; unless something has been changed. A new login changes nothing but the token.
  let mark, marked;

  function markOf(body) {
    const known = (value) => (value instanceof File ? [value.name, value.size, value.lastModified] : value);
    const content = JSON.stringify([...body].map(([name, value]) => name !== "tok" && [name, known(value)]));
    if (content !== marked) mark = 1 + Math.floor(Math.random() * (2 ** 31 - 1));
    marked = content;
    return mark;
  }

  // Success is a redirect to the address in data-next. A failure is the composer again, with the reason.
  async function send(body) {
    const reply = await fetch(parlevo.bareAddress(form.action), { method: "POST", body, redirect: "manual" });
    if (reply.type === "opaqueredirect") {
      delete form.dataset.unsent;
      location.replace(form.dataset.next);
      return true;
    }
    const answer = new DOMParser().parseFromString(await reply.text(), "text/html");
    complain(answer.querySelector(".note.bad")?.textContent ?? given.unanswered);
    for (const part of parlevo.all("[data-answer]", answer)) form.querySelector("#" + part.id)?.replaceWith(part);
    return false;
  }

  // Enter in a one-line field would send what is half written. It leads on to the next field.
  form.addEventListener("keydown", (event) => {
    const isChoosing = event.isComposing || event.defaultPrevented;  // a word, or one of the suggested names
    if (event.key !== "Enter" || isChoosing || !event.target.matches("input:not([type=file])")) return;
    event.preventDefault();
    const fields = parlevo.all("input, select, textarea", form).filter((each) => each.checkVisibility());
    fields[fields.indexOf(event.target) + 1]?.focus();
  });

  if (!form.dataset.next) return;
  picker.multiple = true;

  picker.addEventListener("change", () => {
    complain("");
    for (const file of picker.files) {
      const reason = refusal(file);
      if (reason) complain(`${file.name}: ${reason}`);
      else attach(file);
    }
    picker.value = "";
  });

  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    if (form.ariaBusy) return;
    form.ariaBusy = "true";
    if (await send(fields(event.submitter)).catch(() => complain(given.unanswered))) return;
    form.ariaBusy = null;
    form.querySelector("#problem").scrollIntoView({ block: "nearest" });
  });

  // A draft goes on at its end; all else begins above the signature and the quotation.
  addEventListener("DOMContentLoaded", () => {
    const { message, draft_mid: draft } = form.elements;
    message.selectionStart = message.selectionEnd = draft?.value ? message.value.length : 0;
  });
})();
