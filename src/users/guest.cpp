#include "users/guest.h"

#include <algorithm>
#include <map>

#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/pgroups.h"
#include "users/user_create.h"
#include "users/user_dir.h"
#include "users/user_notices.h"
#include "users/user_prefs.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/request.h"

namespace {

constexpr std::string_view template_name = "guest";
constexpr int favoured_guests = 10;  // these are drawn first, and are each other's friends
constexpr int random_draws = 20;

std::map<int, time_t> handed_out;  // by user id; only since the start

std::string guest_name(int n) {
    return std::string(template_name) + std::to_string(n);
}

std::string guest_display(int n) {
    return str_format("%s %d", lang_get("Guest"), n);
}

// Null when the name is an ordinary user's, or the disk refuses.
Uinf* find_or_create(std::string_view name) {
    Uinf* account = uinfo_find_name(host_id(), name);
    if (!account) account = user_create2(name, true);
    return uinfo_is_guest(account) ? account : nullptr;
}

bool is_free(int n) {
    const Uinf* account = uinfo_find_name(host_id(), guest_name(n));
    return !account || (uinfo_is_guest(account) && !user_find_online(account->uid));
}

// 0 when all are taken.
int first_free() {
    for (int n = 1, last = ini_get_int(setting::guest_logins); n <= last; n++)
        if (is_free(n)) return n;
    return 0;
}

// By chance, so that a visitor is seldom taken for the one who has just left.
int any_free() {
    for (int draw = 0; draw < random_draws; draw++)
        if (const int n = 1 + lib_randn(std::min(ini_get_int(setting::guest_logins), favoured_guests)); is_free(n))
            return n;
    return first_free();
}

// The guest whose place somebody from that address can have, when all are taken.
loggedin_entry* who_gives_way(const std::string& newcomer) {
    std::vector<loggedin_entry*> guests;
    for (int n = 1, last = ini_get_int(setting::guest_logins); n <= last; n++) {
        const Uinf* account = uinfo_find_name(host_id(), guest_name(n));
        if (uinfo_is_guest(account))
            if (loggedin_entry* session = user_find_online(account->uid)) guests.push_back(session);
    }
    return loggedin_who_gives_way(
        guests, newcomer, [](const loggedin_entry& guest) { return user_notices.is_in_talk(guest.hid, guest.uid); });
}

std::vector<friend_entry> guest_friends(const Uinf& model) {
    std::vector<friend_entry> friends = user_friends_read(model.uid);
    for (int n = favoured_guests; n >= 1; n--)
        if (const Uinf* other = uinfo_find_name(host_id(), guest_name(n)); uinfo_is_guest(other))
            friends_list_add(friends, other->hid, other->uid, guest_display(n), cmd_full_username2(*other));
    return friends;
}

// False when something of the last guest may be left.
bool renew_files(const Uinf& model, const Uinf& account) {
    const int uid = account.uid;
    user_notices.guest_replaced(uid);
    // What the last one did in this very second is not the new one's.
    const bool has_just_left = !uinfo_getf2(account, user_flag2::is_never_logged_in) &&
                               uinfo_geti(account, user_int::last_online_real) >= time_now();
    handed_out[uid] = time_now() + has_just_left;
    if (!user_dir_delete(uid, user_dir_doom(uid))) return false;
    lib_mkdir(file_sub(uid));
    user_pref_cache_clear_one(uid);
    if (lib_exists(file_sub(model.uid)) && !lib_file_copy(file_sub(model.uid), file_sub(uid))) return false;
    return user_prefs_copy_defaults(uid) && user_friends_write(uid, guest_friends(model));
}

bool user_guest_copy(const Uinf& model, const Uinf& account, int n) {
    dmsg("user_guest_copy(%d)\n", n);
    Uinf fresh = account;
    uinfo_defaults2(fresh, false);
    uinfo_seti(fresh, user_int::update_num, uinfo_geti(account, user_int::update_num));
    uinfo_seti(fresh, user_int::birthday, 0);
    uinfo_sets(fresh, user_text::display, guest_display(n));
    uinfo_copy_permissions(model, fresh);
    uinfo_setf(fresh, user_flag::is_guest, true);
    uinfo_setf(fresh, user_flag::done_setup, true);
    uinfo_sets(fresh, user_text::pass, external_password);
    return renew_files(model, account) && uinfo_save(fresh, true);
}

login_result not_created() {
    return {.message = lang_get("Guest login failed - could not create guest account")};
}

login_result hand_out(const Uinf& model, int n) {
    if (!is_free(n)) return {.message = lang_get("Sorry - that guest is already logged in.")};
    dmsg("Choosing guest %d\n", n);
    Uinf* account = find_or_create(guest_name(n));
    if (account && user_guest_copy(model, *account, n)) return {.user = account};
    emsg("Can't create guest account (%s)\n", guest_name(n).c_str());
    return not_created();
}

refusal why_no_administrator(std::string_view password, chan& c) {
    if (!lib_ip_from_match(c.fd, ini_get(setting::admin_from)))
        return lang_stringf("Guest administration can't be performed from your ip address [%s]",
                            chan_remote_ip(c).c_str());
    if (secret_equal(password, ini_get(setting::guest_admin_password))) return {};
    pass_fail_add(pass_fail_origin(c), template_name);
    return lang_get("Guest administrator password wrong");
}

}  // namespace

int user_guest_num(std::string_view name) {
    return lib_stri_begins_with(name, template_name) ? lib_is_num(name.substr(template_name.size())) : -1;
}

bool user_is_guest(std::string_view name) {
    return user_guest_num(name) > 0 || equal_nocase(name, template_name) ||
           lang_for_each2([&](int) { return equal_nocase(name, lang_get("Guest")); });
}

const Uinf* user_guest_template() {
    return user_first_local_uid() > 0 ? find_or_create(template_name) : nullptr;
}

bool user_had_account(int hid, int uid, time_t then) {
    if (hid != host_id() || !uinfo_is_guest(uinfo_find(hid, uid))) return true;
    const auto known = handed_out.find(uid);
    return then >= (known == handed_out.end() ? kalto_startup_time() : known->second);
}

bool user_guest_choose_test() {
    const Uinf* model = uinfo_find_name(host_id(), template_name);
    if (user_first_local_uid() <= 0 || (model && !uinfo_is_guest(model))) return false;
    return first_free() > 0 || (cmd_cur_chan() && who_gives_way(pass_fail_address(*cmd_cur_chan())));
}

login_result user_guest_login(std::string_view name, std::string_view password, chan& c) {
    if (user_first_local_uid() < 0)
        return {.message = "Must create administrator (first user created) before using guest accounts"};
    if (refusal why = user_pass_failed_recently(c, template_name)) return {.message = *why};
    const bool administrator = !password.empty();
    if (refusal why = administrator ? why_no_administrator(password, c) : std::nullopt) return {.message = *why};

    Uinf* model = find_or_create(template_name);
    if (!model) {
        emsg("Failed to create administrator guest account\n");
        return not_created();
    }
    const int wanted = user_guest_num(name);
    if (administrator) return wanted < 1 ? login_result{.user = model} : hand_out(*model, wanted);
    int n = wanted < 1 ? any_free() : wanted;
    if (loggedin_entry* other = n < 1 ? who_gives_way(pass_fail_address(c)) : nullptr) {
        loggedin_put_out(*other);
        n = any_free();
    }
    if (n < 1 || n > ini_get_int(setting::guest_logins))
        return {.message = lang_get("Too many guests are logged in. Try again later")};
    return hand_out(*model, n);
}
