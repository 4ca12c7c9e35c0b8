#include "core/vars.h"

#include <sys/stat.h>
#include <unistd.h>
#include <utime.h>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "core/kalto.h"
#include "support/data_dir.h"
#include "support/test_server.h"

namespace {

class Counters : public testing::Test {
protected:
    void save_uid(int uid) {
        vars.last_uid = uid;
        ASSERT_TRUE(vars_save());
    }
    static uint32_t uid_in(const std::string& path) { return get_be32(&read_file(path).at(4)); }
    static void age(const std::string& path, int seconds) {
        const utimbuf times = {time(nullptr) - seconds, time(nullptr) - seconds};
        ASSERT_EQ(utime(path.c_str(), &times), 0);
    }

    const data_dir site;
    const std::string file = site / "work/vars.dat", backup = file + "2";
};

}  // namespace

TEST_F(Counters, EveryFieldLiesAtItsOffsetAndComesBack) {
    vars = {.last_uid = 1,
            .last_gid = 2,
            .last_ugid = 3,
            .last_talk_id = 4,
            .last_slave_hid = 5,
            .first_uid = -6,
            .local_hid = 7,
            .version = "0123456789abcdefg",
            .last_master = std::string(200, 'm'),
            .is_running = true,
            .last_time = 0x90000008,
            .last_daily = 12,
            .upgraded = 13,
            .site_number = 14,
            .client_version = 9,
            .new_client_time = 10,
            .files_built = 11};
    vars.reserved.fill('r');
    ASSERT_TRUE(vars_save());

    std::string expected(2004, '\0');
    const std::pair<int, uint32_t> numbers[] = {
        {0, 101}, {4, 1},    {8, 2},   {12, 7},   {32, 9},   {36, 1},   {40, 0x90000008}, {44, 5},  {48, 25532},
        {52, 4},  {184, -6}, {320, 3}, {324, 11}, {328, 10}, {332, 12}, {336, 13},        {340, 14}};
    for (const auto& [offset, number] : numbers) put_be32(&expected[offset], number);
    expected.replace(16, 15, "0123456789abcde").replace(56, 127, 127, 'm').replace(188, 132, 132, 'r');
    EXPECT_EQ(read_file(file), expected);
    EXPECT_FALSE(file_exists(backup));

    vars_record saved = vars;
    saved.version.resize(15);
    saved.last_master.resize(127);
    vars_defaults();
    ASSERT_TRUE(vars_load(true));
    EXPECT_EQ(vars, saved);
}

TEST_F(Counters, TheBackupIsRenewedOnlyWhenItHasRestedAndOnlyByASoundFile) {
    save_uid(1);
    save_uid(2);
    age(backup, -60);  // however slow this machine is
    save_uid(3);
    EXPECT_EQ(uid_in(backup), 1u);
    age(backup, 6);
    save_uid(4);
    EXPECT_EQ(uid_in(backup), 3u);

    age(backup, 6);
    ASSERT_EQ(truncate(file.c_str(), 1000), 0);
    save_uid(5);
    EXPECT_EQ(uid_in(backup), 3u);
    EXPECT_EQ(uid_in(file), 5u);
}

TEST_F(Counters, ADamagedFileGivesWayToTheBackupAndADamagedBackupToZero) {
    save_uid(1);
    save_uid(2);
    const std::string sound = read_file(file), sound_backup = read_file(backup);
    const auto with = [&](uint32_t version, uint32_t check) {
        std::string bytes = sound;
        put_be32(&bytes[0], version);
        put_be32(&bytes[48], check);
        return bytes;
    };
    const std::pair<std::string, const char*> cases[] = {
        {sound.substr(0, 2003), "Could not read full block size (2000 bytes)"},
        {with(99, 25532), "Invalid version value in vars file (99)"},
        {with(101, 0), "Invalid check value in vars file (0!=25532)"},
    };
    for (const auto& [damaged, complaint] : cases) {
        SCOPED_TRACE(complaint);
        write_file(file, damaged);
        write_file(backup, sound_backup);
        vars.last_uid = 9;
        EXPECT_FALSE(vars_load(true));
        EXPECT_EQ(vars.last_uid, 9);
        EXPECT_TRUE(vars_load(false));
        EXPECT_EQ(vars.last_uid, 1);
        EXPECT_EQ(count_of(site.log("info"), complaint), 1);

        write_file(backup, damaged);
        EXPECT_FALSE(vars_load(false));
        EXPECT_EQ(vars, vars_record{});
    }
    write_file(file, with(100, 0));
    EXPECT_TRUE(vars_load(false));
    EXPECT_EQ(vars.last_uid, 2);
}

TEST_F(Counters, AFullDiskLeavesBothFilesAsTheyWere) {
    const small_disk disk(site / "work", 64);
    if (!disk.mounted()) GTEST_SKIP() << "no mounts here";
    save_uid(1);
    save_uid(2);
    age(backup, 60);
    disk.fill();
    vars.last_uid = 3;
    EXPECT_FALSE(vars_save());
    EXPECT_TRUE(contains(site.log("error"), "could not write to {" + site / "work/vars.tmp}"));
    EXPECT_EQ(uid_in(file), 2u);
    EXPECT_EQ(uid_in(backup), 1u);
}

TEST(CountersInTheServer, MarkTheRunAndSurviveACutFile) {
    test_server server;
    const auto number_at = [&](size_t offset) {
        const std::string bytes = server.read("work/vars.dat");
        return bytes.size() == 2004 ? int64_t{get_be32(&bytes[offset])} : -1;
    };
    std::string earlier(2004, '\0');
    put_be32(&earlier[0], 100);
    put_be32(&earlier[4], 41);
    server.write("work/vars.dat", earlier);
    server.write("users.dat", "");

    ASSERT_TRUE(server.start());
    ASSERT_TRUE(eventually([&] { return number_at(36) == 1; }));
    EXPECT_EQ(server.stop(), 0);
    for (const auto& [offset, number] : {std::pair{0, 101}, {12, 1}, {36, 0}, {48, 25532}})
        EXPECT_EQ(number_at(offset), number) << offset;
    EXPECT_STREQ(&server.read("work/vars.dat").at(16), kalto_program_version());

    ASSERT_EQ(truncate(server.path("work/vars.dat").c_str(), 1000), 0);
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(server.wait_for("log/info.log", "Could not read full block size (2000 bytes)"));
    EXPECT_TRUE(server.wait_for("log/info.log", "Trying backup vars file"));
    EXPECT_EQ(server.stop(), 0);
    EXPECT_EQ(number_at(4), 41);
}
