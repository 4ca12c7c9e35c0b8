// For prefs_mail.htm: the visible fields show the mailbox that is chosen in the list. What is sent are the hidden
// fields of all mailboxes, whose ids are those of the visible ones with the mailbox's number behind them.
"use strict";

(() => {
  const list = document.getElementById("ce_account");
  const fields = document.querySelectorAll("[data-mailbox]");
  const hidden = (field) => document.getElementById(`${field.id}_${list.selectedIndex + 1}`);

  function show(field) {
    if (field.type === "checkbox") field.checked = hidden(field).value !== "";
    else field.value = hidden(field).value;
  }

  function keep(field) {
    hidden(field).value = field.type !== "checkbox" ? field.value : field.checked ? "checked" : "";
  }

  list.addEventListener("change", () => fields.forEach(show));
  for (const field of fields) field.addEventListener("input", () => keep(field));
  // What stands there is only a row of "#": typing replaces it.
  document.getElementById("ce_pass").addEventListener("focus", (event) => event.target.select());
})();
