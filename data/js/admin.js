// What the pages of the administration area get on top of parlevo.js. They work without it.
"use strict";
