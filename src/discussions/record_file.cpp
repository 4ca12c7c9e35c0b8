#include "discussions/record_file.h"

#include "base/safe_file.h"

namespace {

constexpr size_t bytes_per_read = 256 * 1024;

}  // namespace

bool records_read(const disk_file& file, size_t head_size, size_t record_size, const record_visitor& visit) {
    const size_t wanted = std::max<size_t>(bytes_per_read / record_size, 1) * record_size;
    for (int64_t offset = int64_t(head_size);; offset += int64_t(wanted)) {
        const std::optional<std::string> bytes = file.read_up_to(offset, wanted);
        if (!bytes) return false;
        for (size_t at = 0; at + record_size <= bytes->size(); at += record_size)
            visit(std::string_view(*bytes).substr(at, record_size), offset + int64_t(at));
        if (bytes->size() < wanted) return true;
    }
}

std::optional<int64_t> records_append(disk_file& file, std::string_view head, std::string_view record) {
    const int64_t size = file ? file.size() : -1, head_size = int64_t(head.size());
    if (size < 0) return std::nullopt;
    if (size < head_size && !file.write_at(0, head, 0)) return std::nullopt;
    const int64_t offset = size < head_size ? head_size : size - (size - head_size) % int64_t(record.size());
    if (!file.write_at(offset, record, offset)) return std::nullopt;
    return offset;
}

std::string record_head(std::initializer_list<int32_t> numbers) {
    std::string head;
    for (const int32_t number : numbers) append_be32(head, uint32_t(number));
    return head;
}
