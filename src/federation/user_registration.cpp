#include "federation/user_registration.h"

#include "base/emsg.h"
#include "core/chan.h"
#include "core/kalto.h"
#include "federation/link_users.h"
#include "federation/slave.h"
#include "users/user_table.h"

namespace {

constexpr int registrations_per_step = 100;
constexpr size_t max_waiting_on_link = 5000;  // bytes

int next_to_register = 0;  // 0: the job is not running

}  // namespace

void user_register(const Uinf& u) {
    if (!uinfo_is_local(u)) return;
    dmsg("user_register(%d)\n", u.uid);
    slave_send_user_details(u);
}

void user_register_all_begin() {
    if (kalto_is_stand_alone()) return;
    next_to_register = 1;
    kalto_continue_begin();
}

bool user_register_all_continue() {
    const chan* link = next_to_register > 0 ? get_master_chan() : nullptr;
    // With a full link there is nothing to do: the loop may sleep, and asks again when some of it has gone.
    if (!link || chan_out_size(*link) > max_waiting_on_link) return false;
    const auto send_unconfirmed = [](Uinf& user) {
        if (!uinfo_getf(user, user_flag::master_ok)) user_register(user);
        return true;
    };
    next_to_register = user_for_each_local(send_unconfirmed, true, next_to_register, registrations_per_step);
    return true;
}

bool users_register(bool start) {
    std::optional<int> next_uid = 1;
    while (next_uid.value_or(0) != 0) next_uid = users_register_some(*next_uid);
    if (start) user_register_all_begin();
    return next_uid.has_value();
}

std::optional<int> users_register_some(int first_uid) {
    bool all_written = true;
    const auto mark = [&all_written](Uinf& user) {
        uinfo_setf(user, user_flag::master_ok, !kalto_isslave());
        all_written &= uinfo_save2(user);
        return true;
    };
    const int next_uid = user_for_each_local(mark, true, first_uid, registrations_per_step);
    return all_written ? std::optional(next_uid) : std::nullopt;
}
