/*
 * Remembers, per sender and mark, how a request was answered, and which requests are still being
 * carried out. A handler asks sent_already first and does its work only on false. It then ends
 * with sent_reply, or, when the work outlasts it, holds the result of sent_begin and calls
 * sent_remember on success. Mark 0 passes through all of this without a trace.
 */
#include "web/sent_once.h"

#include <algorithm>
#include <list>
#include <map>
#include <utility>
#include <vector>

#include "web/cmd.h"
#include "web/form.h"
#include "web/request.h"

namespace {

constexpr size_t max_kept = 10'000;
constexpr size_t max_of_user = 100;  // since an answer may name many recipients
constexpr int look_again_s = 2;

struct sent_request {
    sent_mark mark;
    sent_answer answer;
};

using sender = std::pair<int, int>;  // his server's host id, and his own

// Both oldest first. Each line of a room looks for its mark, so only its sender's are gone through.
std::list<sent_request> latest;
// Points into `latest`, whose iterators stay valid while other entries come and go. An entry must
// enter and leave both together.
std::multimap<sender, std::list<sent_request>::iterator> latest_of;

std::vector<std::weak_ptr<const sent_mark>> under_way;

sender sender_of(const sent_mark& mark) {
    return {mark.hid, mark.uid};
}

const sent_request* find_sent(const sent_mark& mark) {
    const auto [first, last] = latest_of.equal_range(sender_of(mark));
    const auto found = std::find_if(first, last, [&](const auto& each) { return each.second->mark == mark; });
    return found == last ? nullptr : &*found->second;
}

// The sender must have an entry. Equal keys keep their order of insertion, so the lower bound is
// his oldest.
void forget_first_of(const sender& who) {
    const auto first = latest_of.lower_bound(who);
    latest.erase(first->second);
    latest_of.erase(first);
}

bool is_under_way(const sent_mark& mark) {
    return std::ranges::any_of(under_way, [&](const std::weak_ptr<const sent_mark>& each) {
        const std::shared_ptr<const sent_mark> begun = each.lock();
        return begun && *begun == mark;
    });
}

}  // namespace

sent_mark sent_mark_of_request() {
    return {cur.user.hid, cur.user.uid, form_find_int("mark")};
}

bool sent_already(chan& c, void (*handler)(chan&)) {
    const sent_mark mark = sent_mark_of_request();
    if (mark.number == 0) return false;
    if (const sent_request* known = find_sent(mark)) {
        // Copied, so that the function outlives its entry, should that be forgotten while it runs.
        const sent_answer answer = known->answer;
        answer(c);
        return true;
    }
    if (!is_under_way(mark)) return false;
    // The handler runs from its start and so asks here again. By then it finds the answer, or the
    // first try has ended without one and this one does the work.
    wait_park(c, look_again_s, 0, "", [&c, handler](const wait_answer&) { handler(c); });
    return true;
}

void sent_reply(chan& c, const sent_answer& answer) {
    sent_remember(sent_mark_of_request(), answer);
    answer(c);
}

std::shared_ptr<const sent_mark> sent_begin() {
    const sent_mark mark = sent_mark_of_request();
    if (mark.number == 0) return nullptr;
    const auto begun = std::make_shared<const sent_mark>(mark);
    std::erase_if(under_way, [](const auto& each) { return each.expired(); });
    under_way.push_back(begun);
    return begun;
}

void sent_remember(const sent_mark& mark, sent_answer answer) {
    if (mark.number == 0) return;
    const sender who = sender_of(mark);
    // A sender with 100 entries gives up his own oldest, even when the table is full, so he
    // displaces nobody else's. Otherwise the 10,001st entry displaces the oldest of all, which is
    // also the first of its sender. Either way one goes for one that comes.
    if (latest_of.count(who) >= max_of_user)
        forget_first_of(who);
    else if (latest.size() >= max_kept)
        forget_first_of(sender_of(latest.front().mark));
    latest_of.emplace(who, latest.insert(latest.end(), {mark, std::move(answer)}));
}
