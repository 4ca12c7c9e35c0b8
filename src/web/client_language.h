// client_language.h: the desktop client's own phrases. It keeps a copy with a version number, and gets a new one when
// ours is higher: by the command get_language, or along with another answer.
#pragma once

struct chan;

// Writes "result success" and the current language's phrases if the client's version of them is older. Otherwise
// nothing, or with answer_when_current a success that says so.
void cmd_language_data(int client_version, bool answer_when_current);

// For a client that knows of languages: the phrases if he lacks them, and the line "cur_language". Else nothing.
void cmd_maybe_language_data(const chan& c);
