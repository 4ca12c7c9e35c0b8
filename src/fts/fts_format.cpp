#include "fts/fts_format.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/bytes.h"
#include "base/emsg.h"
#include "base/safe_file.h"

namespace {

constexpr int slots_per_read = 900;

fts_posting decode_slot(const char* bytes, bool with_day) {
    return {int32_t(get_be32(bytes + 2)), get_be16(bytes), with_day ? get_be16(bytes + 7) : uint16_t{0},
            uint8_t(bytes[6])};
}

}  // namespace

fts_word fts_word_of(std::string_view text) {
    fts_word word = {};
    text.copy(word.data(), word.size());
    return word;
}

std::string_view fts_word_text(const fts_word& word) {
    return {word.data(), strnlen(word.data(), word.size())};
}

int fts_hash(const fts_word& word) {
    int sum = 0;
    for (int i = 0; i < int(word.size()); i++) sum += static_cast<signed char>(word[i]) * i;
    return std::abs(sum) % fts_buckets;
}

void fts_word_record_append(std::string& bytes, const fts_word_record& record) {
    char encoded[fts_word_record_bytes];
    put_be32(encoded, record.first);
    put_be32(encoded + 4, record.next);
    put_be16(encoded + 8, record.free);
    put_be16(encoded + 10, record.count);
    std::ranges::copy(record.word, encoded + 12);
    bytes.append(encoded, sizeof encoded);
}

fts_word_record fts_word_record_decode(const char* bytes) {
    return {int32_t(get_be32(bytes)), int32_t(get_be32(bytes + 4)), int16_t(get_be16(bytes + 8)),
            int16_t(get_be16(bytes + 10)), fts_word_of({bytes + 12, strnlen(bytes + 12, fts_word_bytes)})};
}

void fts_slot_append(std::string& bytes, const fts_posting& slot, bool with_day) {
    char encoded[fts_slot_bytes(true)];
    put_be16(encoded, slot.gid);
    put_be32(encoded + 2, slot.number);
    encoded[6] = char(slot.score);
    put_be16(encoded + 7, slot.day);
    bytes.append(encoded, fts_slot_bytes(with_day));
}

bool fts_read_chain(const disk_file& file, bool with_day, const fts_word_record& word, int& slots_left,
                    std::vector<fts_posting>& postings) {
    const size_t slot_bytes = fts_slot_bytes(with_day);
    const size_t read_bytes = slot_bytes * std::clamp(word.count + 2, 2, slots_per_read);
    char bytes[slots_per_read * fts_slot_bytes(true)];
    for (int64_t offset = word.first; offset >= 0 && slots_left > 0;) {
        const size_t got = file.read_some(offset, bytes, read_bytes).value_or(0);
        if (got < slot_bytes) {
            emsg("Read failed in fts_read at {%lld} of {%s}\n", static_cast<long long>(offset), file.path().c_str());
            return false;
        }
        for (size_t at = 0; at + slot_bytes <= got && slots_left > 0; at += slot_bytes) {
            const fts_posting slot = decode_slot(bytes + at, with_day);
            if (slot.gid == fts_empty_slot.gid) return true;
            slots_left--;
            if (slot.gid == fts_end_marker.gid) {
                offset = slot.number;
                break;
            }
            postings.push_back(slot);
            offset += int64_t(slot_bytes);
        }
    }
    return true;
}
