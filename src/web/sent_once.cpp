#include "web/sent_once.h"

#include <algorithm>
#include <deque>
#include <utility>
#include <vector>

#include "web/cmd.h"
#include "web/form.h"
#include "web/request.h"

namespace {

constexpr size_t max_kept = 10'000;
constexpr int max_of_user = 100;  // since an answer may name many recipients
constexpr int look_again_s = 2;

struct sent_request {
    sent_mark mark;
    sent_answer answer;
};

std::deque<sent_request> latest;  // oldest first
std::vector<std::weak_ptr<const sent_mark>> under_way;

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
    if (const auto known = std::ranges::find(latest, mark, &sent_request::mark); known != latest.end()) {
        const sent_answer answer = known->answer;
        answer(c);
        return true;
    }
    if (!is_under_way(mark)) return false;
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
    const auto is_his = [&](const sent_request& each) {
        return each.mark.hid == mark.hid && each.mark.uid == mark.uid;
    };
    if (std::ranges::count_if(latest, is_his) >= max_of_user)
        latest.erase(std::ranges::find_if(latest, is_his));
    else if (latest.size() >= max_kept)
        latest.pop_front();
    latest.push_back({mark, std::move(answer)});
}
