#include "outbox/mail_room.h"

#include <algorithm>
#include <map>
#include <memory>
#include <unordered_map>
#include <utility>

#include "base/lib_file.h"
#include "core/chan_share.h"
#include "core/ini.h"
#include "outbox/email_queue.h"
#include "web/lang.h"

namespace {

constexpr int64_t megabyte = 1 << 20;
constexpr int64_t most_waiting_bytes = 4096 * megabyte;
constexpr int share_of_one = 10, share_of_address = 3;  // of what is left, that part
constexpr int64_t header_bytes = 2000;
constexpr int64_t base64_line_bytes = 62, base64_line_holds = 45;

struct charge {
    int payer;
    std::shared_ptr<chan_caller> address;  // null: nobody's
    int64_t bytes;
};
using charges = std::map<int64_t, charge>;  // by the offsets of the records

charges in_queue, in_later;
std::unordered_map<int, int64_t> taken;  // by payer
std::unordered_map<std::shared_ptr<chan_caller>, int64_t> taken_from;

void give_back(auto& all, const auto& whose, int64_t bytes) {
    const auto his = all.find(whose);
    if ((his->second -= bytes) <= 0) all.erase(his);
}

int64_t taken_by(const auto& all, const auto& whose) {
    const auto his = all.find(whose);
    return his == all.end() ? 0 : his->second;
}

// A record that has been handled keeps its place until the queue's file goes, and one that steps back is written again.
int64_t bytes_left() {
    const int64_t waiting = email_queue_bytes();
    const int free_mb = lib_disk_free_mb();
    if (free_mb < 0) return most_waiting_bytes - waiting;
    const int64_t spare = std::max<int64_t>(free_mb * megabyte - ini_get_bytes64(setting::min_free_disk_space), 0);
    return std::min((spare + waiting) / 2, most_waiting_bytes) - waiting;
}

}  // namespace

refusal mail_room_check(int payer, int64_t bytes) {
    if (payer == system_pays) return {};
    const std::shared_ptr<chan_caller> address = chan_payer();
    const int64_t left = bytes_left();
    if (taken_by(taken, payer) + bytes <= left / share_of_one &&
        (!address || taken_by(taken_from, address) + bytes <= left / share_of_address))
        return {};
    return lang_get("Too much mail is waiting to be sent. Send less, or try again later");
}

int64_t mail_room_bytes(int64_t text, int64_t files) {
    return header_bytes + text + files / base64_line_holds * base64_line_bytes;
}

void mail_room_take(int payer, int64_t record, int64_t bytes) {
    if (payer == system_pays) return;
    const std::shared_ptr<chan_caller> address = chan_payer();
    in_queue[record] = {payer, address, bytes};
    taken[payer] += bytes;
    taken_from[address] += bytes;
}

void mail_room_step_back(int64_t record, int64_t later_record) {
    const auto found = in_queue.find(record);
    if (found == in_queue.end()) return;
    in_later[later_record] = found->second;
    in_queue.erase(found);
}

void mail_room_take_up_later() {
    mail_room_free_all();
    in_queue = std::exchange(in_later, {});
}

void mail_room_free(int64_t upto) {
    while (!in_queue.empty() && in_queue.begin()->first < upto) {
        const charge& gone = in_queue.begin()->second;
        give_back(taken, gone.payer, gone.bytes);
        give_back(taken_from, gone.address, gone.bytes);
        in_queue.erase(in_queue.begin());
    }
}

void mail_room_free_all() {
    mail_room_free(INT64_MAX);
}
