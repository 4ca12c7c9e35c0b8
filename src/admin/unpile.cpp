#include "admin/unpile.h"

#include <cstdio>
#include <vector>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe_file.h"

namespace {

constexpr size_t header_size = 80;

struct pile_header {
    std::string name;
    size_t size;
};

std::optional<pile_header> decode_header(std::string_view bytes) {
    const std::vector<std::string> words = token_split(str_cut(bytes, '\0').before, " ");
    if (words.size() < 2 || !lib_is_number(words[1])) return {};
    return pile_header{words[0], size_t(str_to_int64(words[1]))};
}

void pile_add_file(file_replacement& pile, const pile_entry& entry) {
    const std::optional<std::string> data = lib_file_read(entry.path);
    if (!data || data->empty()) return;
    std::string header = entry.name + " " + std::to_string(data->size());
    if (entry.name.empty() || str_contains(entry.name, " ") || header.size() >= header_size) {
        emsg("Left [%s] out of a pile: a name there has no blank and about 70 characters at most\n",
             entry.name.c_str());
        return;
    }
    header.resize(header_size);
    pile.write(header);
    pile.write(*data);
}

bool unpile_file(const std::string& pile_path, const std::string& destination, const std::string& name,
                 std::string_view data, bool overwrite) {
    if (!outside_path_ok(name)) {
        printf("unpile %s. Refused [%s]: it leads out of the destination\n", pile_path.c_str(), name.c_str());
        return false;
    }
    const std::string path = destination + "/" + name;
    if (str_contains(name, "/")) lib_mkdir(path);
    if (!overwrite && lib_exists(path)) return true;
    if (file_replace(path, data, {.temp_path = path + " .tmp"})) return true;  // no stored name has a blank
    printf("unpile %s. Failed to write to [%s]\n", pile_path.c_str(), path.c_str());
    return false;
}

}  // namespace

bool pile_files(const std::string& pile_path, std::span<const pile_entry> entries) {
    file_replacement pile(pile_path);
    for (const pile_entry& entry : entries) pile_add_file(pile, entry);
    return pile.commit();
}

bool pile(const std::string& pile_path, const std::string& pattern) {
    std::vector<pile_entry> entries;
    for (const std::string& path : wild_find(pattern).names)
        entries.push_back({path, std::string(lib_file_name(path))});
    return pile_files(pile_path, entries);
}

bool unpile3(const std::string& pile_path, const std::string& destination, bool overwrite) {
    lib_mkdir(destination);
    const disk_file pile(pile_path, open_for::reading);
    const int64_t end = pile ? pile.size() : -1;
    if (end < 0) {
        perror(pile_path.c_str());
        printf("Unpile %s. Failed to read it\n", pile_path.c_str());
        return false;
    }
    bool all_written = true;
    for (int64_t offset = 0; end - offset >= int64_t(header_size);) {
        const auto header = decode_header(pile.read_at(offset, header_size).value_or(""));
        const auto data = header ? pile.read_at(offset + header_size, header->size) : std::nullopt;
        if (!data) {
            printf("Unpile %s. It is damaged at byte %ld\n", pile_path.c_str(), offset);
            return false;
        }
        all_written &= unpile_file(pile_path, destination, header->name, *data, overwrite);
        offset += header_size + header->size;
    }
    return all_written;
}

bool unpile2(const std::string& pile_path, const std::string& destination, bool also_original) {
    return unpile3(pile_path, destination, true) &&
           (!also_original || unpile3(pile_path, destination + "/Original/", true));
}

bool unpile(const std::string& pile_path, const std::string& destination) {
    return unpile2(pile_path, destination, true);
}
