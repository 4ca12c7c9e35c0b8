#include "users/remote_users.h"

#include <map>

#include "base/lib_time.h"
#include "core/ini.h"
#include "users/loggedin.h"
#include "users/uinfo.h"

namespace {

constexpr int confirmed_for_s = 120;

struct remote_user {
    Uinf user;
    int token = 0;
    uint32_t address = 0;  // as lib_ip_to_int gives it
    std::string forwarded_for = {};
    time_t last_used = 0, confirmed = 0;
    page_note note = {};
};

std::map<std::pair<int, int>, remote_user> visitors;  // by host id and user id

remote_user* find_visitor(int hid, int uid) {
    const auto found = visitors.find({hid, uid});
    return found == visitors.end() ? nullptr : &found->second;
}

}  // namespace

Uinf& remote_user_set(const Uinf& user, int token, uint32_t address, std::string_view forwarded_for) {
    remote_user& kept = visitors[{user.hid, user.uid}];
    if (kept.token != 0 && kept.token != token) user_clear_chan_inf(kept.user);
    const time_t now = time_now();
    page_note note = kept.token == token ? std::move(kept.note) : page_note{};
    kept = {user, token, address, std::string(forwarded_for), now, now, std::move(note)};
    return kept.user;
}

Uinf* remote_user_get(int hid, int uid, int token) {
    remote_user* kept = find_visitor(hid, uid);
    if (!kept || kept->token != token) return nullptr;
    kept->last_used = time_now();
    return &kept->user;
}

bool remote_user_is_from(int hid, int uid, uint32_t address, std::string_view forwarded_for) {
    const remote_user* kept = find_visitor(hid, uid);
    return kept && kept->address == address && kept->forwarded_for == forwarded_for;
}

bool remote_user_is_due(int hid, int uid) {
    const remote_user* kept = find_visitor(hid, uid);
    return !kept || time_now() >= kept->confirmed + confirmed_for_s;
}

void remote_user_forget(int hid, int uid) {
    const auto found = visitors.find({hid, uid});
    if (found == visitors.end()) return;
    user_clear_chan_inf(found->second.user);
    visitors.erase(found);
}

Uinf* remote_user_get2(int hid, int uid) {
    remote_user* kept = find_visitor(hid, uid);
    return kept ? &kept->user : nullptr;
}

page_note* remote_user_note(int hid, int uid) {
    remote_user* kept = find_visitor(hid, uid);
    return kept ? &kept->note : nullptr;
}

void remote_users_expire() {
    imsg("remote_users_expire()\n");
    const time_t oldest = time_now() - ini_get_time(setting::relogin_expire) / 2;
    std::erase_if(visitors, [oldest](const auto& each) {
        const Uinf& user = each.second.user;
        if (each.second.last_used >= oldest) return false;
        imsg("expiring user %d:%d:%s\n", user.hid, user.uid, uinfo_display(user).c_str());
        user_clear_chan_inf(user);
        return true;
    });
    imsg("remote_users_expire() done\n");
}

void remote_user_free() {
    for (const auto& [id, kept] : visitors) user_clear_chan_inf(kept.user);
    visitors.clear();
}
