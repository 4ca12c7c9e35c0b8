// dlib.h: what the server shares with the indexer: tests of files on the disk, markers, directories, the process
// lock and a few small text helpers. It calls nothing of the server but the log entry points.
#pragma once

#include <algorithm>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

bool lib_exists(const std::string& path);
bool lib_is_dir(const std::string& path);
bool lib_is_file(const std::string& path);
bool lib_is_symlink(const std::string& path);
int64_t lib_disk_file_size(const std::string& path);               // 0 when it is missing
time_t lib_file_time(const std::string& path);                     // of the last change; 0 when it is missing
time_t lib_last_file_time(const std::vector<std::string>& paths);  // the newest of them

bool file_create(const std::string& path);  // a marker: a file that holds "x"
// Creates the directories that lead to a file, not the last component: pass "dir/x" or "dir/". A failure shows when
// the file is opened.
void lib_mkdir(std::string_view path);
void lib_mkdir_real(const std::string& path);  // this one directory

// Keeps a second program away from the data directory. A process holds at most one, and asking again is true at once.
// The lock is not inherited over a fork, and is lost when the process closes any descriptor of that file: never open
// it. On failure errno says why: EWOULDBLOCK when another process holds the lock.
[[nodiscard]] bool lib_get_process_lock(const std::string& path);
void lib_free_process_lock();
// Of another program's lock, also on a disk that is read-only.
bool lib_process_lock_is_held(const std::string& path);
int lib_process_lock_holder(const std::string& path);  // its process id, or 0 when it is free

void lib_usleep(int microseconds);
void lib_msleep(int milliseconds);

// Only A to Z are folded. The comparisons give -1, 0 or 1.
std::string strlwr(std::string text);
int stricmp(std::string_view a, std::string_view b);
int strnicmp(std::string_view a, std::string_view b, size_t count);

std::string_view lib_chop_eol(std::string_view text);    // up to the first CR or LF; a view into text
std::string_view lib_quote_skip(std::string_view text);  // without a leading ">" or "> "; a view into text
int lib_atoi_trunc(std::string_view text, int count);    // atoi of the first `count` characters, at most 47
int lib_hash(std::string_view text, int buckets);        // of a message id, up to its ">"

// Words between blanks; what stands between two quotes, single or double, is one word. Reads 4,999 characters.
std::vector<std::string> lib_word_split_with_phrases(std::string_view text, size_t max_words, bool keep_empty = false);

// Sorts a singly linked list whose links are the member `next`; the new head.
template <class node, class order>
node* linked_list_sort(node* head, node* node::*next, order before) {
    std::vector<node*> nodes;
    for (node* each = head; each; each = each->*next) nodes.push_back(each);
    std::stable_sort(nodes.begin(), nodes.end(), [&](const node* a, const node* b) { return before(*a, *b); });
    node** link = &head;
    for (node* each : nodes) {
        *link = each;
        link = &(each->*next);
    }
    *link = nullptr;
    return head;
}
