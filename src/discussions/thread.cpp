#include "discussions/thread.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/emsg.h"
#include "web/lang.h"

namespace {

constexpr size_t label_max = 99;

bool starts_thread(const idx_item& item) {
    return item.reply_to < 1 || item.original < 1;
}

void make_starter(idx_item& item) {
    item.reply_to = item.original = -1;
}

std::unordered_set<int> numbers_in(const thread_list& list) {
    std::unordered_set<int> numbers;
    for (const thread_node& node : list) numbers.insert({node.item.number, node.item.alias});
    return numbers;
}

// The first reply whose root is missing stands for it; one whose parent is missing hangs under the root.
void relink_orphans(thread_list& list) {
    std::unordered_set<int> listed = numbers_in(list);
    for (thread_node& node : list) {
        idx_item& item = node.item;
        if (starts_thread(item)) {
            make_starter(item);
        } else if (listed.insert(item.original).second) {
            item.alias = item.original;
            make_starter(item);
        } else if (!listed.contains(item.reply_to)) {
            item.reply_to = item.original;
        }
    }
}

void add_placeholders(thread_list& list) {
    std::unordered_set<int> listed = numbers_in(list);
    const auto supply = [&](int number, int root) {
        if (!listed.insert(number).second) return;
        thread_node& node = list.emplace_back();
        node.item.number = number;
        node.item.reply_to = node.item.original = root;
        node.item.from = node.item.subject = lang_get("Item has expired or been deleted");
        node.thread_id = item_thread_id(node.item);
        node.read = true;  // there is nothing to read
    };
    for (size_t i = 0; i < list.size(); i++) {  // which grows meanwhile
        idx_item& item = list[i].item;
        if (starts_thread(item)) {
            make_starter(item);
            continue;
        }
        supply(item.original, 0);
        supply(item.reply_to, item.original);
    }
}

class placing {
public:
    explicit placing(thread_list& list) : list_(list) {
        for (size_t i = 0; i < list.size(); i++)
            if (list[i].item.reply_to > 0) replies_to_[list[i].item.reply_to].push_back(i);
    }

    // Depth first, with a stack of its own: a thread may be as deep as the list is long.
    void place_thread(size_t starter) {
        std::vector<step> to_do{{starter, no_parent}};
        while (!to_do.empty()) {
            const step next = to_do.back();
            to_do.pop_back();
            if (!place(next)) continue;
            const std::vector<size_t> replies = replies_of(list_[next.node].item);
            for (auto reply = replies.rbegin(); reply != replies.rend(); ++reply) to_do.push_back({*reply, next.node});
        }
    }

    // Every node stands behind its parent. So from the end each count is complete when it is added to the parent's, and
    // the cut leaves no reply without what it answers.
    thread_list finish() {
        for (auto each = placed_.rbegin(); each != placed_.rend(); ++each)
            if (const thread_node& node = list_[each->node]; each->parent != no_parent)
                list_[each->parent].unread_below += node.unread_below + !node.read;
        if (placed_.size() > thread_max_nodes) {
            emsg("too many items to sort\n");
            placed_.resize(thread_max_nodes);
        }
        thread_list sorted;
        for (const step& each : placed_) sorted.push_back(std::move(list_[each.node]));
        return sorted;
    }

private:
    static constexpr size_t no_parent = SIZE_MAX;
    struct step {
        size_t node = 0, parent = no_parent;
    };

    std::vector<size_t> replies_of(const idx_item& item) {
        std::vector<size_t> replies = replies_to_[item.number];
        if (item.alias != item.number) {
            const std::vector<size_t>& adopted = replies_to_[item.alias];
            replies.insert(replies.end(), adopted.begin(), adopted.end());
            std::ranges::sort(replies);
        }
        return replies;
    }

    bool place(const step& next) {
        thread_node& node = list_[next.node];
        if (!node.label.empty()) {
            tmsg("Warning - it seems some items in group reference each other\n");
            return false;
        }
        if (next.parent == no_parent) {
            node.label = "a" + std::to_string(++starters_);
        } else {
            thread_node& parent = list_[next.parent];
            node.label = (parent.label + "a" + std::to_string(++parent.replies)).substr(0, label_max);
            node.depth = parent.depth + 1;
        }
        placed_.push_back(next);
        return true;
    }

    thread_list& list_;
    std::unordered_map<int, std::vector<size_t>> replies_to_;  // positions in the list
    std::vector<step> placed_;
    int starters_ = 0;
};

}  // namespace

void thread_add(thread_list& list, const idx_item& item, bool read, bool watch, bool ignore) {
    thread_add2(list, item, std::nullopt, read, watch, ignore);
}

void thread_add2(thread_list& list, const idx_item& item, std::optional<ifile_rec> file, bool read, bool watch,
                 bool ignore) {
    thread_node& node = list.emplace_front();
    node.item = item;
    node.item.alias = item.number;
    node.file = std::move(file);
    node.read = read;
    node.watch = watch;
    node.ignore = ignore;
    node.thread_id = item_thread_id(item);
}

int thread_trim_read_threads(thread_list& list) {
    std::unordered_set<int> unread;
    for (const thread_node& node : list)
        if (!node.read) unread.insert(node.thread_id);
    return int(std::erase_if(list, [&](const thread_node& node) { return !unread.contains(node.thread_id); }));
}

void thread_sort(thread_list& list, thread_order order) {
    if (order.threaded) order.placeholders ? add_placeholders(list) : relink_orphans(list);
    if (order.reverse) std::ranges::reverse(list);
    if (!order.threaded) return;

    placing threads(list);
    for (size_t i = 0; i < list.size(); i++)
        if (list[i].item.original < 1) threads.place_thread(i);
    list = threads.finish();
}

const thread_node* thread_find_item(const thread_list& list, int n) {
    const auto found = std::ranges::find_if(
        list, [&](const thread_node& node) { return node.item.number == n || node.item.alias == n; });
    return found == list.end() ? nullptr : &*found;
}
