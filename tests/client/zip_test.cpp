#include "client/zip.h"

#include <sys/stat.h>
#include <utime.h>

#include "client/archive.h"
#include "client/sfx.h"
#include "support/data_dir.h"

namespace {

struct Zip : testing::Test {
    data_dir dir;
    std::string archive = dir / "archive";

    zip_source source(const std::string& name, std::string_view bytes, mode_t mode = 0644, time_t changed = 1e9) {
        const std::string path = dir / ("in/" + name);
        const utimbuf times{changed, changed};
        write_file(path, bytes);
        chmod(path.c_str(), mode);
        utime(path.c_str(), &times);
        return {name, path};
    }
    zip_result add(const std::vector<zip_source>& sources) { return zip_add(archive, sources); }
};

TEST_F(Zip, AnotherReaderGetsEveryInputBack) {
    setenv("TZ", "UTC", 1);
    tzset();
    const archive_member inputs[] = {
        {"empty", "", 0},
        {"byte", "a", 0},
        {"letter", std::string(100'000, 'a'), 8},
        {"noise", random_bytes(100'000), 8},
        {"text", random_words(5'000'000), 8},
        {"x.ZIP", std::string(1000, 'a'), 0},
        {"x.zipx", std::string(1000, 'a'), 8},
        {"little_noise", random_bytes(3000), 0},
        {"Español", "ñ", 0},
    };
    std::vector<zip_source> sources;
    for (const archive_member& each : inputs) sources.push_back(source(each.name, each.bytes));
    write_file(archive, small_package());
    ASSERT_EQ(add(sources), zip_result::ok);
    ASSERT_EQ(add({{.name = "byte", .bytes = "again"},
                   source("odd", "x", 0444, 1'000'000'019),
                   source("ancient", "x", 0644, 1000),
                   {"gone", dir / "gone"},
                   {"folder/", dir / "in"},
                   {.name = "folder\\made", .bytes = "here"},
                   {.name = "folder\\made", .bytes = "twice"}}),
              zip_result::ok);

    const std::string bytes = read_file(archive);
    const std::vector<archive_member> members = members_of(bytes);
    EXPECT_EQ(names_of(members),
              "Parlevo.exe help/read.me empty byte letter noise text x.ZIP x.zipx little_noise Español odd ancient "
              "folder/ folder/made");
    const auto got = [&](std::string_view name) { return member_named(members, name); };
    for (const archive_member& each : inputs) {
        EXPECT_TRUE(got(each.name).bytes == each.bytes) << each.name;
        EXPECT_EQ(got(each.name).method, each.method) << each.name;
        EXPECT_EQ(got(each.name).needed, each.method ? 20 : 10) << each.name;
    }
    EXPECT_EQ(got("folder/made").bytes, "here");
    EXPECT_TRUE(got("text").is_text && !got("noise").is_text && got("text").flags == 0);
    EXPECT_EQ(got("odd").time, "2001-9-9-1-47-0");
    EXPECT_EQ(got("ancient").time, "1980-1-1-0-0-0");
    EXPECT_EQ(got("odd").attributes, 0x81240001);
    EXPECT_EQ(got("text").attributes, 0x81A40000);
    EXPECT_TRUE(got("folder/").attributes & 0x10);
    EXPECT_TRUE(bytes.ends_with("The comment") && contains(bytes, std::string("xy\2\0zzOf a member", 17)));
    EXPECT_TRUE(contains(dir.log("error"), "byte - ignoring since it already exists."));
    EXPECT_TRUE(contains(dir.log("error"), "gone - ignoring since can't read/find it."));
}

TEST_F(Zip, TakesEveryKindOfSoundArchive) {
    ASSERT_EQ(add({}), zip_result::ok);
    const std::string empty = read_file(archive);
    EXPECT_EQ(empty, std::string("PK\5\6") + std::string(18, '\0'));
    write_file(dir / "program", "a stub");
    python("with zipfile.ZipFile(sys.argv[1], 'a') as archive: archive.writestr('behind', 'x')", {dir / "program"});

    std::vector<std::string> archives{empty, small_package(true), read_file(dir / "program")};
    for (const size_t comment : {4074, 4075, 4076, 4077, 4078})  // the signature crosses into the search's next block
        archives.push_back(empty.substr(0, 20) + char(comment) + char(comment >> 8) + std::string(comment, 'c'));
    for (const std::string& before : archives) {
        write_file(archive, before);
        ASSERT_EQ(add({}), zip_result::ok);
        EXPECT_TRUE(read_file(archive) == before);
        ASSERT_EQ(add({{.name = "new", .bytes = "one"}}), zip_result::ok);
    }
    EXPECT_EQ(names_of(members_of(read_file(archive))), "new");
}

TEST_F(Zip, ADamagedArchiveIsRefusedAndLeftAlone) {
    const std::string good = small_package();
    const size_t central = good.find("PK\1\2"), end = good.find("PK\5\6");
    const auto with = [&](size_t at, std::string_view bytes) {
        return std::string(good).replace(at, bytes.size(), bytes);
    };
    const std::tuple<std::string, zip_result, const char*> cases[] = {
        {"Only a text\n", zip_result::invalid, "missing end signature"},
        {good.substr(0, good.size() - 1), zip_result::cut_short, ""},
        {with(0, "x"), zip_result::invalid, "local header not found for Parlevo.exe"},
        {with(30, "p"), zip_result::invalid, "names in local and central differ"},
        {with(8, "\x09"), zip_result::invalid, "offset 4--local = 09, central = 08"},
        {with(28, "\xff\x7f"), zip_result::invalid, "begins within Parlevo.exe"},
        {with(central + 28, "\xff\xff"), zip_result::cut_short, ""},
        {with(end + 12, "\1"), zip_result::invalid, "holds something else"},
        {with(end + 12, {"\0", 1}), zip_result::invalid, "lacks some members"},
        {with(end + 15, "\x7f"), zip_result::invalid, "larger than the file"},
    };
    for (const auto& [bytes, result, warning] : cases) {
        write_file(archive, bytes);
        EXPECT_EQ(add({{.name = "new", .bytes = "one"}}), result) << warning;
        EXPECT_TRUE(read_file(archive) == bytes) << warning;
        EXPECT_TRUE(contains(dir.log("warning"), warning)) << warning;
    }
}

TEST_F(Zip, AFailureHalfWayRestoresTheArchive) {
    const std::string before = small_package();
    const zip_source noise = source("noise", random_bytes(200'000));
    write_file(archive, before);
    EXPECT_EQ(add({noise, {"file/", noise.path}}), zip_result::wrong_kind);
    EXPECT_TRUE(read_file(archive) == before);

    mkdir((dir / "small").c_str(), 0700);
    const small_disk disk(dir / "small", 100);
    if (!disk.mounted()) GTEST_SKIP();
    archive = dir / "small/archive";
    write_file(archive, before);
    EXPECT_EQ(add({noise}), zip_result::write_failed);
    EXPECT_TRUE(read_file(archive) == before);
}

TEST_F(Zip, TheSelfExtractorIsStubSettingsAndArchive) {
    const std::string ours = read_file(source_path("src/client/stub/stub.bin")), icon = random_bytes(sfx_icon_bytes);
    const std::string contents = random_bytes(600'000), program = dir / "program";
    const std::string behind_stub =
        "[FE]\nName=N\nZipSize=600000\nExec=E\nDefaultPath=$temp$\\F\nAutoExtract=1\nDelete=1\nNoGUI=1\n" + contents;
    const std::string with_icon = std::string(ours).replace(22'790, 2206, icon.substr(32));
    write_file(archive, contents);
    const std::pair<sfx_options, std::string> cases[] = {
        {{"F", "N", "E"}, ours},
        {{"F", "N", "E", std::nullopt, icon}, with_icon},
        {{"F", "N", "E", "MZ" + ours, icon}, "MZ" + with_icon},
        {{"F", "N", "E", "no icon in here", icon}, "no icon in here"},
    };
    for (const auto& [options, stub] : cases) {
        ASSERT_TRUE(zip_make_sfx2(program, archive, options));
        EXPECT_TRUE(read_file(program) == stub + behind_stub);
    }
    EXPECT_FALSE(zip_make_sfx2(program, dir / "missing", {}));
    EXPECT_FALSE(zip_make_sfx2(program, archive, {.exec = std::string(5000, 'x')}));
    EXPECT_TRUE(read_file(program) == "no icon in here" + behind_stub);
}

}  // namespace
