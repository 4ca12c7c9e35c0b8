// archive.h: ZIP archives as somebody else reads and writes them: Python does.
#pragma once

#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "support/process.h"

struct archive_member {
    std::string name, bytes;
    int method = 0, needed = 0, flags = 0, is_text = 0;
    uint32_t attributes = 0;
    std::string time;  // 2020-1-31-23-59-58
};

inline std::string python(const std::string& script, const std::vector<std::string>& arguments) {
    std::vector<std::string> words{"/usr/bin/env", "python3", "-c", "import sys, zipfile\n" + script};
    words.insert(words.end(), arguments.begin(), arguments.end());
    const run_result result = run(words);
    EXPECT_EQ(result.status, 0) << result.output;
    return result.output;
}

// In their order, with every checksum tested.
inline std::vector<archive_member> members_of(std::string_view archive) {
    const scratch_dir dir;
    write_file(dir / "archive", archive);
    std::istringstream lines(python(R"(
archive = zipfile.ZipFile(sys.argv[1] + "archive")
for n, each in enumerate(archive.infolist()):
    open(sys.argv[1] + str(n), "wb").write(archive.read(each))
    print(each.filename, each.compress_type, each.extract_version, each.flag_bits, each.internal_attr,
          each.external_attr, "-".join(map(str, each.date_time))))",
                                    {dir / ""}));
    std::vector<archive_member> members;
    for (archive_member m; lines >> m.name >> m.method >> m.needed >> m.flags >> m.is_text >> m.attributes >> m.time;) {
        m.bytes = read_file(dir / std::to_string(members.size()));
        members.push_back(m);
    }
    return members;
}

inline std::string names_of(const std::vector<archive_member>& members) {
    std::string names;
    for (const archive_member& each : members) names += (names.empty() ? "" : " ") + each.name;
    return names;
}

inline archive_member member_named(const std::vector<archive_member>& members, std::string_view name) {
    const auto found = std::ranges::find(members, name, &archive_member::name);
    return found == members.end() ? archive_member{.bytes = "(missing)"} : *found;
}

// Of Parlevo.exe and help/read.me, with comments and an extra field. A streamed one has its sizes behind the data.
inline std::string small_package(bool streamed = false) {
    const scratch_dir dir;
    python(R"(
out = open(sys.argv[1], "wb")
class Stream: write, flush = out.write, out.flush
with zipfile.ZipFile(Stream() if sys.argv[2] else out, "w", zipfile.ZIP_DEFLATED) as archive:
    archive.comment = b"The comment"
    archive.writestr("Parlevo.exe", "program " * 50)
    help = zipfile.ZipInfo("help/read.me")
    help.extra, help.comment = b"xy\2\0zz", b"Of a member"
    archive.writestr(help, "Read me")
out.close())",
           {dir / "package", streamed ? "streamed" : ""});
    return read_file(dir / "package");
}

inline std::string random_bytes(size_t count) {
    std::mt19937 random(count);
    std::string bytes(count, '\0');
    for (char& byte : bytes) byte = char(random());
    return bytes;
}

inline std::string random_words(size_t bytes) {
    std::mt19937 random(bytes);
    std::string text;
    while (text.size() < bytes) text += "word" + std::to_string(random() % (1 + random() % 5000)) + " ";
    return text;
}
