#include "client/zip_directory.h"

#include <algorithm>
#include <string_view>

#include "base/bytes.h"
#include "base/emsg.h"
#include "base/safe.h"
#include "base/safe_file.h"

namespace {

constexpr std::string_view local_signature = "PK\3\4", descriptor_signature = "PK\7\x08";
constexpr std::string_view central_signature = "PK\1\2", end_signature = "PK\5\6";
constexpr size_t local_bytes = 30, descriptor_bytes = 16, central_bytes = 46, end_bytes = 22;
constexpr int64_t search_block_bytes = 4096;
constexpr uint16_t flag_has_descriptor = 1 << 3;

// What both headers of a member say: version needed (2), flags (2), method (2), time (4), CRC and two sizes (12).
constexpr size_t shared_bytes = 22, shared_flags_at = 2, shared_crc_at = 10, shared_compressed_at = 14;

std::string shared_fields(const zip_entry& member) {
    std::string bytes;
    for (const uint16_t field : {member.needed, member.flags, member.method}) append_le16(bytes, field);
    for (const uint32_t field : {member.time, member.crc, member.compressed_size, member.size})
        append_le32(bytes, field);
    return bytes;
}

zip_result invalid(const std::string& why) {
    zipwarn(why);
    return zip_result::invalid;
}

zip_result read_bytes(const disk_file& archive, int64_t offset, size_t count, std::string& bytes) {
    std::optional<std::string> found = archive.read_up_to(offset, count);
    if (!found) return zip_result::read_failed;
    bytes = std::move(*found);
    return bytes.size() == count ? zip_result::ok : zip_result::cut_short;
}

// The last signature in the file counts.
zip_result find_end_record(const disk_file& archive, int64_t& offset) {
    for (int64_t end = archive.size(); end > 0; end -= search_block_bytes) {
        const int64_t start = std::max<int64_t>(end - search_block_bytes, 0);
        const std::optional<std::string> block = archive.read_up_to(start, end - start + end_signature.size() - 1);
        if (!block) return zip_result::read_failed;
        if (const size_t at = block->rfind(end_signature); at != block->npos) {
            offset = start + at;
            return zip_result::ok;
        }
    }
    return invalid(
        "missing end signature--probably not a zip file (did you remember to use binary mode when you transferred "
        "it?)");
}

// Takes one off the front of `rest`.
zip_result take_entry(std::string_view& rest, zip_entry& member) {
    if (!rest.starts_with(central_signature)) return invalid("the central directory holds something else");
    if (rest.size() < central_bytes) return zip_result::cut_short;
    const char* at = rest.data();
    const size_t name = get_le16(at + 28), extra = get_le16(at + 30), comment = get_le16(at + 32);
    if (rest.size() < central_bytes + name + extra + comment) return zip_result::cut_short;
    member = {.made_by = get_le16(at + 4),
              .needed = get_le16(at + 6),
              .flags = get_le16(at + 8),
              .method = get_le16(at + 10),
              .time = get_le32(at + 12),
              .crc = get_le32(at + 16),
              .compressed_size = get_le32(at + 20),
              .size = get_le32(at + 24),
              .first_disk = get_le16(at + 34),
              .internal_attributes = get_le16(at + 36),
              .external_attributes = get_le32(at + 38),
              .offset = get_le32(at + 42),
              .name = {at + central_bytes, name},
              .extra = {at + central_bytes + name, extra},
              .comment = {at + central_bytes + name + extra, comment}};
    rest.remove_prefix(central_bytes + name + extra + comment);
    return zip_result::ok;
}

zip_result compare_headers(std::string local, const zip_entry& member) {
    std::string central = shared_fields(member);
    for (std::string* fields : {&local, &central}) (*fields)[shared_flags_at + 1] &= 0x1f;  // 13 to 15 are reserved
    if (local == central) return zip_result::ok;
    zipwarn("local and central headers differ for " + member.name);
    for (size_t at = 0; at < shared_bytes; at++)
        if (local[at] != central[at])
            zipwarn(str_format(" offset %u--local = %02x, central = %02x", unsigned(at), uint8_t(local[at]),
                               uint8_t(central[at])));
    return zip_result::invalid;
}

zip_result check_local_header(const disk_file& archive, const zip_entry& member, int64_t directory_start) {
    std::string header;
    zip_result result = read_bytes(archive, member.offset, local_bytes + member.name.size(), header);
    if (result != zip_result::ok) return result;
    if (!header.starts_with(local_signature)) return invalid("local header not found for " + member.name);
    if (get_le16(&header[26]) != member.name.size())
        return invalid("name lengths in local and central differ for " + member.name);
    if (!header.ends_with(member.name)) return invalid("names in local and central differ for " + member.name);

    std::string fields = header.substr(local_signature.size(), shared_bytes);
    const uint32_t local_size = get_le32(&fields[shared_compressed_at]);
    int64_t end = int64_t(member.offset) + header.size() + get_le16(&header[28]) +
                  (local_size ? local_size : member.compressed_size);
    if (get_le16(&fields[shared_flags_at]) & flag_has_descriptor) {
        std::string descriptor;
        result = read_bytes(archive, end, descriptor_bytes, descriptor);
        if (result != zip_result::ok) return result;
        if (!descriptor.starts_with(descriptor_signature))
            return invalid("extended local header not found for " + member.name);
        fields = fields.substr(0, shared_crc_at) + descriptor.substr(descriptor_signature.size());
        end += descriptor_bytes;
    }
    result = compare_headers(fields, member);
    if (result != zip_result::ok || end <= directory_start) return result;
    return invalid("the central directory begins within " + member.name);  // which we would write over
}

zip_result read_members(const disk_file& archive, size_t directory_size, zip_directory& directory) {
    std::string bytes;
    zip_result result = read_bytes(archive, directory.start, directory_size, bytes);
    for (std::string_view rest = bytes; result == zip_result::ok && !rest.empty();) {
        zip_entry& member = directory.members.emplace_back();
        result = take_entry(rest, member);
        if (result != zip_result::ok) break;
        result = member.name.empty()
                     ? invalid("zero-length name for entry #" + std::to_string(directory.members.size()))
                     : check_local_header(archive, member, directory.start);
    }
    return result;
}

}  // namespace

zip_result readzipfile(const disk_file& archive, zip_directory& directory) {
    int64_t end_at = 0;
    std::string end;
    zip_result result = find_end_record(archive, end_at);
    if (result == zip_result::ok) result = read_bytes(archive, end_at, end_bytes, end);
    if (result == zip_result::ok)
        result = read_bytes(archive, end_at + end_bytes, get_le16(&end[20]), directory.comment);
    if (result != zip_result::ok) return result;
    const size_t count = get_le16(&end[10]);
    if (get_le16(&end[4]) != 0 || get_le16(&end[6]) != 0 || get_le16(&end[8]) != count)
        zipwarn("multiple disk information ignored");

    // Not by the offset that the record gives, which programs that put a stub in front leave as it was.
    const uint32_t directory_size = get_le32(&end[12]);
    directory.start = end_at - directory_size;
    if (directory.start < 0) return invalid("the central directory is larger than the file");
    result = read_members(archive, directory_size, directory);
    if (result != zip_result::ok) return result;
    if (directory.members.size() < count) return invalid("the central directory lacks some members");

    const auto first = std::ranges::min_element(directory.members, {}, &zip_entry::offset);
    if (first != directory.members.end() && first->offset != 0)
        dmsg("%s: found a preamble of %u bytes\n", archive.path().c_str(), first->offset);
    return zip_result::ok;
}

std::string zip_local_header(const zip_entry& member) {
    std::string bytes = std::string(local_signature) + shared_fields(member);
    append_le16(bytes, member.name.size());
    append_le16(bytes, 0);
    return bytes + member.name;
}

std::string zip_directory_bytes(const zip_directory& directory) {
    std::string bytes;
    for (const zip_entry& member : directory.members) {
        bytes += central_signature;
        append_le16(bytes, member.made_by);
        bytes += shared_fields(member);
        for (const std::string* text : {&member.name, &member.extra, &member.comment}) append_le16(bytes, text->size());
        append_le16(bytes, member.first_disk);
        append_le16(bytes, member.internal_attributes);
        append_le32(bytes, member.external_attributes);
        append_le32(bytes, member.offset);
        bytes += member.name + member.extra + member.comment;
    }
    const size_t size = bytes.size();
    bytes += end_signature;
    append_le32(bytes, 0);                         // this disk, and that of the directory
    append_le16(bytes, directory.members.size());  // on this disk
    append_le16(bytes, directory.members.size());
    append_le32(bytes, size);
    append_le32(bytes, directory.start);
    append_le16(bytes, directory.comment.size());
    return bytes + directory.comment;
}

void zipwarn(const std::string& text) {
    wmsg("zip warning: %s\n", text.c_str());
}
