/*
 * Collects the sections that preference_section_row objects register, and passes each call on to
 * them in order of registration, skipping functions left null.
 */
#include "users/pref_sections.h"

#include <vector>

namespace {

std::vector<preference_section>& sections() {
    // Built at first use, so it exists even when a row in another source file registers during
    // start-up.
    static std::vector<preference_section> rows;
    return rows;
}

}  // namespace

preference_section_row::preference_section_row(const preference_section& section) {
    sections().push_back(section);
}

void pref_sections_show(int uid, bool for_client) {
    for (const preference_section& each : sections())
        if (each.show) each.show(uid, for_client);
}

void pref_sections_take(pref_set& prefs, bool from_client) {
    for (const preference_section& each : sections())
        if (each.take) each.take(prefs, from_client);
}

void pref_sections_saved(int uid, bool all) {
    for (const preference_section& each : sections())
        if (each.saved) each.saved(uid, all);
}
