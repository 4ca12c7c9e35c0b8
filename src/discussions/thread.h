// thread.h: the rows of a list of articles, and their arrangement into threads. A list lives for one page.
#pragma once

#include <deque>
#include <optional>
#include <string>

#include "discussions/ifile.h"
#include "discussions/item_record.h"

struct thread_node {
    idx_item item;  // thread_sort changes its alias, reply_to and original; a placeholder has length 0
    std::optional<ifile_rec> file;
    bool read = false, watch = false, ignore = false;
    int thread_id = 0;

    // Set by a threaded sort:
    std::string label;     // "a2a1": the first reply to the second thread; at most 99 characters
    int depth = 0;         // 0 for the start of a thread
    int replies = 0;       // direct ones
    int unread_below = 0;  // in all its replies, and theirs
};
using thread_list = std::deque<thread_node>;

// Each puts its node at the front.
void thread_add(thread_list& list, const idx_item& item, bool read, bool watch, bool ignore);
void thread_add2(thread_list& list, const idx_item& item, std::optional<ifile_rec> file, bool read, bool watch,
                 bool ignore);

int thread_trim_read_threads(thread_list& list);  // removes the threads without an unread node; how many nodes went

struct thread_order {
    bool placeholders = false;  // for parents that are not in the list; else their replies move up
    bool reverse = false;       // the list is turned round first
    bool threaded = false;      // else nothing but that is done
};
constexpr size_t thread_max_nodes = 8001;
// Each node is followed by its replies; starters and siblings keep their order. Nodes in a loop of replies, and those
// beyond thread_max_nodes, drop out.
void thread_sort(thread_list& list, thread_order order);

const thread_node* thread_find_item(const thread_list& list, int n);  // by number or alias; nullptr when none
