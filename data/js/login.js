// The pages of the door.
"use strict";

// The visitor's own clock, by which he will be shown all times.
document.getElementById("login")?.addEventListener("formdata", ({ formData }) => {
  const now = new Date();
  const clock = { u_day: now.getDate(), u_hour: now.getHours(), u_min: now.getMinutes(), u_sec: now.getSeconds() };
  for (const [name, value] of Object.entries(clock)) formData.set(name, value);
});

document.querySelector("#logout, [data-at-once]")?.click();
