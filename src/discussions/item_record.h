// item_record.h: what is known of an article or a chat line without reading its text, and the 448 bytes that this
// takes in an index bucket (docs/formats.md). Nothing here touches a file.
#pragma once

#include <array>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

constexpr size_t idx_item_bytes = 448;
constexpr size_t item_max_fids = 10;

struct idx_item {
    int number = 0;     // from 1, within its group
    int alias = 0;      // 0 when stored; thread lists use it in their copies
    uint8_t flags = 0;  // see item_flag
    time_t date = 0;

    // Author, subject and message id share 216 bytes. The subject of a chat line is the line itself.
    std::string from, subject;
    std::string message_id;          // only when the text brought one: ask item_get_mid2
    std::string poster_name;         // at most 79 bytes; of an edited article see item_sender_of
    int from_hid = 0, from_uid = 0;  // 0 or less: the author is no user
    int to_hid = 0, to_uid = 0;      // 0: for everybody

    int reply_to = 0;        // 0 or less: none
    int original = 0;        // the first item of the thread that this one replies into; -1: none
    int thread_id = 0;       // that, or its own number
    int next = 0, prev = 0;  // in the same thread, in the order of posting; 0 or less at the ends

    int length = 0;  // of its entry in the text bucket; 0: deleted, or never written
    int offset = 0;  // of that entry; -1 for a plain chat line, which has none
    int lines = 0;   // of the body
    bool is_encrypted = false, is_signed = false;

    std::vector<int> fids;        // the attached files (ifile.h), at most item_max_fids
    int attach_bytes = 0;         // their size together
    bool files_withheld = false;  // they are not offered with the item

    std::array<int, 5> ratings{};  // how often it was given 1, 2, 3, 4 and 5 stars

    bool operator==(const idx_item&) const = default;
};

std::string idx_item_encode(const idx_item& item);
idx_item idx_item_decode(std::string_view bytes);  // idx_item_bytes of them; what is no record has length 0
bool idx_item_bytes_live(std::string_view bytes);  // item_is_live without decoding

enum class item_flag {
    waiting = 0,  // for a moderator
    edited = 1,   // its words are another's than its author's
};
bool item_get_flag(const idx_item& item, item_flag flag);
void item_set_flag(idx_item& item, item_flag flag, bool on);

inline bool item_is_live(const idx_item& item) {
    return item.length > 0;
}
inline bool item_is_accepted(const idx_item& item) {
    return !item_get_flag(item, item_flag::waiting);
}
inline bool item_has_recipient(const idx_item& item) {
    return item.to_uid > 0;
}
inline bool item_is_from(const idx_item& item, int hid, int uid) {  // never true of somebody who is no user
    return hid > 0 && uid > 0 && item.from_hid == hid && item.from_uid == uid;
}

// Whose words it has: its author's, or those of whoever edited it last. They are sent in his name alone.
struct item_sender {
    int hid = 0, uid = 0;
    std::string name;
};
item_sender item_sender_of(const idx_item& item);
void item_set_editor(idx_item& item, const item_sender& editor);

inline int item_thread_id(const idx_item& item) {
    return item.original > 0 ? item.original : item.number;
}
inline int item_get_fid(const idx_item& item) {  // the first attached file; -1 when there is none
    return item.fids.empty() ? -1 : item.fids.front();
}
