// record_file.h: files of fixed-size records behind a head, as the groups, members, subscriptions and attached files
// have them: reading and appending records, and the numbers and texts at fixed offsets in one.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/lib_text.h"

class disk_file;

using record_visitor = std::function<void(std::string_view record, int64_t offset)>;

// Every whole record in turn; a last one that a crash has cut short is none. False when a read fails.
[[nodiscard]] bool records_read(const disk_file& file, size_t head_size, size_t record_size,
                                const record_visitor& visit);
// Behind the last whole record, and after `head` when the file has none yet. Where the record begins.
[[nodiscard]] std::optional<int64_t> records_append(disk_file& file, std::string_view head, std::string_view record);

std::string record_head(std::initializer_list<int32_t> numbers);

// A record of exactly `size` bytes: these, cut or filled up with zeros.
inline std::string record_of_size(std::string_view bytes, size_t size) {
    std::string record(bytes.substr(0, size));
    record.resize(size);
    return record;
}

inline int32_t record_get_int(std::string_view record, size_t offset) {
    return int32_t(get_be32(&record[offset]));
}
inline void record_put_int(std::string& record, size_t offset, int64_t value) {
    put_be32(&record[offset], uint32_t(value));
}

// A text of at most `max` bytes, followed by zeros.
inline std::string record_get_text(std::string_view record, size_t offset, size_t max) {
    const std::string_view field = record.substr(offset, max);
    return std::string(field.substr(0, field.find('\0')));
}
inline void record_put_text(std::string& record, size_t offset, size_t max, std::string_view text) {
    std::ranges::copy(utf8_cut(text.substr(0, text.find('\0')), max), &record[offset]);
}
