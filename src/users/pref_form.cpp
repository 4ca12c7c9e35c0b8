/*
 * Copies preferences out of a request into a pref_set that the caller owns; nothing here saves
 * them. The commands for forms end in read_field, which first looks for the marker of the field
 * and then converts its value by the type of the table row. They differ in which rows they try and
 * in the bounds for numbers. The command for the desktop client goes another way: it needs no
 * markers and passes on values as they came.
 */
#include "users/pref_form.h"

#include <algorithm>
#include <span>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/identity.h"
#include "users/pref_sections.h"
#include "users/pref_table.h"
#include "users/user_prefs.h"
#include "web/form.h"

namespace {

// Both ends belong to the range, and low must not exceed high, because std::clamp requires that.
struct bounds {
    int low, high;
};

constexpr bounds any_number{-999'999'999, 999'999'999};
constexpr bounds site_default_number{-9, 9'999'999};
// The unit depends on the preference: days for auto_del_read_time, seconds for
// web_refresh_interval. A 0 is stored as 1.
constexpr bounds span_of_time{1, 9999};

struct form_pref {
    // Must be a name in the preference table: read_fields uses the row it finds without a test for
    // null.
    const char* name;
    bounds number = any_number;
};

// clang-format off
constexpr form_pref always_read[] = {
    {"online_focus"}, {"offline_focus"}, {"all_users_friends"}, {"update_friend_names"},
    {"hide_aged_friends"}, {"hide_aged_friends_time", span_of_time},

    {"menu_at_top"}, {"friends_frame"}, {"friends_window"}, {"try_reconnect"}, {"play_sound"}, {"play_sound_name"},
    {"web_refresh_interval", span_of_time}, {"refocus_message_window", span_of_time},

    {"page_size", {2, 100}}, {"compose_width", {3, 999}}, {"compose_height", {2, 999}},
    {"message_signature"}, {"signature_below_original"}, {"quote_forward"}, {"sent_attachments"},
    {"set_read_on_open"}, {"delete_after_reply"},
    {"auto_del_read"}, {"auto_del_read_time", span_of_time},
    {"auto_del_sent"}, {"auto_del_sent_time", span_of_time},
    {"auto_del_trash"}, {"auto_del_trash_time", span_of_time},
    {"talk_transcripts"}, {"chat_transcripts"}, {"ugroup_no_self_messages"},

    {"discussion_signature"}, {"thread_items"}, {"item_window"}, {"item_frame"}, {"show_ratings"}, {"min_rating"},
};
// Tried only while users may send e-mail. Otherwise the stored values stay, even if the form sends
// these fields.
constexpr form_pref forwarding[] = {
    {"forward_to_email"}, {"forward_to_email_online"}, {"forward_to_email_high_only"}, {"forward_to_email_sent"},
    {"forward_to_email_delete"}, {"forward_to_email_address"},
};
constexpr form_pref incoming_mail[] = {{"accept_from_email"}};
// clang-format on

void read_field(pref_set& prefs, const pref_row& row, std::string_view prefix, bounds number) {
    // The prefix stands between "is_" and the name: with prefix "d_", page_size is read from
    // d_page_size and its marker is is_d_page_size.
    const std::string field = std::string(prefix) + row.name;
    // No page shows a stored password, so its field has no marker: left empty, it changes nothing.
    if (!form_def("is_" + field) && !(row.type == pref_type::password && form_def(field))) return;
    // For a flag only the presence of the field counts, not its value. A number outside the bounds
    // moves to the nearer end: with {2, 100}, 500 is stored as 100.
    if (row.type == pref_type::flag)
        user_pref_set_num(prefs, row.position, form_def(field) ? "true" : "false");
    else if (row.type == pref_type::number)
        user_pref_set_num(prefs, row.position,
                          std::to_string(std::clamp(form_find_int(field), number.low, number.high)));
    else
        user_pref_set_num(prefs, row.position, form_find(field));
}

void read_fields(pref_set& prefs, std::span<const form_pref> fields) {
    for (const form_pref& field : fields) read_field(prefs, *pref_find(field.name), "", field.number);
}

}  // namespace

// Rows that are neither in the open end, nor custom_, nor in the lists above are not read, so a
// field for last_msgid changes nothing here.
void cmd_get_prefs_from_form(pref_set& prefs) {
    for (const pref_row& row : pref_table())
        if (row.position >= first_open_position || lib_starts_with(row.name, "custom_"))
            read_field(prefs, row, "", any_number);
    read_fields(prefs, always_read);
    if (kalto_users_can_send_email()) read_fields(prefs, forwarding);
    if (kalto_accepts_email_instant_messages()) read_fields(prefs, incoming_mail);
    pref_sections_take(prefs, false);
}

// An unknown name is ignored. The narrower bounds of always_read do not apply: page_size 500 stays
// 500.
void cmd_get_pref_from_form(pref_set& prefs, std::string_view name) {
    if (const pref_row* row = pref_find(name)) read_field(prefs, *row, "", any_number);
}

void cmd_get_all_prefs_from_form(pref_set& prefs, std::string_view prefix) {
    // Tries the whole table, untitled rows included. With these bounds -20 becomes -9.
    for (const pref_row& row : pref_table()) read_field(prefs, row, prefix, site_default_number);
}

void cmd_get_prefs_from_client(pref_set& prefs) {
    const auto read = [&prefs](const tpl_entry& field) {
        const std::string_view name = field.name;
        if (name.starts_with("c_i_")) {
            const int row = str_to_int(name.substr(4));
            // Only the name is logged, since the value may be a password.
            dmsg("Got pref [%s]\n", form_findi("c_name", row).c_str());
            user_pref_set(prefs, form_findi("c_name", row), form_findi("c_value", row));
        } else if (name.starts_with("p_") && lib_is_number(name.substr(2))) {
            // The number is a position: p_40 with value 25 sets page_size to 25.
            user_pref_set_num(prefs, str_to_int(name.substr(2)), field.value);
        }
    };
    tpl_list_each(query_vars(), read);
    tpl_list_each(form_vars(), read);
    pref_sections_take(prefs, true);
}
