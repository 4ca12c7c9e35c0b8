// kalto_watch.h: the server's side of the watchdog program parlevowatch, which restarts a server that is gone and
// crashes one that hangs. Owns the watchdog's process, its parameter file (docs/formats.md) and the server's pid file.
#pragma once

void kalto_watch_start();
void kalto_watch_retry();  // every minute: does what a full disk has refused, and replaces a watchdog that is gone
// Writes the parameter file. Unless starting, tells the watchdog to read it, or replaces one that is gone.
void kalto_watch_reload(bool starting);
void kalto_watch_kill();  // before a clean stop, so that nothing is restarted
