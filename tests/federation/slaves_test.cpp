// The slave table and the forms of the link's messages, inside the test's own process.
#include "federation/slaves.h"

#include <sys/stat.h>

#include "base/lib_time.h"
#include "federation/link_groups.h"
#include "hosts/hosts.h"
#include "support/group_fixture.h"
#include "support/set_clock.h"
#include "users/table_site.h"

namespace {

class Slaves : public table_site {
protected:
    Slaves() { set(settings); }

    void load(const std::string& text) {
        write_file(dir / "slaves.dat", text);
        slaves_load();
    }

    static std::string hids() {
        std::string text;
        for (const slaves& slave : slaves_list()) text += std::to_string(slave.hid) + " ";
        return text;
    }

    const std::string settings = "master_ip 10.0.0.1\nport 8140\nusing_https true\nport_tell 443";
};

TEST_F(Slaves, ABadBlockCostsOnlyItself) {
    load("host before.any.block\nhid 3\nHOST three extra\nport\n # port 1\npasword hunter2\n"
         "hid 3\nhost second\nhid 1\nhid 0\nhid 10001\nhost high\nHid\t10000\r\nPORT 81\r\npassword pw\r\n");
    EXPECT_EQ(hids(), "3 10000 ");
    EXPECT_TRUE(slaves_find(3)->host == "three" && slaves_find(3)->port == 8132 && slaves_find(10000)->port == 81);
    EXPECT_TRUE(slaves_valid(10000, "pw") && !slaves_valid(10000, "PW") && !slaves_valid(3, "pw"));
    for (const char* part : {"duplicate hid 3", "10001 to high", "can't be same as master", "(pasword"})
        EXPECT_TRUE(contains(dir.log("error"), part)) << part;
    EXPECT_FALSE(contains(dir.log("error"), "hunter2"));

    slaves one_too_many{.host = "10.0.0.9"};
    EXPECT_FALSE(slave_register(one_too_many));
}

TEST_F(Slaves, SavingKeepsCommentsAndPlacesAndTakesNoLinesFromAValue) {
    load("# Our slaves\n\nhid 7\nhost 10.0.0.7\n# between\nhid 3\nhost 10.0.0.3\nmystery 1\n");
    EXPECT_EQ(slave_next_unused_hid(), 8);
    ASSERT_TRUE(slave_set({.hid = 7, .host = "10.0.0.77", .password = "pw", .max_groups = 2}));
    EXPECT_FALSE(slave_set({.hid = 8, .host = "10.0.0.8"}) || slave_set({.hid = 7, .host = "10.0.0.7"}));
    slaves added{.host = " 10.0.0.9 x", .match_ip = "10.1.*\nmax_groups 999"};
    ASSERT_TRUE(slave_register(added));
    EXPECT_TRUE(added.hid == 9 && match_of(added.password, "^[a-z]{10}$"));
    EXPECT_TRUE(kalto_ismaster() && hosts_getip(9) == "10.0.0.9");
    EXPECT_EQ(hosts_find(1)->port, 8140) << "a slave speaks no TLS with the proxy";

    add(5, "theirs", 3);
    ASSERT_TRUE(slave_delete(3));
    EXPECT_FALSE(slave_delete(3) || uinfo_find(3, 5) || hosts_find(3));
    EXPECT_EQ(read_file(dir / "slaves.dat"),
              "# Our slaves\n\nhid 7\nhost 10.0.0.77\npassword pw\nport 8132\nprogram /parlevo\nmax_groups 2\n"
              "match_ip \n# between\n\nhid 9\nhost 10.0.0.9\npassword " +
                  added.password + "\nport 8132\nprogram /parlevo\nmax_groups 0\nmatch_ip 10.1.*\n\n");
    struct stat status = {};
    EXPECT_TRUE(stat((dir / "slaves.dat").c_str(), &status) == 0 && (status.st_mode & 0777) == 0600);

    ASSERT_TRUE(slave_delete(7) && slave_delete(9));
    EXPECT_TRUE(kalto_is_stand_alone() && !hosts_find(9));
}

TEST_F(Slaves, AFailedSaveChangesNothing) {
    const std::string text = "hid 3\nhost 10.0.0.3\n";
    load(text);
    add(5, "theirs", 3);
    ASSERT_EQ(mkdir((dir / "slaves.tmp").c_str(), 0700), 0);
    slaves added{.host = "10.0.0.9"};
    EXPECT_FALSE(slave_register(added) || slave_delete(3));
    EXPECT_TRUE(hids() == "3 " && uinfo_find(3, 5) && read_file(dir / "slaves.dat") == text);
}

TEST_F(Slaves, ASlaveIgnoresItsTableAndDoesNotLoseIt) {
    set(settings + "\nmaster other.example");
    load("hid 3\nhost 10.0.0.3\npassword pw\n");
    EXPECT_TRUE(slaves_is_ignoring() && !slaves_exist() && !slaves_valid(3, "pw"));
    ASSERT_TRUE(slaves_save());
    EXPECT_EQ(slaves_load2().size(), 1U);
}

TEST(GroupText, CarriesTheRecordButForItsDaysAndUserGroup) {
    set_clock(jan_5_2004);
    gdat group = test_group(7, "a.b Q: x|y", {group_flag::isworld}, 2);
    group.min = 3, group.max = 9, group.tot = 6, group.fmin = 1, group.fmax = 2, group.upto = 11, group.users = 12;
    group.thread_upto = 13, group.nntp_offset = 14, group.created = 15, group.first_not_accepted = 16;
    group.last_post = jan_5_2004 - 60, group.ugroup = 4;
    const std::string line = slave_encode_group(group);
    EXPECT_EQ(line, "2:7:3:9:6:2:1:2:10:8:32:4:0:0:0:0:0:0:0:0:0:0:0:0:0:11:12:13:14:15:16:a.b Q\\c x\\by:60:\r\n");

    set_clock(jan_5_2004 + 1000);  // the reader's clock
    group.days = group.ugroup = 0;
    group.last_post += 1000;
    EXPECT_EQ(slave_decode_group(line), group);
    group.last_post = 0;
    EXPECT_EQ(slave_decode_group(line.substr(0, line.size() - 3)), group);  // a field without its colon is none
    for (const std::string& bad : {std::string(), line.substr(0, 75), "0" + line.substr(1)})
        EXPECT_FALSE(slave_decode_group(bad)) << bad;

    group.last_post = time_now() + 5;
    EXPECT_EQ(slave_encode_last_post(group), 1);
}

}  // namespace
