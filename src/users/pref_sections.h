// pref_sections.h: parts of the preferences that a folder above keeps, such as the accounts with other mail servers.
// That folder registers a row with an object in its unnamed namespace; the pages and commands call all rows:
//
//     const preference_section_row mailboxes({.show = show, .take = take, .saved = saved});
#pragma once

struct pref_set;

struct preference_section {
    void (*show)(int uid, bool for_client);           // sets the page's variables, or writes the client's lines
    void (*take)(pref_set& prefs, bool from_client);  // reads the fields of the request; the caller saves
    // They are on the disk. `all`: every preference may have changed, else those in the form of the request.
    void (*saved)(int uid, bool all);
};

// Any function of a row may be left out.
struct preference_section_row {
    preference_section_row(const preference_section& section);
};

void pref_sections_show(int uid, bool for_client);
void pref_sections_take(pref_set& prefs, bool from_client);
void pref_sections_saved(int uid, bool all);
