#include "discussions/thread.h"

#include <gtest/gtest.h>

namespace {

struct article {
    int number, reply_to = 0, root = -1;
    bool read = false;
};

thread_list list_of(const std::vector<article>& articles) {
    thread_list list;
    for (const article& each : articles)
        thread_add(list, {.number = each.number, .reply_to = each.reply_to, .original = each.root, .length = 40},
                   each.read, false, false);
    return list;
}

// A placeholder stands in brackets.
std::string shown(const thread_list& list) {
    std::string text;
    for (const thread_node& node : list) {
        const std::string number = std::to_string(node.item.number);
        text += (item_is_live(node.item) ? number : "[" + number + "]") + node.label + " ";
    }
    return text;
}

TEST(Threads, RepliesFollowTheirParents) {
    const std::vector<article> tree = {{10}, {11, 10, 10}, {12, 11, 10}, {13, 10, 10}},
                               orphans = {{7, 5, 5}, {8, 5, 5}, {9, 6, 5}};
    const struct {
        std::vector<article> articles;
        thread_order order;
        const char* expected;
    } cases[] = {
        {tree, {.reverse = true, .threaded = true}, "10a1 11a1a1 12a1a1a1 13a1a2 "},
        {tree, {.threaded = true}, "10a1 13a1a1 11a1a2 12a1a2a1 "},
        {tree, {.reverse = true}, "10 11 12 13 "},
        {orphans, {.reverse = true, .threaded = true}, "9a1 7a1a1 8a1a2 "},
        {orphans, {.placeholders = true, .reverse = true, .threaded = true}, "[5]a1 [6]a1a1 9a1a1a1 7a1a2 8a1a3 "},
        {{{1}, {2, 3, 1}, {3, 2, 1}, {4, 4, 1}, {5}}, {.threaded = true}, "5a1 1a2 "},
        {{}, {.threaded = true}, ""},
    };
    for (const auto& each : cases) {
        thread_list list = list_of(each.articles);
        thread_sort(list, each.order);
        EXPECT_EQ(shown(list), each.expected);
    }
}

TEST(Threads, UnreadArticlesAreCountedUpwardAndKeepTheirThread) {
    thread_list list =
        list_of({{1, 0, -1, true}, {2, 1, 1, true}, {3, 2, 1}, {4, 1, 1}, {5, 0, -1, true}, {6, 5, 5, true}});
    EXPECT_EQ(thread_trim_read_threads(list), 2);
    thread_sort(list, {.reverse = true, .threaded = true});
    ASSERT_EQ(shown(list), "1a1 2a1a1 3a1a1a1 4a1a2 ");
    EXPECT_EQ(list[0].replies, 2);
    EXPECT_EQ(list[0].unread_below, 2);
    EXPECT_EQ(list[1].unread_below, 1);
    EXPECT_EQ(list[2].depth, 2);
}

TEST(Threads, AnEndlessChainIsCut) {
    std::vector<article> chain = {{1}};
    for (int n = 2; n <= 20'000; n++) chain.push_back({n, n - 1, 1});
    thread_list list = list_of(chain);
    thread_sort(list, {.threaded = true});
    ASSERT_EQ(list.size(), 8001u);
    EXPECT_EQ(list.back().label.size(), 99u);
}

}  // namespace
