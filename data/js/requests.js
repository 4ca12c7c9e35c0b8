// The frame's part in talks and rooms: it shows a request or an invitation above whatever page is open.
"use strict";

// By the talk's id, what talk.js keeps while he is elsewhere.
window.openTalks = new Map();

(() => {
  const stage = document.querySelector(".stage iframe");
  const requests = document.getElementById("requests");
  let answered = null;  // until a poll comes without it: one that was on its way may bring it again
  const key = (form) => (form ? form.elements.hid.value + ":" + form.elements.tid.value : "");

  // The frame rings for a new one, and has it in its title.
  function show(request) {
    requests.replaceChildren(...(request ? [request] : []));
    document.dispatchEvent(new CustomEvent("parlevo:request", { detail: key(request) }));
  }

  document.addEventListener("parlevo:poll", ({ detail: answer }) => {
    const request = answer.getElementById("request");
    if (key(request) === answered) return;
    answered = null;
    if (key(request) === key(requests.firstElementChild)) return;
    show(request);
  });

  requests.addEventListener("submit", async (event) => {
    event.preventDefault();
    const form = event.target, body = new URLSearchParams(new FormData(form, event.submitter));
    const answer = await parlevo.fetchPage(form.action, { method: "POST", body }).catch(() => null);
    if (!answer) return;  // the poll reports a lost connection
    answered = key(form);
    show(null);
    if (body.get("cmd") === "cmd_request_accept") parlevo.showIn(stage.contentWindow, form.dataset.source);
  });
})();
