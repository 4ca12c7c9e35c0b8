// qpair.h: hashed lists of name and value that lie whole in one pool (qmalloc.h), with a form for files and one for
// a line of text. Null is the empty list. A list that has wasted most of its pool moves to a fresh one, which also
// reverses its order: keep only the pointer that is passed by reference, and no entry or value across a change.
#pragma once

#include <optional>
#include <source_location>
#include <string>
#include <string_view>

struct pool;
struct qpair;

struct qpair_node {
    std::string_view name, value;  // both are terminated
    qpair_node *next_in_bucket, *next;
    qpair_node *prev_in_bucket, *prev;
};

using qpair_value = std::optional<std::string_view>;

// A list in `shared` lives as long as that pool and never moves; with null it gets its own pool of that chunk size.
qpair* qpair_new_do_x(int buckets, long chunk_size, pool* shared,
                      std::source_location where = std::source_location::current());
qpair* qpair_new_x(int buckets, std::source_location where = std::source_location::current());
qpair* qpair_dup_x(const qpair* list, std::source_location where = std::source_location::current());  // reversed
void qpair_free_x(qpair*& list);

// These make the list of a null. A new name goes to the head; setting no value removes the name.
void qpair_set_x(qpair*& list, std::string_view name, qpair_value value,
                 std::source_location where = std::source_location::current());
void qpair_set_int_x(qpair*& list, std::string_view name, int n,
                     std::source_location where = std::source_location::current());
// A further entry, which hides the older ones of its name.
void qpair_set_allow_dup_x(qpair*& list, std::string_view name, qpair_value value,
                           std::source_location where = std::source_location::current());

void qpair_del_x(qpair*& list, std::string_view name, qpair_value only_with = std::nullopt);
void qpair_free_except_with_prefix(qpair*& list, std::string_view keep1, std::string_view keep2 = "");  // "": no second
void qpair_remove_empty_values(qpair*& list);
bool qpair_eliminate_leaks(qpair*& list);  // true when it moved; the changes above call it

const char* qpair_find(const qpair* list, std::string_view name);       // "" when it is absent
const char* qpair_find_null(const qpair* list, std::string_view name);  // null when it is absent
int qpair_find_int(const qpair* list, std::string_view name);
const qpair_node* qpair_find_element(const qpair* list, std::string_view name);
const qpair_node* qpair_find_element_no_hash(const qpair* list, std::string_view name);
const qpair_node* qpair_start(const qpair* list);  // the head; go on by `next`
bool qpair_equal(const qpair* a, const qpair* b);  // an empty value equals an absent name
int qpair_str_hash(std::string_view name, int buckets);

// A line "name value" for each entry, nothing escaped: white space in a name, around a value, or a line end inside
// one does not survive. Loading sets what the file holds and leaves the other entries.
[[nodiscard]] bool qpair_savefile(const qpair* list, const std::string& path);
bool qpair_loadfile(qpair*& list, const std::string& path);

// name="value" and a blank, with a backslash before each backslash and double quote. The line leaves out empty values.
std::string qpair_token_encode_one(std::string_view name, std::string_view value);
std::string qpair_token_encode(const qpair* list);
// Set each token and return their number. Only for the second does a blank end a value that is not in quotes.
int qpair_token_split(std::string_view text, qpair*& list);
int qpair_token_split2(std::string_view text, qpair*& list);
