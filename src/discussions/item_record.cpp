/*
 * Turns an idx_item into its fixed-size index record and back, and settles whose name an edited
 * item bears. Two tables pair a byte offset with a member, and encoding and decoding both walk
 * them, so a number or switch entered there is written and read alike. Flags, date, ratings, file
 * ids and texts are handled by hand and need a matching step on either side.
 */
#include "discussions/item_record.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "discussions/record_file.h"

namespace {

// Decoding and the live test both insist on this first byte; a record with another one counts as
// not there.
constexpr char record_version = 'e';

// Where the fields lie that are not plain numbers.
constexpr size_t flags_at = 1, date_at = 12, length_at = 24, single_fid_at = 32;
// The names are read up to byte 274, and thread_id begins at 276.
constexpr size_t names_at = 56, names_max = 218;
// Packed without gaps: five ratings from 296 end at 316, and ten file ids from 320 end at 360,
// where the poster name begins.
constexpr size_t ratings_at = 296, num_fids_at = 316, fids_at = 320;
constexpr size_t poster_name_at = 360, poster_name_max = 79;

template <class type>
struct field {
    size_t at;
    type idx_item::*member;
};

// The offsets are the stored format, so moving one would misread existing records. The order of
// the entries does not matter.
constexpr field<int> numbers[] = {
    {4, &idx_item::number},         {8, &idx_item::alias},   {16, &idx_item::reply_to},      {20, &idx_item::original},
    {length_at, &idx_item::length}, {28, &idx_item::offset}, {36, &idx_item::from_hid},      {40, &idx_item::from_uid},
    {44, &idx_item::to_hid},        {48, &idx_item::to_uid}, {276, &idx_item::thread_id},    {280, &idx_item::next},
    {284, &idx_item::prev},         {288, &idx_item::lines}, {292, &idx_item::attach_bytes},
};

// A switch takes four bytes like a number, and any value but 0 reads as true.
constexpr field<bool> switches[] = {
    {52, &idx_item::files_withheld},
    {440, &idx_item::is_encrypted},
    {444, &idx_item::is_signed},
};

}  // namespace

std::string idx_item_encode(const idx_item& item) {
    // Zeros fill what is not set below, such as unused file ids and the four bytes at
    // single_fid_at.
    std::string bytes(idx_item_bytes, '\0');
    bytes[0] = record_version;
    bytes[flags_at] = char(item.flags);
    put_be32(&bytes[date_at], uint32_t(item.date));
    for (const auto& [at, member] : numbers) put_be32(&bytes[at], item.*member);
    for (const auto& [at, member] : switches) put_be32(&bytes[at], item.*member);
    for (size_t i = 0; i < item.ratings.size(); i++) put_be32(&bytes[ratings_at + 4 * i], item.ratings[i]);

    // File ids beyond the tenth are not stored.
    const size_t num_fids = std::min(item.fids.size(), item_max_fids);
    put_be32(&bytes[num_fids_at], uint32_t(num_fids));
    for (size_t i = 0; i < num_fids; i++) put_be32(&bytes[fids_at + 4 * i], item.fids[i]);

    // Tabs part the three texts, so from and subject must not contain one: decoding would take the
    // rest for the next text.
    record_put_text(bytes, names_at, names_max, item.from + '\t' + item.subject + '\t' + item.message_id);
    record_put_text(bytes, poster_name_at, poster_name_max, item.poster_name);
    return bytes;
}

idx_item idx_item_decode(std::string_view bytes) {
    idx_item item;
    // The default item returned here has length 0 and is therefore not live.
    if (bytes.size() < idx_item_bytes || bytes[0] != record_version) return item;
    item.flags = uint8_t(bytes[flags_at]);
    item.date = record_get_int(bytes, date_at);
    for (const auto& [at, member] : numbers) item.*member = record_get_int(bytes, at);
    for (const auto& [at, member] : switches) item.*member = record_get_int(bytes, at) != 0;
    for (size_t i = 0; i < item.ratings.size(); i++) item.ratings[i] = record_get_int(bytes, ratings_at + 4 * i);
    item.length = std::max(item.length, 0);

    // The cap keeps the loop inside the ten slots, and a negative count yields no files.
    const int num_fids = std::min(record_get_int(bytes, num_fids_at), int(item_max_fids));
    for (int i = 0; i < num_fids; i++) item.fids.push_back(record_get_int(bytes, fids_at + 4 * i));
    // A record with an empty list may have its one file at single_fid_at. Encoding writes the list
    // alone, so the id moves there when the item is next stored.
    if (const int single = record_get_int(bytes, single_fid_at); item.fids.empty() && single > 0) item.fids = {single};

    const std::string names = record_get_text(bytes, names_at, names_max + 1);
    const text_halves from = str_cut(names, '\t');
    const text_halves subject = str_cut(from.after, '\t');
    item.from = from.before;
    item.subject = subject.before;
    item.message_id = subject.after;
    item.poster_name = record_get_text(bytes, poster_name_at, poster_name_max);
    return item;
}

// Must agree with idx_item_decode followed by item_is_live: same size, same version byte, length
// above 0.
bool idx_item_bytes_live(std::string_view bytes) {
    return bytes.size() >= idx_item_bytes && bytes[0] == record_version && record_get_int(bytes, length_at) > 0;
}

bool item_get_flag(const idx_item& item, item_flag flag) {
    return cflag_is_set(item.flags, int(flag));
}

void item_set_flag(idx_item& item, item_flag flag, bool on) {
    cflag_set_val(item.flags, int(flag), on);
}

// An edited item has "hid:uid:name" in poster_name. Cutting at two colons leaves the others in the
// name: "3:17:a:b" gives 3, 17 and "a:b".
item_sender item_sender_of(const idx_item& item) {
    if (!item_get_flag(item, item_flag::edited)) return {item.from_hid, item.from_uid, item.from};
    const text_halves hid = str_cut(item.poster_name, ':'), uid = str_cut(hid.after, ':');
    return {str_to_int(hid.before), str_to_int(uid.before), std::string(uid.after)};
}

// When the author himself edits, or the editor's uid is 0, the flag is cleared and the words count
// as the author's again. The old poster_name may remain, for item_sender_of ignores it without the
// flag.
void item_set_editor(idx_item& item, const item_sender& editor) {
    const bool is_another = editor.uid != 0 && !item_is_from(item, editor.hid, editor.uid);
    item_set_flag(item, item_flag::edited, is_another);
    if (is_another) item.poster_name = str_format("%d:%d:%s", editor.hid, editor.uid, editor.name.c_str());
}
