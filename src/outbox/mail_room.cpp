#include "outbox/mail_room.h"

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <utility>

#include "base/lib_file.h"
#include "core/chan_share.h"
#include "core/ini.h"
#include "outbox/email_queue.h"
#include "web/lang.h"

namespace {

constexpr int64_t megabyte = 1 << 20;
// One that waits takes memory too, so on a large disk a small one counts as that part of the room.
constexpr int64_t most_waiting_mails = 1'000'000;
constexpr int share_of_one = 4, share_of_address = 2;  // of what others leave, that part
constexpr int64_t header_bytes = 2000;
constexpr int64_t base64_line_bytes = 62, base64_line_holds = 45;
constexpr int found_at_start = INT32_MAX;  // as a payer
// After a mail its sender lets pass that many turns, and his address one: however many accounts it has, they count as
// four senders.
constexpr int64_t sender_pauses = 4, address_pauses = 1;

struct charge {
    int payer;
    std::shared_ptr<chan_caller> address;  // null: nobody's
    int64_t bytes;
    int64_t turn = 0;
};
using charges = std::map<int64_t, charge>;  // by the offsets of the records

charges in_queue, in_later;
std::unordered_map<int, int64_t> taken;  // by payer
std::unordered_map<std::shared_ptr<chan_caller>, int64_t> taken_from;

std::set<std::pair<int64_t, int64_t>> turns;  // of the records in the queue
int64_t turn_now = 0;
std::unordered_map<int, int64_t> next_turn;  // by payer
std::unordered_map<std::shared_ptr<chan_caller>, int64_t> next_turn_from;

void give_back(auto& all, const auto& whose, int64_t bytes) {
    const auto his = all.find(whose);
    if (his != all.end() && (his->second -= bytes) <= 0) all.erase(his);
}

int64_t take_turn(auto& all, const auto& whose, int64_t pause) {
    int64_t& next = all[whose];
    const int64_t turn = std::max(next, turn_now);
    next = turn + pause;
    return turn;
}

void line_up(int64_t record, charge its) {
    its.turn = turn_now;
    if (its.payer != system_pays) its.turn = take_turn(next_turn, its.payer, sender_pauses);
    if (its.address) its.turn = std::max(its.turn, take_turn(next_turn_from, its.address, address_pauses));
    turns.emplace(its.turn, record);
    in_queue[record] = std::move(its);
}

int64_t counted_bytes(int64_t bytes) {
    const int64_t waiting = email_queue_bytes();
    return std::max(bytes, (mail_room_left(waiting) + waiting) / most_waiting_mails);
}

int64_t taken_by(const auto& all, const auto& whose) {
    const auto his = all.find(whose);
    return his == all.end() ? 0 : his->second;
}

}  // namespace

// A record that has been handled keeps its place until the queue's file goes, and one that steps back is written again.
int64_t mail_room_left(int64_t waiting) {
    const int free_mb = lib_disk_free_mb();
    if (free_mb < 0) return megabyte * megabyte;  // unknown, and then nothing else is refused for it either
    const int64_t spare = std::max<int64_t>(free_mb * megabyte - ini_get_bytes64(setting::min_free_disk_space), 0);
    return (spare + waiting) / 2 - waiting;
}

refusal mail_room_check(int payer, int64_t bytes) {
    if (payer == system_pays) return {};
    const std::shared_ptr<chan_caller> address = chan_payer();
    const int64_t waiting = email_queue_bytes(), left = mail_room_left(waiting);
    // What he has taken already counts as room of his, so that the last copy is measured as the first.
    const auto fits = [&](int64_t his, int share) { return his + bytes <= (left + his) / share; };
    if (fits(taken_by(taken, payer), share_of_one) &&
        (!address || fits(taken_by(taken_from, address), share_of_address)))
        return {};
    if (bytes > (left + waiting) / share_of_one)
        return lang_get("That is too much mail at once. Send smaller files, or write to fewer people at a time.");
    return lang_get("Too much mail is waiting to be sent. Send less, or try again later");
}

int64_t mail_room_bytes(int64_t text, int64_t files) {
    return counted_bytes(header_bytes + text + files / base64_line_holds * base64_line_bytes);
}

void mail_room_take(int payer, int64_t record, int64_t bytes) {
    const std::shared_ptr<chan_caller> address = chan_payer();
    if (payer == system_pays) return line_up(record, {payer, address, 0});
    bytes = counted_bytes(bytes);
    line_up(record, {payer, address, bytes});
    taken[payer] += bytes;
    taken_from[address] += bytes;
}

void mail_room_step_back(int64_t record, int64_t later_record) {
    const auto found = in_queue.find(record);
    if (found == in_queue.end()) return;
    turns.erase({found->second.turn, record});
    in_later[later_record] = std::move(found->second);
    in_queue.erase(found);
}

void mail_room_take_up_later() {
    mail_room_free_all();
    for (auto& [record, its] : std::exchange(in_later, {})) line_up(record, std::move(its));
}

void mail_room_free(int64_t upto, int64_t from) {
    for (auto each = in_queue.lower_bound(from); each != in_queue.end() && each->first < upto;) {
        const charge& gone = each->second;
        give_back(taken, gone.payer, gone.bytes);
        give_back(taken_from, gone.address, gone.bytes);
        turns.erase({gone.turn, each->first});
        each = in_queue.erase(each);
    }
}

void mail_room_free_all() {
    mail_room_free(INT64_MAX);
    turn_now = 0;
    next_turn.clear();
    next_turn_from.clear();
}

int64_t mail_room_next(int64_t first) {
    if (!in_queue.contains(first)) line_up(first, {found_at_start, nullptr, 0});
    turn_now = turns.begin()->first;
    return turns.begin()->second;
}
