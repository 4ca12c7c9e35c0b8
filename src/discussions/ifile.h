// ifile.h: the files attached to the articles and chat lines of our groups: each one's bytes in f_<fid>.dat
// (file_ifile_n), and its record in the group's ifile.idx (docs/formats.md).
// Who may read one is asked of user_can_read_file.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/refusal.h"

struct ifile_rec {
    int32_t fid = 0;                     // from 1; never used again in its group
    int32_t item = 0;                    // the article or chat line that carries it
    int32_t from_hid = 0, from_uid = 0;  // uid -1: it came by mail or news
    int32_t to_hid = 0, to_uid = 0;      // the one user whom it is for; 0 for everybody
    time_t time = 0;
    std::string from_name, message;  // 99 bytes of each are kept
    std::string name, content_type;  // 60 of each; the name loses its path

    bool operator==(const ifile_rec&) const = default;
};
inline bool ifile_has_recipient(const ifile_rec& file) {  // as item_has_recipient says of its line
    return file.to_uid > 0;
}

constexpr size_t ifile_rec_size = 468;
std::string ifile_encode(const ifile_rec& file);
ifile_rec ifile_decode(std::string_view bytes);  // takes any bytes; those that are missing count as zero

// ---- Adding. `details` needs neither fid nor time. The virus scan is started. The new fid, or -1.

// To be asked first: whether there is room for an upload, after the others of the same request (disk_use.h).
refusal ifile_room_check(int gid, int64_t bytes, int64_t use_of_others = 0);

int ifile_add(int gid, const std::string& temp_path, ifile_rec details);  // moves that file, which may be in memory
int ifile_add_bytes(int gid, std::string_view bytes, ifile_rec details);

[[nodiscard]] bool ifile_set_item(int gid, int fid, int item);  // its item has got another number

// ---- Finding

std::optional<ifile_rec> ifile_get(int gid, int fid);
std::vector<ifile_rec> ifile_list(int gid);  // oldest first
std::string ifile_name(int gid, int fid);    // "" for an unknown file
int64_t ifile_size(int gid, int fid);        // 0 likewise
std::string ifile_ref(int gid, int fid);     // "/files/7/12/name", the link for visitors; "" likewise
// The link for a page: that one where it works, else a command with the session's token. Not yet encoded for HTML.
std::string ifile_ref2(int gid, int fid, std::string_view token);

// ---- Removing. True when they are gone, also if they were before.

bool ifile_delete(int gid, int fid);
bool ifile_delete_all(int gid, std::span<const int32_t> fids);  // rewrites the index only once
// Some hundreds of those that are older than expire_get_expire_time. True when more are waiting to go.
bool ifile_expire(int gid, int percent);

// After a kill: files whose post was not completed. The next post would get its number, and these with it.
void ifile_drop_unposted(int gid);
void ifile_drop_deleted(int gid);  // and those whose item was deleted

bool ifile_change_hid(int gid, int old_hid, int new_hid);
