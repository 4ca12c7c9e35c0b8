// Linked lists, hash tables, pair and qpair lists.
#include <gtest/gtest.h>

#include "containers/hash_table.h"
#include "containers/pair.h"
#include "containers/qmalloc.h"
#include "containers/qpair.h"
#include "containers/zmalloc.h"
#include "support/scratch.h"

namespace {

// The elements of the linked lists are letters.
char letters[] = "abcde";
std::string freed;

bool same_letter(const void* element, const void* key) {
    return *static_cast<const char*>(element) == *static_cast<const char*>(key);
}

void note_freed(void* element) {
    freed += *static_cast<char*>(element);
}

// Also checks that the links back and the count agree with the links forward.
std::string shown(const linked_list* list) {
    std::string order;
    const linked_list_node* last = nullptr;
    for (const linked_list_node* node = list->first; node; last = node, node = node->next) {
        EXPECT_EQ(node->prev, last);
        order += *static_cast<char*>(node->element);
    }
    EXPECT_EQ(list->last, last);
    EXPECT_EQ(list->count, int(order.size()));
    return order;
}

template <typename Entry>
std::string entries_from(const Entry* entry) {
    std::string all;
    for (; entry; entry = entry->next) all.append(entry->name).append("=").append(entry->value).append(";");
    return all;
}

std::string shown(const qpair* list) {
    return entries_from(qpair_start(list));
}

// Changes the value of "churn" until the list has moved to a new pool, then removes it.
void force_a_move(qpair*& list) {
    const qpair* before = list;
    for (int i = 0; i < 1000 && list == before; i++) qpair_set_x(list, "churn", std::string(200, 'a' + i % 2));
    ASSERT_NE(list, before);
    qpair_del_x(list, "churn");
}

}  // namespace

TEST(LinkedList, KeepsItsLinksThroughEveryChange) {
    linked_list* list = linked_list_new();
    for (int i : {1, 2, 3, 4}) linked_list_add_entry_to_end(list, &letters[i]);
    linked_list_add_entry(list, &letters[0]);
    EXPECT_EQ(linked_list_find(list, "c", same_letter, false), &letters[2]);
    EXPECT_EQ(shown(list), "abcde");
    for (auto key : {"e", "b", "b", "z"}) linked_list_find(list, key, same_letter, true);
    EXPECT_EQ(shown(list), "beacd");
    linked_list_trim_to_length(list, 2, note_freed);
    EXPECT_EQ(shown(list) + "/" + freed, "be/acd");
    linked_list_delete_entry(list, list->last);
    linked_list_delete_entry(list, list->first);
    EXPECT_EQ(shown(list), "");
    linked_list_free(list);
}

TEST(LinkedList, ATableKeepsItsBucketsApart) {
    freed.clear();
    hash_table* table = hash_table_new(3);
    for (int i = 0; i < 5; i++) hash_table_add_entry(table, i % 2, &letters[i]);
    EXPECT_FALSE(hash_table_find(table, 1, "a", same_letter, true) || hash_table_list_start(table, 2));
    EXPECT_EQ(hash_table_find(table, 0, "a", same_letter, true), &letters[0]);
    hash_table_trim_to_length(table, 0, 2, note_freed);
    EXPECT_EQ(freed, "c");
    hash_table_free_fn(table, note_freed);
    EXPECT_EQ(freed, "caedb");
}

TEST(PairList, TheNewestEntryOfANameCounts) {
    pair* list = nullptr;
    EXPECT_STREQ(pair_find(list, "a"), "");
    EXPECT_EQ(pair_find2(list, "a"), nullptr);
    pair_add2(list, "a", "old", "extra");
    EXPECT_TRUE(pair_set(list, "b", ""));
    pair_add(list, "a", "new");
    EXPECT_FALSE(pair_set(list, "a", pair_find(list, "a") + 1));
    EXPECT_EQ(entries_from(list), "a=ew;b=;a=old;");

    pair* copy = nullptr;
    pair_copy(list, copy);
    EXPECT_STREQ(copy->extra, "extra");
    pair_reverse(copy);
    EXPECT_EQ(entries_from(copy), entries_from(list));
    for (auto name : {"b", "a", "absent"}) pair_del(list, name);
    EXPECT_EQ(entries_from(list), "a=old;");
    pair_free(list);
    pair_free(copy);

    region* r = rmalloc_new(100);
    pair* in_region = nullptr;
    for (auto name : {"a", "bc", "a"}) rpair_set(r, in_region, name, in_region ? "2" : "1");
    EXPECT_EQ(entries_from(in_region), "bc=2;a=2;");
    rfreeall(r);
}

TEST(QpairList, SetsAndRemovesEvenWhenAllShareOneBucket) {
    qpair* list = nullptr;
    qpair_set_x(list, "absent", std::nullopt);
    EXPECT_EQ(list, nullptr);

    list = qpair_new_x(1);
    for (auto name : {"a", "b", "keep.1", "c", "hold.2", "d"}) qpair_set_x(list, name, "1");
    qpair_set_int_x(list, "a", 3);
    qpair_set_x(list, "c", "");
    qpair_del_x(list, "b", "other");
    qpair_del_x(list, "d", "1");
    EXPECT_EQ(shown(list), "hold.2=1;c=;keep.1=1;b=1;a=3;");
    EXPECT_EQ(qpair_find_int(list, "a"), 3);
    EXPECT_EQ(qpair_find_null(list, "d"), nullptr);

    qpair* copy = qpair_dup_x(list);
    qpair_remove_empty_values(copy);
    EXPECT_EQ(shown(copy), "a=3;b=1;keep.1=1;hold.2=1;");
    EXPECT_TRUE(qpair_equal(list, copy));
    qpair_free_except_with_prefix(copy, "keep.", "hold.");
    EXPECT_EQ(shown(copy), "keep.1=1;hold.2=1;");
    EXPECT_FALSE(qpair_equal(copy, list));
    qpair_free_x(list);
    qpair_free_x(copy);
}

TEST(QpairList, MovingToAFreshPoolChangesNoLookup) {
    qpair* list = nullptr;
    qpair_set_x(list, "twice", "old");
    qpair_set_x(list, "a", "1");
    qpair_set_allow_dup_x(list, "twice", "new");
    force_a_move(list);
    EXPECT_EQ(shown(list), "a=1;twice=new;twice=old;");
    force_a_move(list);
    EXPECT_STREQ(qpair_find(list, "twice"), "new");
    qpair_del_x(list, "twice");
    EXPECT_STREQ(qpair_find(list, "twice"), "old");
    qpair_free_x(list);

    pool* shared = qmalloc_new_do(0);
    const qpair* guest = list = qpair_new_do_x(4, 0, shared);
    for (int i = 0; i < 1000; i++) qpair_set_int_x(list, "n", i);
    EXPECT_EQ(list, guest) << "a list in a shared pool stays there";
    qpair_free_x(list);
    qmalloc_free_all_do(shared);
}

TEST(QpairList, GoesThroughAFile) {
    scratch_dir dir;
    const std::string long_value(6000, 'x');
    write_file(dir / "in", "a 0\n   b\t two words \r\nbare\na " + long_value);
    qpair* list = nullptr;
    EXPECT_FALSE(qpair_loadfile(list, dir / "missing"));
    ASSERT_TRUE(qpair_loadfile(list, dir / "in"));
    ASSERT_TRUE(qpair_savefile(list, dir / "out"));
    EXPECT_EQ(read_file(dir / "out"), "bare \nb two words\na " + long_value + "\n");
    EXPECT_FALSE(qpair_savefile(list, dir / "no/such"));
    qpair_free_x(list);
}

TEST(QpairList, GoesThroughALineOfTokens) {
    const struct {
        int (*split)(std::string_view, qpair*&);
        const char *line, *entries, *encoded;
    } rows[] = {
        {qpair_token_split, R"(a="x\"y\\"  b="" rest)", R"(b=;a=x"y\;)", R"(a="x\"y\\" )"},
        {qpair_token_split, "a=b c=d", "a=b c=d;", R"(a="b c=d" )"},
        {qpair_token_split2, R"(a=b c="d e" f=g\)", "f=g;c=d e;a=b;", R"(f="g" c="d e" a="b" )"},
    };
    for (auto [split, line, entries, encoded] : rows) {
        qpair* list = nullptr;
        EXPECT_EQ(split(line, list), count_of(entries, ";"));
        EXPECT_EQ(shown(list), entries);
        EXPECT_EQ(qpair_token_encode(list), encoded);
        qpair_free_x(list);
    }
}
