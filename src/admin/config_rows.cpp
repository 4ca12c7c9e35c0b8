/*
 * Turns settings into template rows, either the whole settings table or the short lists that the
 * option pages offer. The row callbacks at the end choose the entries and pass them to
 * show_heading or show_setting, which fill the template variables and call tpl_show_cb once for
 * each row. Those variables are shared by all rows and keep their values from one to the next, so
 * each row must set or clear whatever it does not want to inherit. Settings that hold numbers of
 * groups also get an inner list of names, made by names_for when the template asks for it.
 */
#include "admin/config_rows.h"

#include <algorithm>

#include "admin/branding.h"
#include "admin/ini_writer.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/ini.h"
#include "discussions/group_index.h"
#include "gateways/jabber_transports.h"
#include "user_groups/ugroup.h"
#include "user_groups/ugroup_rights.h"
#include "web/lang.h"
#include "web/lang_words.h"
#include "web/tpl.h"

namespace {

// Length of name2, the short key made from the start of a heading. config_cb and config_cb_ignore
// both get it from show_heading, so a heading has the same key in the full list and in the list of
// headings.
constexpr size_t heading_key_length = 3;

// ---- Rows

struct row_kind {
    // The mark is the name of a variable that is switched on for this kind, and the type is the
    // value given to the variable "type".
    const char *mark, *type;
};

constexpr row_kind fixed_row{"xini_no_change", "ini_no_change"}, heading_row{"xini_sep", "ini_sep"},
    text_row{"xini_text", "ini_text"}, password_row{"xini_pass", "ini_pass"}, flag_row{"xini_flag", "ini_flag"};

void set_kind(ini_type type) {
    // Types not named here, the repeatable ones among them, are shown as text. The reference is
    // bound to one of the constants themselves and not to a copy, which the comparison of
    // addresses below depends on.
    const row_kind& kind = type == ini_type::fixed_text ? fixed_row
                           : type == ini_type::heading  ? heading_row
                           : type == ini_type::password ? password_row
                           : type == ini_type::boolean  ? flag_row
                                                        : text_row;
    // All five marks are set every time. Setting only the one that applies would leave the mark of
    // the row before switched on.
    for (const row_kind* each : {&fixed_row, &heading_row, &text_row, &password_row, &flag_row})
        tpl_set_on(each->mark, each == &kind);
    tpl_set("type", kind.type);
}

std::string shown_value(const ini_row& row) {
    // The password itself is not put on the page. Where ini_def holds, ini_unchanged_password
    // stands in its place, and otherwise the value is empty.
    if (row.type == ini_type::password) return ini_def(row.index) ? ini_unchanged_password : "";
    return ini_get_by_name(row.name);
}

bool differs_from_default(const ini_row& row) {
    // Any value at all makes a repeatable setting count as changed. A boolean is compared by what
    // it means and not by how it is written, so another spelling of the same answer is no change.
    // Everything else is compared as text.
    if (row.type == ini_type::repeatable) return ini_multi_count(row.index) > 0;
    if (row.type == ini_type::boolean) return ini_true(row.index) != equal(row.default_value, "true");
    return ini_get(row.index) != row.default_value;
}

void show_values(const ini_row& row) {
    // A setting with two values gives three rows, named with _1, _2 and _3, the last one being
    // empty for a further value. The names count from 1, while k counts from 0. has_next_value is
    // on for the first two rows, and is_further_value for the last two.
    const int count = ini_multi_count(row.index);
    for (int k = 0; k <= count; k++) {
        tpl_setf("name", "%s_%d", row.name, k + 1);
        tpl_set("value", ini_get_multi(row.index, k));
        // The default of a gateway depends on its position, so it replaces the one that
        // show_setting has set, and is set anew for each row.
        if (row.index == setting::jabber_gateway) tpl_set("display_default", install_jabber_gateway_default(k));
        tpl_set_on("is_further_value", k > 0);
        tpl_set_on("has_next_value", k < count);
        tpl_show_cb();
        // Cleared after the first row, so that the explanation stands once above all the values of
        // the setting.
        for (const char* name : {"description", "example", "display_default"}) tpl_set(name, "");
    }
}

// ---- Settings that hold numbers, for which a page offers the names

struct named_value {
    std::string value, name;
};

// Keeps a choice to a usable length on a server with many groups. The cut is made after sorting,
// so the names that come first in the alphabet are kept.
constexpr size_t most_names = 200;

std::vector<named_value> groups_for_guests(bool chats) {
    std::vector<named_value> names;
    // Chat rooms and discussions share one index, and the flag picks one or the other. Private
    // groups are left out of both lists.
    for (const gdat* group : gindex_get(true))
        if (group_ischat(*group) == chats && !group_isprivate(*group))
            names.push_back({std::to_string(group->gid), gdat_just_title(*group)});
    return names;
}

std::vector<named_value> names_for(setting which) {
    // Any setting but these three gives an empty list, which lets show_setting ask for the names
    // of every setting without a test.
    std::vector<named_value> names;
    if (which == setting::guest_login_chat_rooms) names = groups_for_guests(true);
    if (which == setting::guest_login_discussions) names = groups_for_guests(false);
    // The value is the letter g and the number, so user group 7 is "g7". config_answerers_cb takes
    // the letter off again.
    if (which == setting::guest_login_private_talks)
        for (const auto& [ugid, group] : ugroup_all()) names.push_back({str_format("g%d", ugid), group.name});
    // Sorted in lower case, so that capitals do not form an alphabet of their own.
    std::ranges::sort(names, {}, [](const named_value& each) { return str_lower(each.name); });
    if (names.size() > most_names) names.resize(most_names);
    return names;
}

void show_name(const named_value& each) {
    tpl_set("named_value", each.value);
    tpl_set("value_name", each.name);
    tpl_show_cb();
}

void show_names(setting which) {
    std::ranges::for_each(names_for(which), show_name);
}

void show_setting(const ini_row& row, std::string_view manual_site) {
    // Until it is changed, a password's default is the password.
    const char* shown_default = row.type == ini_type::password ? "" : row.default_value;
    // Everything up to the callback applies to a setting of any type. It must be set before
    // show_values, which shows these texts in its first row and then clears them.
    set_kind(row.type);
    tpl_set("setting_name", row.name);
    tpl_set("description", manual_replace(site_words(row.help), manual_site));
    tpl_set("example", row.example);
    tpl_set("display_default", shown_default);
    tpl_set("default", shown_default);
    tpl_set_on("is_changed", differs_from_default(row));
    tpl_set_on("is_overridden", ini_is_overridden(row.index));
    tpl_set_on("needs_restart", row.type == ini_type::fixed_text || row.index == setting::user_hash_num);
    tpl_set_on("is_repeatable", row.type == ini_type::repeatable);
    // Set for every setting, so that the names belonging to the row before cannot appear under
    // this one. The index is copied into the callback, which therefore does not depend on the
    // variables of this call.
    tpl_set_callback5([which = row.index] { show_names(which); });
    if (row.type == ini_type::repeatable) return show_values(row);
    tpl_set("name", row.name);
    tpl_set("value", shown_value(row));
    // The last row of a repeatable setting with values leaves is_further_value on, so a setting
    // with a single value has to clear it.
    tpl_set("is_further_value", "");
    tpl_set("has_next_value", "");
    tpl_show_cb();
}

void show_heading(std::string_view text) {
    set_kind(ini_type::heading);
    tpl_set("name", text);
    // Cut with utf8_cut, because a heading may be translated and a plain cut by bytes could split
    // a character.
    tpl_set("name2", utf8_cut(text, heading_key_length));
    // A heading has none of these, and would otherwise show those of the setting above it.
    for (const char* name : {"value", "description", "example", "display_default"}) tpl_set(name, "");
    tpl_show_cb();
}

// "web_text_color" is "Web Text Color".
std::string name_in_words(std::string_view name) {
    std::vector<std::string> words = token_split(name, "_");
    for (std::string& word : words) word[0] = ascii_upper(word[0]);
    return str_join(words, " ");
}

// ---- The option pages

constexpr config_option heading(const char* title) {
    // An empty setting marks the entry as a heading. config_options_cb tests for it before it
    // looks for a row in the table.
    return {setting{}, title};
}

// The titles stay untranslated in these tables, which are fixed when the program is built, and
// config_options_cb translates them for each page. The order here is the order on the page. A
// setting may be in several tables, as user_accounts is in this one and in login, so a new title
// may have to be changed in both.
constexpr config_option quick[] = {
    heading(lang_mark("This server")),
    {setting::program_name, lang_mark("Name of the site")},
    {setting::domain, lang_mark("Host name")},
    {setting::port, lang_mark("Port")},
    {setting::ssl_port, lang_mark("Port for encrypted connections")},
    {setting::languages, lang_mark("Languages")},
    {setting::admin_from, lang_mark("Addresses of administrators")},
    heading(lang_mark("Features")),
    {setting::use_instant_messages, lang_mark("Instant messages")},
    {setting::use_chat_rooms, lang_mark("Chat rooms")},
    {setting::use_discussions, lang_mark("Groups")},
    {setting::use_user_groups, lang_mark("User groups")},
    {setting::max_daily_posts_per_user, lang_mark("Articles a day for each user")},
    {setting::user_accounts, lang_mark("Visitors may sign up")},
    heading(lang_mark("Mail and news")),
    {setting::smtp_host, lang_mark("Server for outgoing mail")},
    {setting::email_from, lang_mark("Sender address")},
    {setting::manager, lang_mark("Address for alerts")},
    {setting::support_email, lang_mark("Address for users' questions")},
    {setting::smtp_listen, lang_mark("Receive mail")},
    {setting::nntp_listen, lang_mark("Serve news readers")},
};

constexpr config_option login[] = {
    heading(lang_mark("Accounts")),
    {setting::user_accounts, lang_mark("Visitors may sign up")},
    {setting::email_password, lang_mark("Mail the first password")},
    {setting::email_forgotten_password, lang_mark("Mail forgotten passwords")},
    {setting::invite_users, lang_mark("Users may invite others")},
    {setting::min_password_length, lang_mark("Shortest password")},
    {setting::local_users_from, lang_mark("Addresses of users")},
    {setting::require_cookies, lang_mark("Sessions need their cookie")},
    heading(lang_mark("When passwords are checked elsewhere")),
    {setting::auth_append, lang_mark("Ending of user names")},
    {setting::email_add, lang_mark("Ending of e-mail addresses")},
    {setting::must_setup, lang_mark("Ask for details at the first login")},
    {setting::auth_pop_timeout, lang_mark("Longest wait for an answer")},
};

constexpr config_option web[] = {
    heading(lang_mark("Look")),
    {setting::tpl_sets, lang_mark("Template sets")},
    {setting::web_login_page_image, lang_mark("Picture on the login page")},
    {setting::web_background_image, lang_mark("Background picture")},
    {setting::brand_text, lang_mark("Your own line")},
    {setting::brand_image, lang_mark("Your own picture")},
    {setting::smileys_enabled, lang_mark("Smileys")},
    {setting::show_ads, lang_mark("Adverts")},
};

// The only one of these tables without headings, so each of its entries becomes the row of a
// setting.
constexpr config_option colors[] = {
    {setting::web_background_color, lang_mark("Page")},
    {setting::web_text_color, lang_mark("Text")},
    {setting::web_section_header_background_color, lang_mark("Behind headings")},
    {setting::web_odd_table_line_background_color, lang_mark("Every other row")},
    {setting::web_list_background_color, lang_mark("Buttons and accents")},
    {setting::web_list_text_color, lang_mark("Text on buttons")},
    {setting::web_list_background_color2, lang_mark("The chosen row")},
    {setting::web_list_text_color2, lang_mark("Text of the chosen row")},
    {setting::web_list_background_color3, lang_mark("Lists and forms")},
    {setting::web_list_text_color3, lang_mark("Links")},
    {setting::web_important_text_color, lang_mark("Notices")},
    {setting::web_important_text_color2, lang_mark("Errors")},
    {setting::web_login_page_heading_text_color, lang_mark("Heading of the login page")},
    {setting::web_login_page_heading_background_color, lang_mark("Behind that heading")},
};

constexpr config_option client[] = {
    heading(lang_mark("The download")),
    {setting::use_windows_client, lang_mark("Offer the desktop client")},
    {setting::win_host_port, lang_mark("Host and port that it calls")},
    {setting::client_no_server_change, lang_mark("It is tied to this server")},
    {setting::win_default_use_ssl, lang_mark("It encrypts its connections")},
    {setting::show_client_license_agreement, lang_mark("Show the licence")},
    {setting::client_data_in_user_directory, lang_mark("Keep data in each user's profile")},
    {setting::client_use_windows_login_name, lang_mark("Suggest the computer's user name")},
    heading(lang_mark("In use")),
    {setting::win_version_required, lang_mark("Oldest version allowed")},
    {setting::client_open_group_window, lang_mark("Groups that open at the login")},
    {setting::win_client_web_page, lang_mark("Your own web page")},
    {setting::client_background_image_on, lang_mark("Show a background picture")},
    {setting::client_background_image, lang_mark("Background picture")},
    {setting::ads_in_main_window, lang_mark("Adverts in the main window")},
    {setting::ads_in_chat_rooms, lang_mark("Adverts in chat rooms")},
};

// The chat rooms, groups and user groups for guests are the three settings that names_for knows,
// so their rows come with names to choose from.
constexpr config_option support[] = {
    heading(lang_mark("Guests")),
    {setting::guest_logins, lang_mark("Guests at one time")},
    {setting::guest_logins_for_online_support_only, lang_mark("Guests come only for support")},
    {setting::guest_admin_password, lang_mark("Password for the guests' settings")},
    {setting::guest_login_chat_rooms, lang_mark("Chat rooms for guests")},
    {setting::guest_login_discussions, lang_mark("Groups for guests")},
    heading(lang_mark("Talks with guests")),
    {setting::guest_login_private_talks, lang_mark("Who answers")},
    {setting::guest_login_talk_greeting, lang_mark("Greeting")},
    {setting::guest_login_talk_style, lang_mark("When to call")},
    {setting::show_online_support_ip_addresses, lang_mark("Show the guest's address")},
};

constexpr config_option other[] = {
    heading(lang_mark("Disk space")),
    {setting::max_file_size, lang_mark("Largest attachment")},
    {setting::max_tcp_data_size, lang_mark("Most that can be sent at once")},
    {setting::user_quota, lang_mark("Space for one user's messages")},
    {setting::itemspace, lang_mark("Space for articles")},
    {setting::filespace, lang_mark("Space for the files of groups")},
    {setting::min_free_disk_space, lang_mark("Space to keep free")},
    heading(lang_mark("Groups")),
    {setting::direct_discussion_group_access, lang_mark("Readable without logging in")},
    {setting::fts_enabled, lang_mark("Full-text search")},
    {setting::max_daily_posts_per_user, lang_mark("Articles a day for each user")},
    {setting::pull_host, lang_mark("News server to exchange with")},
    heading(lang_mark("Users")),
    {setting::friends_of_all_users, lang_mark("Friends of every new user")},
    {setting::delete_accounts_not_used, lang_mark("Delete unused accounts after")},
    {setting::check_email_enabled, lang_mark("Users may have mailboxes watched")},
    {setting::jabber_gateways_enabled, lang_mark("Gateways to other networks")},
};

}  // namespace

// A const at this level would be visible in this file only. The extern declaration in
// config_rows.h is what lets the pages use them. Each is a view of an array above, which lasts as
// long as the program does.
const std::span<const config_option> quick_options = quick, login_options = login, web_options = web,
                                     web_colors = colors, client_options = client, support_options = support,
                                     other_options = other;

// A link to any other user group would lead to nobody.
void config_answerers_cb() {
    for (const named_value& each : names_for(setting::guest_login_private_talks))
        if (ugroup_is_known_to(str_to_int(each.value.substr(1)), 0, 0)) show_name(each);
}

void config_cb() {
    // Fetched once and handed to each row, since it is the same for all of them.
    const std::string manual_site = register_manual_site();
    // Only config_options_cb gives its rows a title, so it is emptied here in case one is left
    // over.
    tpl_set("title", "");
    for (const ini_row& row : ini_table()) {
        // Emptied for each row, or a setting would carry the key of the heading above it.
        // show_heading fills it again.
        tpl_set("name2", "");
        row.type == ini_type::heading ? show_heading(row.name) : show_setting(row, manual_site);
    }
}

void config_cb_ignore() {
    const auto is_heading = [](const ini_row& row) { return row.type == ini_type::heading; };
    const std::span<const ini_row> rows = ini_table();
    // Goes from heading to heading, and takes the first row of the table to be one. With headings
    // at 0 and 5 the first has num 4, for the rows 1 to 4. The last section ends with the table.
    for (auto title = rows.begin(); title != rows.end();) {
        const auto next = std::find_if(title + 1, rows.end(), is_heading);
        tpl_set_int("num", next - title - 1);
        // Two headings in a row mean a section without settings, with num 0, and its heading is
        // not shown.
        if (next > title + 1) show_heading(title->name);
        title = next;
    }
}

void config_options_cb(std::span<const config_option> options) {
    const std::string manual_site = register_manual_site();
    for (const config_option& option : options) {
        tpl_set("title", lang_get(option.title));
        if (option.which == setting{}) {
            // For a heading the translated text is both the title and the name. A setting has the
            // translated title, its name from the table in "name", and that name in words in
            // "name2".
            show_heading(lang_get(option.title));
            continue;
        }
        const ini_row& row = ini_row_of(option.which);
        tpl_set("name2", name_in_words(row.name));
        show_setting(row, manual_site);
    }
}
