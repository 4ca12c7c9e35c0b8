// Preferences as templates and the desktop client get them; declared in user_prefs.h.
#include <utility>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/safe.h"
#include "users/pref_sections.h"
#include "users/pref_table.h"
#include "users/user_fields.h"
#include "users/user_prefs.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/sounds.h"
#include "web/tpl.h"

namespace {

// Turns a stored value into what a template can use: a flag gives when_on or an empty string,
// other types give their text. A name without a row in the table still goes to user_value_get.
std::string value_for_template(int uid, std::string_view name, const char* when_on) {
    const pref_row* row = pref_find(name);
    // This test comes before any value is fetched, so a password preference leaves here empty.
    if (row && row->type == pref_type::password) return "";
    if (!row || row->type != pref_type::flag) return user_value_get(uid, name);
    return user_value_true(uid, name) ? when_on : "";
}

// A sound is stored under the name that it had in the language of the day.
std::string sound_options(const std::string& stored_name) {
    // Comparing real names instead of displayed ones selects the right option after a change of
    // language. The label drops the extension: "bell.wav" is shown as "bell".
    const std::string file = sound_real_name(stored_name);
    std::string options;
    for (const std::string& name : sounds_options())
        options += str_format("<option value=\"%s\"%s>%s</option>\n", lib_textarea_encode(name).c_str(),
                              sound_real_name(name) == file ? " selected" : "",
                              lib_textarea_encode(name.substr(0, name.rfind('.'))).c_str());
    return options;
}

}  // namespace

std::string user_get_pref_value(std::string_view name) {
    const int uid = cmd_cur_local_uid();
    // Without a local user, that is with a uid of 0 or less, the result is empty.
    return uid > 0 ? value_for_template(uid, name, "true") : "";
}

std::string user_get_default_pref_value(std::string_view name) {
    return value_for_template(site_defaults_uid, name, "checked");
}

// No value means that there is no current user or no such field; an empty string is a valid
// answer, for example for a flag that is off.
std::optional<std::string> user_get_user_value(std::string_view name) {
    const Uinf* user = cmd_cur_inf();
    if (!user) return {};
    if (name == "hid" || name == "uid") return std::to_string(name == "hid" ? user->hid : user->uid);
    const user_field* field = user_field_find(name);
    if (!field) return {};
    if (field->kind == field_kind::integer) return std::to_string(uinfo_geti_num_pgroup(user, field->number));
    if (field->kind == field_kind::flag) return uinfo_getf_num_pgroup(user, field->number) ? "checked" : "";
    if (field->kind == field_kind::flag2) return uinfo_getf2_num_pgroup(user, field->number) ? "checked" : "";
    // No page shows the password, not even to its owner.
    return field->number == static_cast<int>(user_text::pass) ? "" : uinfo_get_num_pgroup(user, field->number);
}

void user_tpl_set_prefs2(int uid) {
    for (const pref_row& row : pref_table()) {
        const std::string value = value_for_template(uid, row.name, "checked");
        // The sound is the exception: its variable holds the whole list of options, not the stored
        // name.
        tpl_set(row.name, row.name == std::string_view("play_sound_name") ? sound_options(value) : value);
    }
}

void user_default_prefs_cb() {
    // One pass for each scope groups the rows: shared ones, then those of the pages, then those of
    // the client. Within a group they keep the order of positions.
    for (const pref_scope scope : {pref_scope::both, pref_scope::web, pref_scope::client}) {
        bool first = true;
        for (const pref_row& row : pref_table()) {
            // Skipping happens before `first` is used up, so the mark goes to the first row that
            // is really shown in its group.
            if (row.scope != scope || !*row.title || row.type == pref_type::password) continue;
            tpl_set("pref_name", row.name);
            tpl_set("pref_title", lang_get(cur.is_zelvik_client && row.client_title ? row.client_title : row.title));
            tpl_set("pref_help", lang_get(row.help));
            tpl_set_int("pref_type", static_cast<int>(row.type));
            tpl_set("pref_value", user_get_default_pref_value(row.name));
            tpl_set_int("pref_scope", static_cast<int>(scope));
            // True for a signature, whose limit of 500 bytes is above the usual 80.
            tpl_set_on("pref_has_lines", row.max_bytes > pref_max_bytes);
            tpl_set_on("pref_is_first", std::exchange(first, false));
            tpl_show_cb();
        }
    }
}

void user_hprintf_prefs(int uid, int client_version) {
    const pref_set prefs = user_prefs_get(uid);
    const auto field = [&](int position) { return lib_string_encode(user_pref_get_num(prefs, position)); };
    // Clients before 2.0g get a line for each row, with the name, such as "pref_page_size 20".
    if (client_version < lib_version_to_int("2.0g")) {
        for (const pref_row& row : pref_table())
            hprint("pref_" + std::string(row.name) + " " + field(row.position) + "\r\n");
    } else {
        std::string line = "prefs ";
        // These values carry no names, so free positions must be sent too: leaving one out would
        // shift all that follow.
        for (int position = 0; position < user_prefs_count; position++) line += field(position) + ":";
        hprint(line + "\r\n");
    }
    pref_sections_show(uid, true);
}
