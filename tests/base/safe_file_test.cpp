#include "base/safe_file.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include <gtest/gtest.h>

#include "base/lib_file.h"
#include "support/data_dir.h"

namespace {

int mode_of(const std::string& path) {
    return static_cast<int>(std::filesystem::status(path).permissions());
}

std::vector<std::string> lines_of(const std::string& path) {
    std::vector<std::string> all;
    for (line_reader lines(path); auto line = lines.next();) all.emplace_back(*line);
    return all;
}

}  // namespace

TEST(SafeFile, AReplacementShowsOnlyWhenCommitted) {
    scratch_dir dir;
    write_file(dir / "a", "old");
    {
        file_replacement abandoned(dir / "a");
        abandoned.write(std::string(200'000, 'x'));
    }
    EXPECT_EQ(read_file(dir / "a"), "old");
    EXPECT_FALSE(file_exists(dir / "a.tmp"));

    write_file(dir / "a.new", std::string(900'000, 'l'));  // left by a writer that was killed
    file_replacement replacement(dir / "a", {.temp_path = dir / "a.new", .sync = true});
    std::string expected;
    for (size_t length : {10, 40'000, 40'000, 5, 100'000, 0, 7}) {
        std::string piece(length, char('a' + expected.size() % 23));
        replacement.write(piece);
        expected += piece;
    }
    EXPECT_EQ(replacement.size(), std::ssize(expected));
    EXPECT_EQ(read_file(dir / "a"), "old");
    EXPECT_TRUE(replacement.commit());
    EXPECT_TRUE(read_file(dir / "a") == expected);
    EXPECT_FALSE(file_exists(dir / "a.new"));
}

TEST(SafeFile, AReplacementKeepsModeAndLinkAndSparesWhatIsNoFile) {
    scratch_dir dir;
    umask(022);
    ASSERT_TRUE(file_replace(dir / "a", "1", {.mode = 0660}));
    EXPECT_EQ(mode_of(dir / "a"), 0660);

    std::filesystem::create_symlink("a", dir / "link");
    ASSERT_TRUE(file_replace(dir / "link", "2"));
    EXPECT_EQ(read_file(dir / "a"), "2");
    EXPECT_EQ(mode_of(dir / "a"), 0660);

    mkfifo((dir / "pipe").c_str(), 0600);
    EXPECT_FALSE(file_replace(dir / "pipe", "3"));
    EXPECT_TRUE(std::filesystem::is_fifo(dir / "pipe"));
    EXPECT_FALSE(file_replace(dir / "missing/a", "4"));
}

TEST(SafeFile, AFullDiskLeavesEveryFileAsItWas) {
    data_dir data;
    scratch_dir dir;
    small_disk disk(dir.path(), 256);
    if (!disk.mounted()) GTEST_SKIP() << "no mounts here";
    const std::string path = dir / "a", large(30'000, 'x');
    write_file(path, "old");
    write_file(data / "large", large);
    disk.fill(8192);  // so that every write below begins well and ends short

    const std::pair<const char*, std::function<bool()>> writers[] = {
        {"replace", [&] { return file_replace(path, large); }},
        {"append", [&] { return file_append(path, large); }},
        {"write_at", [&] { return disk_file(path, open_for::updating).write_at(3, large); }},
        {"copy", [&] { return lib_file_copy(data / "large", path); }},
        {"streamed",
         [&] {
             file_replacement replacement(path);
             replacement.write(std::string(70'000, 'x'));
             replacement.write("this would fit");
             return replacement.commit();
         }},
    };
    int failures = 0;
    for (const auto& [name, write] : writers) {
        EXPECT_FALSE(write()) << name;
        EXPECT_EQ(read_file(path), "old") << name;
        EXPECT_FALSE(file_exists(path + ".tmp")) << name;
        EXPECT_EQ(count_of(data.log("error"), "Could not write {" + path), ++failures) << name;
    }
    disk.free_ballast();
    EXPECT_TRUE(file_append(path, "+new"));
    EXPECT_EQ(read_file(path), "old+new");
}

TEST(SafeFile, AKilledWriterLeavesOneWholeVersion) {
    constexpr size_t size = 400'000;
    scratch_dir dir;
    write_file(dir / "a", std::string(size, 'a'));
    for (int round = 0; round < 20; round++) {
        pid_t writer = fork();
        for (int version = 0; writer == 0; version++) {
            file_replacement replacement(dir / "a");
            for (size_t done = 0; done < size; done += 1000) replacement.write(std::string(1000, 'a' + version % 26));
            if (!replacement.commit()) _exit(1);
        }
        usleep(2000 + 700 * round);  // any moment will do
        kill(writer, SIGKILL);
        int status;
        waitpid(writer, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
        std::string found = read_file(dir / "a");
        ASSERT_TRUE(found == std::string(size, found[0])) << found.size() << " bytes in round " << round;
    }
}

TEST(SafeFile, PositionedReadsNoticeAFileThatIsCutShort) {
    data_dir dir;
    EXPECT_FALSE(disk_file(dir / "a", open_for::updating));
    EXPECT_EQ(errno, ENOENT);

    disk_file file(dir / "a", open_for::creating);
    EXPECT_TRUE(fcntl(file.fd(), F_GETFD) & FD_CLOEXEC);
    EXPECT_EQ(file.append("0123"), 0);
    EXPECT_EQ(file.append("4567"), 4);
    EXPECT_TRUE(file.write_at(2, "xy"));
    EXPECT_EQ(file.read_at(1, 7), "1xy4567");

    ASSERT_TRUE(file.truncate(6));
    char record[4];
    EXPECT_FALSE(file.read_at(4, record, sizeof record));
    EXPECT_EQ(file.read_at(4, 4), std::nullopt);
    EXPECT_EQ(file.read_at(0, size_t{1} << 50), std::nullopt);  // a damaged length
    EXPECT_EQ(file.read_up_to(4), "45");
    EXPECT_EQ(file.read_up_to(99), "");
    EXPECT_TRUE(file.close());
    EXPECT_EQ(file.append("x"), std::nullopt);
    EXPECT_EQ(dir.log("error"), "");
}

TEST(SafeFile, ManyOpenFilesLeaveTheNumbersBelow1024ToSocketsIfTheyMay) {
    data_dir dir;
    write_file(dir / "a", "text");
    for (const rlim_t limit : {1024, 1100}) {
        rlimit usual;
        getrlimit(RLIMIT_NOFILE, &usual);
        const rlimit soft = {limit, usual.rlim_max};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &soft), 0);
        std::vector<disk_file> open;
        for (int i = 0; i < 70; i++) open.emplace_back(dir / "a", open_for::reading);
        for (const disk_file& file : open) EXPECT_EQ(file.read_up_to(0), "text");
        EXPECT_EQ(open.back().fd() >= 1024, limit > 1024);
        EXPECT_TRUE(fcntl(open.back().fd(), F_GETFD) & FD_CLOEXEC);
    }
    EXPECT_EQ(dir.log("error"), "");
}

TEST(LineReader, GivesLinesOfAnyLengthWithTheirPlaces) {
    scratch_dir dir;
    const std::string long_line(200'000, 'l'), to_the_edge(64 * 1024 - 1, 'e');  // its CR LF lies across two reads
    write_file(dir / "a", to_the_edge + "\r\n\n" + long_line + "\n" + std::string("a\0b\n", 4) + "cut\r");
    EXPECT_TRUE(lines_of(dir / "a") == (std::vector<std::string>{to_the_edge, "", long_line, {"a\0b", 3}, "cut\r"}));
    write_file(dir / "marked", "\xef\xbb\xbfpath /\r\n\xef\xbb\xbf");
    EXPECT_EQ(lines_of(dir / "marked"), (std::vector<std::string>{"path /", "\xef\xbb\xbf"}));

    line_reader lines(dir / "a", 65'538);
    EXPECT_TRUE(lines.next() == long_line);
    EXPECT_EQ(lines.line_start(), 65'538);
    EXPECT_EQ(lines.line_end(), 265'539);
    lines.next();
    EXPECT_TRUE(lines.line_complete());
    lines.next();
    EXPECT_EQ(lines.line_start(), 265'543);
    EXPECT_FALSE(lines.line_complete());
    EXPECT_EQ(lines.next(), std::nullopt);
    EXPECT_FALSE(lines.failed());
}

TEST(LineReader, TellsAnUnreadableFileFromAMissingOne) {
    scratch_dir dir;
    line_reader missing(dir / "a"), unreadable(dir.path());
    EXPECT_FALSE(missing.next() || missing.failed() || missing.is_open());
    EXPECT_FALSE(unreadable.next());
    EXPECT_TRUE(unreadable.failed());
}
