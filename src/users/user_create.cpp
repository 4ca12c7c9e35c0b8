#include "users/user_create.h"

#include "base/dlib.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/ini.h"
#include "core/tollmere.h"
#include "core/vars.h"
#include "users/ex_auth.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/pgroups.h"
#include "users/user_fields.h"
#include "users/user_login.h"
#include "users/user_notices.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr size_t max_friends_of_all = 100;
constexpr int max_users_visited = 1000;  // by what happens in passing, at a sign-up or a reload
constexpr int max_users_befriended = 10'000;
constexpr size_t max_email_bytes = 200;
constexpr int first_friend_data_client = 2108;  // 2.1h

std::vector<int> friends_of_all;
std::optional<std::string> known_admin_label;  // the setting append_admin_status_text at the last load

template <typename Visit>
void for_first_users(int count, Visit visit) {
    const auto counted = [&](Uinf& user) {
        visit(user);
        return true;
    };
    user_for_each_local(counted, false, 1, count);
}

std::vector<const Uinf*> existing_friends_of_all() {
    std::vector<const Uinf*> users;
    for (const int uid : friends_of_all)
        if (const Uinf* user = uinfo_find(host_id(), uid)) users.push_back(user);
    return users;
}

// Nothing when the settings make none.
std::optional<std::string> address_for(const std::string& name) {
    if (ini_authent_uses_full_email_address()) return ext_auth_translate_name(name, true);
    const std::string& added = ini_get(setting::email_add);
    if (added == "0") return "";
    if (added == "1") return name;
    if (!added.empty()) return name + added;
    if (ini_def(setting::auth_pop_host)) return name + "@" + ini_get(setting::auth_pop_host);
    return {};
}

std::string display_for(std::string_view name) {
    std::string display(ini_authent_uses_full_email_address() ? str_until(name, "-") : name);
    if (!display.empty() && ini_true(setting::uppercase_first_display_char)) display[0] = ascii_upper(display[0]);
    return display;
}

// The new user's own list. Those who want every newcomer on theirs get him on the way.
std::vector<friend_entry> make_first_friends(const Uinf& user) {
    std::vector<friend_entry> friends;
    const auto add = [&](const Uinf& other) {
        friends_list_add(friends, other.hid, other.uid, uinfo_display(other), cmd_full_username2(other));
    };
    const bool everybody = user_add_all_friends();
    if (!everybody) {
        if (ini_true(setting::user_add_self_friend)) add(user);
        for (const Uinf* other : existing_friends_of_all()) add(*other);
    }
    if (!user_can_add_all_friends()) return friends;
    for_first_users(max_users_visited, [&](const Uinf& other) {
        if (uinfo_is_guest(other) || !user_can_communicate_with(user.uid, other.uid)) return;
        if (!users_in_same_domain(user, other)) return;
        if (everybody) add(other);
        if (other.uid != user.uid && user_value_true(other.uid, "all_users_friends"))
            user_add_friend_do_one(other, user);
    });
    return friends;
}

}  // namespace

int user_next_uid() {
    vars.last_uid++;
    if (!vars_save()) {
        vars.last_uid--;
        return 0;
    }
    if (user_first_local_uid() < 0 && ini_authent_tollmere_defaults())
        wmsg("Giving first user-id(%d) admin rights\n", vars.last_uid);
    return vars.last_uid;
}

Uinf* user_create3(std::string_view name, std::string_view password, bool guest, bool invited) {
    const std::string lower = str_lower(name);
    Uinf named;
    uinfo_sets(named, user_text::user, lower);
    if (lower.empty() || uinfo_user(named) != lower || uinfo_find_name(host_id(), lower)) return nullptr;

    Uinf user = uinfo_new_user();
    if (invited) {
        uinfo_seti(user, user_int::permissions, default_create_invite_pgroup());
        uinfo_setf2(user, user_flag2::internal_auth_user, true);
    }
    gmsg({log_id::users, log_id::actions}, "Creating new user [%d:%s]\n", user.uid, lower.c_str());
    uinfo_sets(user, user_text::user, lower);
    uinfo_sets(user, user_text::pass, password);
    user.pass_changed = !invited;  // an external authentication program is told it, unless it is external_password
    uinfo_seti(user, user_int::gender, 0);
    if (const auto address = address_for(lower)) uinfo_sets(user, user_text::email, *address);
    uinfo_sets(user, user_text::display, display_for(lower));
    user_begin_full_name(user);
    uinfo_setf(user, user_flag::is_guest, guest);
    if (user.uid > 0 && uinfo_save(user, true)) return uinfo_find(user.hid, user.uid);
    imsg("Could not save new user\n");
    return nullptr;
}

void user_begin_full_name(Uinf& user) {
    if (u_info_str[int(user_text::name)].usage == field_usage::unused) return;
    uinfo_sets(user, user_text::name, uinfo_display(user));
    user.flags2 &= ~full_name_is_given;
}

void user_keep_full_name(Uinf& user, const Uinf& before, bool is_given) {
    const bool follows = !(before.flags2 & full_name_is_given) && uinfo_name(before) == uinfo_display(before);
    if (follows && !is_given)
        uinfo_sets(user, user_text::name, uinfo_display(user));
    else if (uinfo_name(user) == uinfo_display(user))
        user.flags2 |= full_name_is_given;
}

Uinf* user_create2(std::string_view name, bool guest) {
    return user_create3(name, external_password, guest, false);
}

Uinf* user_create(std::string_view name) {
    return user_create2(name, false);
}

void user_create_finish(const Uinf& user) {
    if (user.uid == vars.first_uid) user_add_to_all_friends_init();
    dmsg("creating friends (%d,%s)\n", user.uid, uinfo_display(user).c_str());
    lib_mkdir(file_sub(user.uid));
    // The account is good without these two, which have logged why they failed.
    if (!user_friends_write(user.uid, make_first_friends(user)) || !user_prefs_copy_defaults(user.uid))
        wmsg("User %d starts without his first friends or preferences\n", user.uid);
    user_notices.created(user.uid);
}

// ---- The users of the setting friends_of_all_users

void user_add_to_all_friends_init() {
    friends_of_all.clear();
    for (const std::string& name : token_split(ini_get(setting::friends_of_all_users), " ,\t")) {
        const Uinf* user = name == "first_user" ? uinfo_find(host_id(), vars.first_uid) : user_find_login(name);
        if (user && friends_of_all.size() < max_friends_of_all) friends_of_all.push_back(user->uid);
    }
    const std::string& label = ini_get(setting::append_admin_status_text);
    if (known_admin_label && *known_admin_label != label)
        for_first_users(max_users_visited, [](const Uinf& user) {
            if (uinfo_isroot(user)) user_state_get_and_tell(user.hid, user.uid);
        });
    known_admin_label = label;
}

turn_work user_friends_of_all_do(const std::shared_ptr<int>& visited) {
    return [visited, next_uid = 1](const turn& now) mutable {
        const std::vector<const Uinf*> friends = existing_friends_of_all();
        const auto befriend = [&](const Uinf& user) {
            for (const Uinf* each : friends) user_add_friend_do_one(user, *each);
            return ++*visited == max_users_befriended || now.is_over();
        };
        next_uid = user_for_each_local(befriend, false, next_uid, 1);
        return next_uid > 0 && *visited < max_users_befriended;
    };
}

std::string user_friends_of_all_list() {
    std::vector<std::string> names;
    for (const Uinf* user : existing_friends_of_all()) names.push_back(uinfo_display(user));
    return str_join(names, ", ");
}

bool user_can_add_all_friends() {
    return user_num_local() < ini_get_int(setting::user_max_add_all_friends);
}

bool user_add_all_friends() {
    return user_can_add_all_friends() && equal_nocase(user_value_get_default("all_users_friends"), "true");
}

// ---- Adding a friend

bool user_add_friend(int hid, int uid, int friend_hid, int friend_uid, std::string_view display,
                     std::string_view full_name) {
    if (hid != host_id()) return false;
    friends_batch batch = user_add_friends_begin(uid);
    user_add_friends_do_one(batch, friend_hid, friend_uid, display, full_name);
    return user_add_friends_end(batch);
}

bool user_add_friend_do_one(const Uinf& user, const Uinf& new_friend) {
    return user_add_friend(user.hid, user.uid, new_friend.hid, new_friend.uid, uinfo_display(new_friend),
                           cmd_full_username2(new_friend));
}

void user_add_friend_xmsg(int hid, int uid, int friend_hid, int friend_uid, std::string_view display,
                          std::string_view full_name) {
    const loggedin_entry* session = loggedin_user_find(hid, uid);
    if (!session || session->client_version == 0) return;
    user_xmsg_add(hid, uid, "new_friend",
                  session->client_version >= first_friend_data_client
                      ? cmd_friend_data_msg2(friend_hid, friend_uid, display, full_name, session->client_version)
                      : str_format("%d:%d:%s", friend_hid, friend_uid, lib_string_encode(display).c_str()));
}

// ---- Single facts about a user

const std::string& user_value(int hid, int uid, user_text field) {
    return uinfo_gets(uinfo_find(hid, uid, true), field);
}

std::string user_email(int hid, int uid) {
    return stringwidth(user_value(hid, uid, user_text::email), max_email_bytes);
}

const std::string& user_display(int hid, int uid) {
    return user_value(hid, uid, user_text::display);
}

user_result user_exists(std::string_view name) {
    if (uinfo_find_name(host_id(), name)) return {.ok = true};
    return {.text = lang_get("No such user")};
}

bool user_can_broadcast(int uid) {
    const Uinf* user = uinfo_find(host_id(), uid);
    return user && uinfo_get_pflag(user, user_flag::broadcast);
}

int user_get_lang_num(std::string_view name) {
    return lang_get_num(uinfo_gets(uinfo_find_name(host_id(), name), user_text::language));
}
