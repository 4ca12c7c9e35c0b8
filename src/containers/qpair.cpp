#include "containers/qpair.h"

#include <memory>
#include <new>
#include <span>

#include "base/escapes.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "containers/qmalloc.h"

// Every entry is in two chains: the whole list, and its bucket. In the bucket, a newer entry of a name always stands
// before an older one.
struct qpair {
    std::span<qpair_node*> buckets;
    qpair_node* first;
    pool* memory;
    bool owns_memory;
};

namespace {

constexpr int usual_buckets = 100;
constexpr long chunk_bytes_per_bucket = 10;
constexpr long tolerated_waste_bytes = 100;
constexpr std::string_view file_white_space = " \t\n\r\v\f";
constexpr escape_table token_escapes = {{'\\', "\\\\"}, {'"', "\\\""}};

struct chain {
    qpair_node* qpair_node::*next;
    qpair_node* qpair_node::*prev;

    void push(qpair_node*& head, qpair_node* node) const {
        node->*next = head;
        if (head) head->*prev = node;
        head = node;
    }
    void take_out(qpair_node*& head, const qpair_node* node) const {
        (node->*prev ? node->*prev->*next : head) = node->*next;
        if (node->*next) node->*next->*prev = node->*prev;
    }
};

constexpr chain list_chain = {&qpair_node::next, &qpair_node::prev};
constexpr chain bucket_chain = {&qpair_node::next_in_bucket, &qpair_node::prev_in_bucket};

qpair_node*& bucket_of(const qpair& list, std::string_view name) {
    return list.buckets[qpair_str_hash(name, int(list.buckets.size()))];
}

qpair_node* find_in_bucket(qpair_node* node, std::string_view name) {
    while (node && node->name != name) node = node->next_in_bucket;
    return node;
}

qpair_node* find_node(const qpair* list, std::string_view name) {
    return list ? find_in_bucket(bucket_of(*list, name), name) : nullptr;
}

std::string_view stored(qpair& list, std::string_view text) {
    return {qstrdup(list.memory, text), text.size()};
}

void release(qpair& list, std::string_view text) {
    qfree(list.memory, std::ssize(text) + 1);
}

void add_node(qpair& list, std::string_view name, std::string_view value) {
    void* piece = qmalloc(list.memory, sizeof(qpair_node));
    auto* node = new (piece) qpair_node{stored(list, name), stored(list, value)};
    list_chain.push(list.first, node);
    bucket_chain.push(bucket_of(list, name), node);
}

// The node's own links stay as they are, so a walk may go on from it.
void remove_node(qpair& list, const qpair_node* node) {
    list_chain.take_out(list.first, node);
    bucket_chain.take_out(bucket_of(list, node->name), node);
    release(list, node->name);
    release(list, node->value);
    qfree(list.memory, sizeof *node);
}

void remove_nodes_if(qpair*& list, auto unwanted) {
    for (const qpair_node* node = qpair_start(list); node; node = node->next)
        if (unwanted(*node)) remove_node(*list, node);
    qpair_eliminate_leaks(list);
}

// Adds `newest` and all the entries that it hides, the oldest first, so that they hide one another as before.
void copy_name(qpair& copy, const qpair_node* newest) {
    const qpair_node* node = newest;
    while (node->next_in_bucket) node = node->next_in_bucket;
    for (; node != newest->prev_in_bucket; node = node->prev_in_bucket)
        if (node->name == newest->name) add_node(copy, node->name, node->value);
}

bool values_found_in(const qpair* list, const qpair* other) {
    for (const qpair_node* node = qpair_start(list); node; node = node->next)
        if (node->value != qpair_find(other, node->name)) return false;
    return true;
}

// Takes the value and the character that ends it off the front of `rest`.
std::string take_token_value(std::string_view& rest, bool blank_ends) {
    std::string value;
    size_t at = 0;
    for (; at < rest.size() && rest[at] != '"' && !(blank_ends && rest[at] == ' '); at++) {
        if (rest[at] == '\\' && ++at == rest.size()) break;
        value += rest[at];
    }
    rest.remove_prefix(std::min(at + 1, rest.size()));
    return value;
}

int split_tokens(std::string_view text, qpair*& list, bool blank_ends_bare_value) {
    for (int count = 0;; count++) {
        auto [name, rest, found] = str_cut(str_trim_left(text, " "), '=');
        if (!found) return count;
        bool quoted = rest.starts_with('"');
        text = rest.substr(quoted);
        qpair_set_x(list, name, take_token_value(text, blank_ends_bare_value && !quoted));
    }
}

}  // namespace

qpair* qpair_new_do_x(int buckets, long chunk_size, pool* shared, std::source_location where) {
    pool* memory = shared ? shared : qmalloc_new_do(chunk_size, where);
    auto* heads = static_cast<qpair_node**>(qmalloc(memory, buckets * long(sizeof(qpair_node*))));
    std::uninitialized_fill_n(heads, buckets, nullptr);
    return new (qmalloc(memory, sizeof(qpair))) qpair{std::span(heads, buckets), nullptr, memory, !shared};
}

qpair* qpair_new_x(int buckets, std::source_location where) {
    return qpair_new_do_x(buckets, chunk_bytes_per_bucket * buckets, nullptr, where);
}

qpair* qpair_dup_x(const qpair* list, std::source_location where) {
    if (!list) return nullptr;
    qpair* copy = qpair_new_x(usual_buckets, where);
    for (const qpair_node* node = list->first; node; node = node->next)
        if (find_node(list, node->name) == node) copy_name(*copy, node);
    return copy;
}

void qpair_free_x(qpair*& list) {
    if (list && list->owns_memory) qmalloc_free_all_do(list->memory);
    list = nullptr;
}

void qpair_set_x(qpair*& list, std::string_view name, qpair_value value, std::source_location where) {
    qpair_node* node = find_node(list, name);
    if (!node) return qpair_set_allow_dup_x(list, name, value, where);
    if (!value) {
        remove_node(*list, node);
    } else if (node->value != *value) {
        release(*list, node->value);
        node->value = stored(*list, *value);
    }
    qpair_eliminate_leaks(list);
}

void qpair_set_int_x(qpair*& list, std::string_view name, int n, std::source_location where) {
    qpair_set_x(list, name, std::to_string(n), where);
}

void qpair_set_allow_dup_x(qpair*& list, std::string_view name, qpair_value value, std::source_location where) {
    if (!value) return;
    if (!list) list = qpair_new_x(usual_buckets, where);
    add_node(*list, name, *value);
}

void qpair_del_x(qpair*& list, std::string_view name, qpair_value only_with) {
    if (!only_with || *only_with == qpair_find(list, name)) qpair_set_x(list, name, std::nullopt);
}

void qpair_free_except_with_prefix(qpair*& list, std::string_view keep1, std::string_view keep2) {
    remove_nodes_if(list, [=](const qpair_node& node) {
        return !node.name.starts_with(keep1) && (keep2.empty() || !node.name.starts_with(keep2));
    });
}

void qpair_remove_empty_values(qpair*& list) {
    remove_nodes_if(list, [](const qpair_node& node) { return node.value.empty(); });
}

bool qpair_eliminate_leaks(qpair*& list) {
    if (!list || !list->owns_memory) return false;
    const pool& memory = *list->memory;
    if (memory.released <= tolerated_waste_bytes || memory.released <= memory.handed_out * 3 / 4) return false;
    qpair* copy = qpair_dup_x(list, memory.origin);
    qpair_free_x(list);
    list = copy;
    return true;
}

const char* qpair_find(const qpair* list, std::string_view name) {
    const char* value = qpair_find_null(list, name);
    return value ? value : "";
}

const char* qpair_find_null(const qpair* list, std::string_view name) {
    const qpair_node* node = find_node(list, name);
    return node ? node->value.data() : nullptr;
}

int qpair_find_int(const qpair* list, std::string_view name) {
    return str_to_int(qpair_find(list, name));
}

const qpair_node* qpair_find_element(const qpair* list, std::string_view name) {
    return find_node(list, name);
}

const qpair_node* qpair_find_element_no_hash(const qpair* list, std::string_view name) {
    const qpair_node* node = qpair_start(list);
    while (node && node->name != name) node = node->next;
    return node;
}

const qpair_node* qpair_start(const qpair* list) {
    return list ? list->first : nullptr;
}

bool qpair_equal(const qpair* a, const qpair* b) {
    return values_found_in(a, b) && values_found_in(b, a);
}

int qpair_str_hash(std::string_view name, int buckets) {
    uint32_t sum = 0;
    for (size_t i = 0; i < name.size(); i++) sum += uint32_t(static_cast<signed char>(name[i])) << (i % 4 * 8);
    return int(sum % uint32_t(buckets));
}

bool qpair_savefile(const qpair* list, const std::string& path) {
    std::string lines;
    for (const qpair_node* node = qpair_start(list); node; node = node->next)
        lines.append(node->name).append(" ").append(node->value).append("\n");
    return file_replace(path, lines);
}

bool qpair_loadfile(qpair*& list, const std::string& path) {
    line_reader lines(path);
    while (text_piece line = lines.next()) {
        std::string_view name = token_next(*line, file_white_space).value_or("");
        qpair_set_x(list, name, str_trim(*line, file_white_space));
    }
    return lines.is_open() && !lines.failed();
}

std::string qpair_token_encode_one(std::string_view name, std::string_view value) {
    return std::string(name) + "=\"" + token_escapes.apply(value) + "\" ";
}

std::string qpair_token_encode(const qpair* list) {
    std::string line;
    for (const qpair_node* node = qpair_start(list); node; node = node->next)
        if (!node->value.empty()) line += qpair_token_encode_one(node->name, node->value);
    return line;
}

int qpair_token_split(std::string_view text, qpair*& list) {
    return split_tokens(text, list, false);
}

int qpair_token_split2(std::string_view text, qpair*& list) {
    return split_tokens(text, list, true);
}
