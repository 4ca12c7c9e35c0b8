/*
 * Remembers what users of this host have written to groups on other hosts, as one text note for
 * each message. msg_written_note puts the note in a set in memory and appends it to a file, and
 * msg_written_by builds the same note from the values it is given and looks it up. Both rest on
 * msg_written_digest, so writer and checker must hash the same fields in the same order.
 */
#include "messages/msg_written.h"

#include <cstdio>
#include <unordered_set>
#include <utility>

#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "users/digest.h"

namespace {

constexpr size_t most_in_a_file = 50'000;
constexpr mode_t file_mode = 0600;

using note_set = std::unordered_set<std::string>;

// older is what newer was at the last changeover. Lookups ask both, so a note survives one
// changeover and goes with the next.
struct written_notes {
    note_set newer, older;
};

std::string notes_file(const char* ending) {
    return file_work(std::string("msg_written.") + ending);
}

note_set read_notes(const std::string& path) {
    note_set notes;
    for (line_reader lines(path); const auto line = lines.next();) notes.emplace(*line);
    return notes;
}

written_notes& notes() {
    static written_notes all{read_notes(notes_file("dat")), read_notes(notes_file("old"))};
    return all;
}

std::string note_of(int uid, int group_hid, int ugid, const std::string& digest) {
    return str_format("%d:%d:%d:%s", uid, group_hid, ugid, digest.c_str());
}

}  // namespace

std::string msg_written_digest(const umessage_parameters& request) {
    sha1_context context;
    lutil_SHA1Init(context);
    // The length in front keeps neighbouring fields apart: "ab" and "c" hash as "2:ab1:c", "a" and
    // "bc" as "1:a2:bc".
    const auto add = [&](std::string_view text) {
        lutil_SHA1Update(context, std::to_string(text.size()) + ":");
        lutil_SHA1Update(context, text);
    };
    for (const std::string* text :
         {&request.from_display, &request.from_username, &request.subject, &request.text, &request.signature})
        add(*text);
    for (const umessage_attachment& each : request.attachments) add(each.data);
    return lutil_SHA1End(context);
}

// When the disk refuses it, the note lasts until the server ends.
void msg_written_note(const umessage_parameters& request) {
    if (!request.is_ugroup || request.from_hid != host_id() || request.from_uid <= 0) return;
    written_notes& all = notes();
    // The sets change over only if the file did. When the rename fails, newer grows past the limit
    // and no note is lost.
    if (all.newer.size() >= most_in_a_file && std::rename(notes_file("dat").c_str(), notes_file("old").c_str()) == 0)
        all.older = std::exchange(all.newer, {});
    const std::string note = note_of(request.from_uid, request.to_hid, request.to_uid, msg_written_digest(request));
    // A note that newer already has is not appended again.
    if (all.newer.insert(note).second && !file_append(notes_file("dat"), note + "\n", file_mode))
        wmsg("Members of a user group may not be told that user %d has written\n", request.from_uid);
}

bool msg_written_by(int uid, int group_hid, int ugid, const std::string& digest) {
    const std::string note = note_of(uid, group_hid, ugid, digest);
    return !digest.empty() && (notes().newer.contains(note) || notes().older.contains(note));
}
