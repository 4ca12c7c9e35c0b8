/*
 * Holds the fixed table of user preferences, sorted by position, and answers questions about it.
 * Checks at compile time keep the positions strictly rising and below their limits. pref_at relies
 * on that order for a binary search, while pref_find uses a map by name that it builds at its
 * first call; both return pointers into the table itself. The other functions walk the rows in
 * order to describe them for the manual and the help pages, or to write their positions as C
 * constants. The values that users have chosen are not kept here, only the built-in defaults.
 */
#include "users/pref_table.h"

#include <algorithm>

#include "base/dlib.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "web/lang.h"
#include "web/tpl.h"

namespace {

using enum pref_type;
using enum pref_scope;

// Replaces the usual limit of pref_max_bytes, which is 80, for both signatures. A limit above 80
// also makes user_default_prefs_cb set pref_has_lines for the row.
constexpr size_t signature_max_bytes = 500;
// For jabber_gateways, which holds a whole list of accounts in one value and so needs more than
// the usual 80 bytes.
constexpr size_t gateways_max_bytes = 1000;
// Applies to each of the rows check_email_1 to check_email_5 separately, not to the five together.
// They have no title, so the help pages and the page of site defaults skip them.
constexpr size_t mailbox_max_bytes = 42'600;

// clang-format off
constexpr pref_row user_prefs[] = {
    // Friends
    {0, "online_focus", flag, both, "true", lang_mark("Tell me when a friend comes online"),
     lang_mark("A short notice appears.")},
    {1, "offline_focus", flag, both, "false", lang_mark("Tell me when a friend goes offline"),
     lang_mark("A short notice appears.")},
    {2, "all_users_friends", flag, both, "false", lang_mark("Add new users to my friends"),
     lang_mark("While the site is small, everybody who signs up joins your list. As a site default it also gives each new user all others as friends.")},
    {3, "update_friend_names", flag, both, "true", lang_mark("Keep the names of my friends up to date"),
     lang_mark("When friends change their names, your list follows.")},
    {4, "hide_aged_friends", flag, both, "false", lang_mark("Hide friends who have been away for long"),
     lang_mark("They stay your friends, and are listed again when they come back.")},
    {5, "hide_aged_friends_time", number, both, "30", lang_mark("Days after which an absent friend is hidden"),
     lang_mark("Counts only while absent friends are hidden.")},
    {6, "online_msg", text, both, "", lang_mark("Status message while online"),
     lang_mark("What friends read beside your name.")},
    {7, "offline_msg", text, both, "", lang_mark("Status message while offline"),
     lang_mark("What friends read beside your name after you have left.")},

    // Features and windows
    {20, "use_instant_messages", flag, both, "true", lang_mark("Accept instant messages"),
     lang_mark("Otherwise nobody can write to you.")},
    {21, "use_discussions", flag, both, "true", lang_mark("Show groups"),
     lang_mark("Switch it off to leave groups out of the menu.")},
    {22, "use_chat_rooms", flag, both, "true", lang_mark("Show chat rooms"),
     lang_mark("Switch it off to leave chat rooms out of the menu.")},
    {23, "menu_at_top", flag, web, "false", lang_mark("Put the menu at the top"),
     lang_mark("Otherwise it stands at the side. For template sets that have both forms.")},
    {24, "friends_frame", flag, web, "true", lang_mark("Show my friends beside every page"),
     lang_mark("You always see who is online."), pref_max_bytes, setting::friends_frame},
    {25, "friends_window", flag, web, "false", lang_mark("Show my friends in a window of their own"),
     lang_mark("For template sets that have such a window.")},
    {26, "try_reconnect", flag, both, "true", lang_mark("Reconnect when the connection is lost"),
     lang_mark("Keeps trying until the server answers again.")},
    {27, "web_refresh_interval", number, web, "5", lang_mark("Seconds between checks for new messages"),
     lang_mark("For template sets that let each user choose; the standard one follows the setting web_message_refresh."), pref_max_bytes, setting::web_message_refresh},
    {28, "refocus_message_window", number, client, "60", lang_mark("Seconds until unread messages come to the front again"),
     lang_mark("The message window asks for attention that often.")},
    {29, "play_sound", flag, both, "true", lang_mark("Play a sound when a message arrives"),
     lang_mark("A browser may stay silent until you have clicked on the page.")},
    {30, "play_sound_name", text, both, "", lang_mark("Sound for new messages"),
     lang_mark("The name of a sound; empty for the standard one.")},
    {31, "web_show_page", number, web, "0"},

    // Instant messages
    {40, "page_size", number, web, "20", lang_mark("Messages on a page"),
     lang_mark("From 2 to 100.")},
    {41, "compose_width", number, web, "60", lang_mark("Width of the box for writing"),
     lang_mark("In characters. For template sets whose box does not follow the window.")},
    {42, "compose_height", number, web, "10", lang_mark("Height of the box for writing"),
     lang_mark("In lines.")},
    {43, "message_signature", text, both, "", lang_mark("Signature for messages"),
     lang_mark("Stands below every message that you write."), signature_max_bytes},
    {44, "signature_below_original", flag, both, "false", lang_mark("Put my signature below the quoted message"),
     lang_mark("Otherwise it follows your own words.")},
    {45, "quote_forward", flag, both, "true", lang_mark("Quote messages that I forward"),
     lang_mark("Each line of the forwarded text is marked as a quotation.")},
    {46, "sent_attachments", flag, both, "true", lang_mark("Keep the files that I send"),
     lang_mark("Your copy of a sent message keeps its attachments, which count towards your disk space.")},
    {47, "set_read_on_open", flag, both, "true", lang_mark("Mark a message as read when I open it"),
     lang_mark("Otherwise it stays unread until you mark it.")},
    {48, "delete_after_reply", flag, both, "false", lang_mark("Move a message to the trash when I have answered it"),
     lang_mark("Your answer stays among the sent messages.")},
    {49, "auto_del_read", flag, both, "false", lang_mark("Move old read messages to the trash"),
     lang_mark("Unread messages always stay.")},
    {50, "auto_del_read_time", number, both, "28", lang_mark("Days to keep read messages"),
     lang_mark("Counts only while old read messages are moved to the trash.")},
    {51, "auto_del_sent", flag, both, "false", lang_mark("Move old sent messages to the trash"),
     lang_mark("Their recipients keep theirs.")},
    {52, "auto_del_sent_time", number, both, "28", lang_mark("Days to keep sent messages"),
     lang_mark("Counts only while old sent messages are moved to the trash.")},
    {53, "auto_del_trash", flag, both, "true", lang_mark("Empty the trash of old messages"),
     lang_mark("They are then gone for good.")},
    {54, "auto_del_trash_time", number, both, "7", lang_mark("Days to keep messages in the trash"),
     lang_mark("Counts only while the trash is emptied of old messages.")},
    {55, "ugroup_no_self_messages", flag, both, "false", lang_mark("Never receive user group messages you send"),
     lang_mark("You get no copy of what you write to a user group that you are in.")},
    {56, "talk_transcripts", flag, both, "true", lang_mark("Keep transcripts of private conversations"),
     lang_mark("When a conversation ends you get its lines as a message.")},
    {57, "chat_transcripts", flag, both, "true", lang_mark("Keep transcripts of chat rooms"),
     lang_mark("When you leave a room you get its lines as a message.")},
    {58, "last_msgid", number, both, "0"},
    {59, "last_bid", number, both, "0"},
    {60, "num_ugroups", number, both, "0"},
    {61, "todo_visibility", number, both, "0"},
    {62, "todo_reminder", flag, both, "false"},

    // E-mail and other networks
    {80, "forward_to_email", flag, both, "false", lang_mark("Forward messages by e-mail while I am offline"),
     lang_mark("They go to your forwarding address.")},
    {81, "forward_to_email_online", flag, both, "false", lang_mark("Forward them while I am online too"),
     lang_mark("Counts only while messages are forwarded.")},
    {82, "forward_to_email_high_only", flag, both, "false", lang_mark("Forward only messages of high priority"),
     lang_mark("Counts only while messages are forwarded.")},
    {83, "forward_to_email_sent", flag, both, "false", lang_mark("Forward the messages that I send too"),
     lang_mark("Counts only if messages are forwarded while you are online too.")},
    {84, "forward_to_email_delete", flag, both, "false", lang_mark("Do not keep a message that has been forwarded"),
     lang_mark("You then have it only as an e-mail.")},
    {85, "forward_to_email_address", text, both, "", lang_mark("Forwarding address"),
     lang_mark("An e-mail address, or a phone number where the server has a gateway for it.")},
    {86, "accept_from_email", flag, both, "true", lang_mark("Accept e-mail as instant messages"),
     lang_mark("Mail to your address on this server arrives among your messages.")},
    {87, "icq_enabled", flag, both, "true", lang_mark("Log into the given ICQ account"),
     lang_mark("Whenever you are logged in here.")},
    {88, "icq_number", text, both, "", lang_mark("Existing ICQ account number"),
     lang_mark("The account must exist already.")},
    {89, "icq_password", password, both, "", lang_mark("Existing ICQ account password"),
     lang_mark("The server needs it to log in for you.")},
    {90, "jabber_gateways", password, both, "", lang_mark("List of Jabber gateways, names, and passwords for ICQ, MSN, etc."),
     lang_mark("Your accounts on other networks."), gateways_max_bytes},
    {91, "check_email_1", password, both, "", "", "", mailbox_max_bytes},
    {92, "check_email_2", password, both, "", "", "", mailbox_max_bytes},
    {93, "check_email_3", password, both, "", "", "", mailbox_max_bytes},
    {94, "check_email_4", password, both, "", "", "", mailbox_max_bytes},
    {95, "check_email_5", password, both, "", "", "", mailbox_max_bytes},

    // Discussion groups
    {110, "discussion_signature", text, both, "", lang_mark("Signature for articles"),
     lang_mark("Stands below every article that you post."), signature_max_bytes},
    {111, "thread_items", flag, both, "true", lang_mark("Show articles as threads"),
     lang_mark("Replies stand below the article that they answer.")},
    {112, "item_window", flag, web, "true", lang_mark("Open articles in a separate window"),
     lang_mark("The list of articles stays where it is.")},
    {113, "item_frame", flag, web, "false", lang_mark("Open articles below the list"),
     lang_mark("The list and the article share the window.")},
    {114, "show_ratings", flag, both, "true", lang_mark("Show the ratings of articles"),
     lang_mark("Where a group lets its readers rate them.")},
    {115, "min_rating", text, both, "2.0", lang_mark("Lowest rating of the articles shown"),
     lang_mark("In stars. Holds in groups for which you have not chosen one.")},

    // For a site's own templates
    {140, "custom_check_1", flag, web, "false"},
    {141, "custom_check_2", flag, web, "false"},
    {142, "custom_check_3", flag, web, "false"},
    {143, "custom_check_4", flag, web, "false"},
    {144, "custom_check_5", flag, web, "false"},
    {145, "custom_check_6", flag, web, "false"},
    {146, "custom_check_7", flag, web, "false"},
    {147, "custom_check_8", flag, web, "false"},
    {148, "custom_check_9", flag, web, "false"},
    {149, "custom_check_10", flag, web, "false"},
    {150, "custom_text_1", text, web, ""},
    {151, "custom_text_2", text, web, ""},
    {152, "custom_text_3", text, web, ""},
    {153, "custom_text_4", text, web, ""},
    {154, "custom_text_5", text, web, ""},
    {155, "custom_text_6", text, web, ""},
    {156, "custom_text_7", text, web, ""},
    {157, "custom_text_8", text, web, ""},
    {158, "custom_text_9", text, web, ""},
    {159, "custom_text_10", text, web, ""},

    // The open end of the table
    {210, "show_menu", flag, client, "true", lang_mark("Show the menu bar"),
     lang_mark("Of the main window.")},
    {211, "show_friends_frame", flag, client, "true", lang_mark("Show the list of friends"),
     lang_mark("In the main window.")},
    {212, "show_smileys", flag, both, "true", lang_mark("Show smileys as pictures"),
     lang_mark("Otherwise :-) stays as it was typed.")},
    {213, "use_user_groups", flag, both, "true", lang_mark("Show user groups"),
     lang_mark("Switch it off to leave user groups out of the menu.")},
    {214, "talk_show_typing", flag, both, "true", lang_mark("Show what I am typing in a conversation"),
     lang_mark("The other side reads along before you send.")},
    {215, "group_no_self_messages", flag, both, "false", lang_mark("Send me no copy of my own articles"),
     lang_mark("Otherwise you get them as every member does."), pref_max_bytes, {},
     lang_mark("Never receive discussion group messages you send")},
    {216, "discussion_recent_first", flag, both, "true", lang_mark("Show the newest articles first"),
     lang_mark("Otherwise the oldest come first.")},
    {217, "show_read_items", flag, both, "true", lang_mark("Show articles that I have read"),
     lang_mark("Otherwise only unread ones are listed.")},
    {218, "show_expanded_threads", flag, both, "false", lang_mark("Open every thread"),
     lang_mark("A thread is listed with all its replies."), pref_max_bytes, setting::group_threads_open},
    {219, "unread_threads_only", flag, both, "false", lang_mark("Show only threads with unread articles"),
     lang_mark("Threads that you have read to the end are left out.")},
    {220, "watched_threads_only", flag, both, "false", lang_mark("Show only threads that I watch"),
     lang_mark("All others are left out.")},
    {221, "show_ignored_threads", flag, both, "false", lang_mark("Show threads that I ignore"),
     lang_mark("Otherwise they are left out.")},
    {222, "show_only_unmoderated_items", flag, both, "false", lang_mark("Show only articles that wait for a moderator"),
     lang_mark("In groups that you moderate.")},
};
// clang-format on

static_assert(std::ranges::adjacent_find(user_prefs, std::greater_equal(), &pref_row::position) ==
              std::end(user_prefs));
// The check before this one looks for a row whose position is equal to or above that of the next,
// and finding one stops the build: 58 followed by 58 or by 57 does not compile. Each position is
// therefore unique, and a new row must be inserted where its number belongs, not simply added at
// the end.
static_assert(std::ranges::all_of(user_prefs, [](const pref_row& row) {
    // From first_open_position on, cmd_get_prefs_from_form reads every row by itself with the
    // widest bounds for numbers. So only types that need no rule of their own may stand there.
    const bool fits_open_end = row.type == flag || row.type == number;
    // A flag or a number may go up to 319, while a text or a password must stay below 210. A text
    // at 223 would stop the build, and so would a flag at 320, which lies beyond the positions
    // that user_hprintf_prefs sends.
    return row.position < (fits_open_end ? user_prefs_count : first_open_position);
}));

}  // namespace

// The span refers to the table itself, which lasts as long as the program, so callers may keep the
// span or pointers to its rows. Callers such as user_default_prefs_cb show the rows in the order
// they have here.
std::span<const pref_row> pref_table() {
    return user_prefs;
}

// Finds the row by its exact name. Names that come from a request may be unknown, so callers with
// such names must test for null, as cmd_get_pref_from_form does. The pointer stays valid until the
// program ends.
const pref_row* pref_find(std::string_view name) {
    // The lambda runs once, at the first call, and the language makes other threads wait until the
    // map is complete. After that the map is only read.
    static const text_map<const pref_row*> by_name = [] {
        text_map<const pref_row*> rows;
        // The loop variable must be a reference: the map keeps the address of the row in the
        // table, and the address of a copy would be invalid after each turn. The checks above
        // compare positions, not names, so whoever adds a row must see to it that its name is new.
        for (const pref_row& row : user_prefs) rows.emplace(row.name, &row);
        return rows;
    }();
    const auto found = by_name.find(name);
    return found == by_name.end() ? nullptr : found->second;
}

// Positions have gaps, so a number within the range may well have no row. The result is then null,
// as it is for numbers below 0 or beyond the last row.
const pref_row* pref_at(int position) {
    // Finds the first row whose position is not below the one asked for, in a few steps instead of
    // a walk through the table. This works only because the rows are sorted. Asked for 58 it stops
    // at last_msgid; asked for 8, which is free, it stops at use_instant_messages with position
    // 20.
    const pref_row* row = std::ranges::lower_bound(user_prefs, position, {}, &pref_row::position);
    // The test for the end must come first, since there is no row to look at there: 300 is above
    // every position in the table and ends up so. The second test rejects a neighbour, such as the
    // row at 20 when 8 was asked for.
    return row != std::end(user_prefs) && row->position == position ? row : nullptr;
}

// Calls `visit` during the walk, in order of position, with texts that point into the table. The
// title is passed as it stands there, without lang_get. The last argument is the built-in text of
// the row, even where the row names a setting to follow: friends_frame gives "true" whatever
// setting::friends_frame says.
void user_for_each_pref(const std::function<void(std::string_view, std::string_view, bool, std::string_view)>& visit) {
    for (const pref_row& row : user_prefs)
        if (*row.title) visit(row.name, row.title, row.type == flag, row.built_in);
}

// Shows the template row once for each preference that fits. Shared preferences appear under every
// scope, so a caller that asks for the web and then for the client gets them twice.
void user_prefs_help_tpl_cb(pref_scope scope) {
    for (const pref_row& row : user_prefs) {
        // With scope web, menu_at_top and online_focus pass, while show_menu is skipped because it
        // belongs to the client. With scope both, only the shared rows remain. Rows without a
        // title, such as last_msgid, have nothing to explain and are left out in any case.
        if (!*row.title || (row.scope != scope && row.scope != both)) continue;
        tpl_set("pref_name", row.name);
        tpl_set("pref_title", lang_get(row.title));
        // The same variable holds the default value in user_default_prefs_cb, but the help text
        // here, so a template row made for one of the two does not suit the other.
        tpl_set("pref_value", lang_get(row.help));
        // Must follow the three assignments, because the next turn of the loop overwrites the
        // variables.
        tpl_show_cb();
    }
}

// Puts the whole source together in memory before the file is touched. The result is that of
// file_replace, so false means that the file was not written as wanted.
bool user_prefs_build_client_file() {
    const std::string path = "cl/pref_nums.c";
    std::string source = "/* The positions of the user preferences. Written by parlevosvr -clientprefs. */\n";
    // This is the number of positions, 320, not the number of rows. It matches the count of values
    // in the "prefs" line of user_hprintf_prefs, which includes the free positions.
    source += str_format("const int pref_count = %d;\n", user_prefs_count);
    // Takes every row, with or without a title, because the client needs the positions of values
    // that no page describes. The row page_size gives "const int pref_num_page_size = 40;". The
    // name becomes part of a C identifier, so a new one may hold only letters, digits and
    // underscores.
    for (const pref_row& row : user_prefs)
        source += str_format("const int pref_num_%s = %d;\n", row.name, row.position);
    // Comes before the write, because the file goes into the folder cl. Its result is not looked
    // at: what counts is whether file_replace succeeds.
    lib_mkdir(path);
    return file_replace(path, source);
}
