// The fields as they are built in. A row's position is the number under which users.dat stores the field.
#include "users/user_fields.h"

namespace {

using enum field_usage;
using enum field_change;
using enum field_input;

constexpr bool shown = true, hidden = false;  // to other users and servers
constexpr bool from_group = true;

// name, public, max_len, usage, change, is_options, pgroup
// clang-format off
const std::array<user_field_def, user_text_count> built_in_texts = {{
    {"user",             shown,  50,    required, fixed,  text},
    {"pass",             hidden, 50,    required, user,   text},
    {"email",            shown,  100,   optional, user,   text},
    {"name",             shown,  100,   optional, user,   text},
    {"display",          shown,  50,    required, user,   text},
    {"hello",            shown,  1000,  optional, user,   text},
    {"country",          shown,  100,   optional, user,   text},
    {"city",             shown,  100,   optional, user,   text},
    {"quota",            hidden, 50,    optional, admin,  text,   from_group},
    {"phone",            shown,  50,    optional, user,   text},
    {"fax",              shown,  50,    unused,   user,   text},
    {"address",          shown,  50,    unused,   user,   text},
    {"state",            shown,  50,    unused,   user,   text},
    {"zip_code",         shown,  50,    unused,   user,   text},
    {"email_home",       shown,  50,    unused,   user,   text},
    {"phone_home",       shown,  50,    unused,   user,   text},
    {"fax_home",         shown,  50,    unused,   user,   text},
    {"custom0",          hidden, 50,    unused,   user,   text},
    {"custom1",          hidden, 50,    unused,   user,   text},
    {"custom2",          hidden, 50,    unused,   user,   text},
    {"custom3",          hidden, 50,    unused,   user,   text},
    {"custom4",          hidden, 50,    unused,   user,   text},
    {"custom5",          hidden, 50,    unused,   user,   text},
    {"custom6",          hidden, 50,    unused,   user,   text},
    {"custom7",          hidden, 50,    unused,   user,   text},
    {"custom8",          hidden, 50,    unused,   user,   text},
    {"custom9",          shown,  50,    optional, user,   text},
    {"language",         shown,  100,   optional, user,   choice},
    {"last_ip",          hidden, 50,    optional, server, text},
    {"status_message",   shown,  50,    optional, server, text},
    {"certificate",      shown,  10000, optional, server, text},
    {"communicate_with", hidden, 1000,  optional, server, text},
}};

const std::array<user_field_def, user_int_count> built_in_ints = {{
    {"birthday",           shown,  0, optional, user,   text},
    {"update_num",         shown,  0, required, server, text},
    {"gender",             shown,  0, optional, user,   choice},
    {"last_online",        shown,  0, required, server, text},
    {"details_visible",    hidden, 0, optional, user,   choice},
    {"messages_from",      hidden, 0, optional, user,   choice},
    {"permissions",        hidden, 0, optional, admin,  pgroup},
    {"file_quota_used",    hidden, 0, required, server, text},
    {"last_used",          shown,  0, required, server, text},
    {"template_set",       shown,  0, required, server, text},
    {"ads_seen",           hidden, 0, optional, server, text},
    {"ads_clicked",        hidden, 0, optional, server, text},
    {"last_ad_clicked_at", hidden, 0, optional, server, text},
    {"time_diff",          shown,  0, optional, server, text},
    {"last_online_real",   hidden, 0, required, server, text},
    {"show_features",      hidden, 0, optional, server, text},
    {"total_posts",        hidden, 0, optional, server, text},
    {"total_posts_rated",  hidden, 0, optional, server, text},
    {"total_rating_value", hidden, 0, optional, server, text},
    {"total_rating_count", hidden, 0, optional, server, text},
}};

const std::array<user_field_def, user_flag_count> built_in_flags = {{
    {"f_anychat",                  shown, 0, unused,   never_shown, flag},
    {"f_students",                 shown, 0, unused,   never_shown, flag},
    {"f_20plus",                   shown, 0, unused,   never_shown, flag},
    {"f_30plus",                   shown, 0, unused,   never_shown, flag},
    {"f_40plus",                   shown, 0, unused,   never_shown, flag},
    {"f_50plus",                   shown, 0, unused,   never_shown, flag},
    {"f_child",                    shown, 0, unused,   never_shown, flag},
    {"f_create_chats",             shown, 0, optional, admin,       flag, from_group},
    {"f_create_groups",            shown, 0, optional, admin,       flag, from_group},
    {"f_root",                     shown, 0, optional, admin,       flag, from_group},
    {"f_master_ok",                shown, 0, optional, server,      flag},
    {"f_deleted",                  shown, 0, optional, server,      flag},
    {"f_broadcast",                shown, 0, optional, admin,       flag, from_group},
    {"f_create_global_groups",     shown, 0, optional, admin,       flag, from_group},
    {"f_create_global_chats",      shown, 0, optional, admin,       flag, from_group},
    {"f_can_modify_account",       shown, 0, optional, admin,       flag, from_group},
    {"f_local_visible",            shown, 0, optional, user,        flag},
    {"f_done_setup",               shown, 0, optional, server,      flag},
    {"f_banned",                   shown, 0, optional, admin,       flag},
    {"f_default",                  shown, 0, optional, server,      flag},
    {"f_create_ugroups",           shown, 0, optional, admin,       flag, from_group},
    {"f_ugroups_others_find",      shown, 0, optional, admin,       flag, from_group},
    {"f_ugroups_all_others_find",  shown, 0, optional, admin,       flag, from_group},
    {"f_ugroups_others_see",       shown, 0, optional, admin,       flag, from_group},
    {"f_is_guest",                 shown, 0, optional, server,      flag},
    {"f_is_exempt",                shown, 0, optional, admin,       flag, from_group},
    {"f_delete_articles",          shown, 0, optional, admin,       flag, from_group},
    {"f_prevent_posting",          shown, 0, optional, admin,       flag, from_group},
    {"f_modify_every_group",       shown, 0, optional, admin,       flag, from_group},
    {"f_modify_every_group_users", shown, 0, optional, admin,       flag, from_group},
}};

const std::array<user_field_def, user_flag2_count> built_in_flags2 = {{
    {"f_internal_auth_user",       shown, 0, optional, server, flag},
    {"f_invite_create_accounts",   shown, 0, optional, admin,  flag, from_group},
    {"f_is_cached",                shown, 0, optional, server, flag},
    {"f_is_never_logged_in",       shown, 0, optional, server, flag},
    {"f_disable_jabber",           shown, 0, optional, admin,  flag, from_group},
    {"f_disable_chat_rooms",       shown, 0, optional, admin,  flag, from_group},
    {"f_disable_discussions",      shown, 0, optional, admin,  flag, from_group},
    {"f_disable_user_groups",      shown, 0, optional, admin,  flag, from_group},
    {"f_disable_instant_messages", shown, 0, optional, admin,  flag, from_group},
    {"f_disable_todo_feature",     shown, 0, optional, admin,  flag, from_group},
    {"f_move_articles",            shown, 0, optional, admin,  flag, from_group},
}};
// clang-format on

}  // namespace

std::array<user_field_def, user_text_count> u_info_str = built_in_texts;
std::array<user_field_def, user_int_count> u_info_int = built_in_ints;
std::array<user_field_def, user_flag_count> u_info_flags = built_in_flags;
std::array<user_field_def, user_flag2_count> u_info_flags2 = built_in_flags2;

void user_fields_free() {
    u_info_str = built_in_texts;
    u_info_int = built_in_ints;
    u_info_flags = built_in_flags;
    u_info_flags2 = built_in_flags2;
}
