// Members, their rights and marks, and subscriptions.
#include <filesystem>

#include "discussions/member_marks.h"
#include "discussions/member_rights.h"
#include "discussions/sub.h"
#include "group_site.h"
#include "user_groups/ugroup.h"
#include "users/loggedin.h"
#include "users/user_dir.h"
#include "users/user_import.h"
#include "web/turns.h"

namespace {

// Runs the membership and subscription code against real files in a test directory and checks both
// what the queries answer and which bytes lie on disk. The fixture starts a site with three groups
// that differ in posting right and privacy, so a case can choose a group by the outcome it needs.
// Many tests call restart() between a change and its check, which proves that the change reached
// the file and was not merely held in memory. State is passed on through the members file of a
// group, the subscription file of a user and the test clock, which pass() moves forward.
class Members : public group_site {
protected:
    static constexpr int open_gid = 1, read_only_gid = 2, private_gid = 3;

    Members() {
        // The 6000 items matter to the tests of marks: a mark beyond the last item is refused, so
        // 6000 is the highest number that works in this group.
        start_with({with_items(test_group(open_gid, " Open", {isgroup, defaultpost}), 6000),
                    with_items(test_group(read_only_gid, " Read only"), 20),
                    with_items(test_group(private_gid, " Private", {isgroup, isprivate, defaultpost}), 20)});
    }

    static std::string members_dat(int gid = open_gid) { return read_file(file_members(gid)); }

    // read, post, moderate, add, change, delete another's item, subscribed
    static std::string rights(int gid, int uid) {
        // One letter or dash per question, in a fixed order, so that a whole set of rights can be
        // compared as one string: "rp----s" is a poster who has joined. Every question is asked
        // for server 1.
        std::string letters;
        const auto note = [&](char letter, bool has) { letters += has ? letter : '-'; };
        note('r', member_can_read(gid, 1, uid));
        note('p', member_can_post(gid, 1, uid));
        note('m', member_can_moderate(gid, 1, uid));
        note('a', member_can_add(gid, 1, uid));
        note('c', member_can_mod(gid, 1, uid));
        // The closing 0 keeps authorship out of the answer; the test of authors passes 1 in its
        // place.
        note('d', member_can_del_item(gid, 1, 1, uid, 0));
        note('s', member_issub(gid, 1, uid));
        return letters;
    }
};

// Pins the 728-byte record byte by byte, because existing files are read by these offsets. A field
// that moved would still survive encoding and decoding, so a round trip alone would not notice it.
TEST_F(Members, EveryFieldLiesAtItsOffset) {
    const std::pair<size_t, bool member_struct::*> flags[] = {
        {20, &member_struct::send_im},    {22, &member_struct::auto_open},   {28, &member_struct::can_post},
        {29, &member_struct::can_add},    {30, &member_struct::can_mod},     {31, &member_struct::banned},
        {32, &member_struct::sendmail},   {33, &member_struct::is_explicit}, {34, &member_struct::delete_it},
        {35, &member_struct::subscribed}, {36, &member_struct::temporary},   {37, &member_struct::read_default},
        {38, &member_struct::moderator}};
    for (const auto& [offset, flag] : flags) {
        member_struct member;
        member.*flag = true;
        // A default member encodes to nothing but zeros, so the flag under test must account for
        // the one byte that differs.
        EXPECT_EQ(member_encode(member), std::string(728, 0).replace(offset, 1, "\1"));
        EXPECT_EQ(member_decode(member_encode(member)), member);
    }

    // The name is longer than its field on purpose: 59 of the 70 letters are stored from offset
    // 39, which leaves a zero at 98 before the address begins at 99.
    member_struct member{
        .hid = 2, .uid = 9, .display = std::string(70, 'd'), .email = "e@x", .min_rating = -2, .mark_time = 77};
    member_struct_set_read(member, 13, true);
    member_struct_set_rating(member, 10, 5);
    mark_window_set(member.watch, 40, true);
    mark_window_set(member.ignore, 41, true);
    std::string expected(728, 0);
    const auto put = [&](size_t offset, const std::string& bytes) { expected.replace(offset, bytes.size(), bytes); };
    put(4, record_head({2, 9}));
    put(21, "\xFE");
    put(24, record_head({77}));
    put(39, std::string(59, 'd'));
    put(99, "e@x");
    // A window is a number rounded up to a multiple of 8, then bits counted downwards from it.
    // Item 13 gives 16, and 16 - 13 = 3 sets bit 3, which is 0x08.
    put(200, record_head({16}) + "\x08");
    // A rating takes three marks, starting at three times the item number. Item 10 has marks 30 to
    // 32, so the window ends at 32, and the rating 5, binary 101, sets marks 30 and 32, which
    // gives 0x05.
    put(332, record_head({32}) + "\x05");
    put(464, record_head({40}) + "\x01");
    // Item 41 rounds up to 48, and 48 - 41 = 7 sets the top bit, 0x80. Item 40 above is a multiple
    // of 8 already and so lands in bit 0.
    put(596, record_head({48}) + "\x80");
    EXPECT_EQ(member_encode(member), expected);
    // What was cut or rounded on the first encoding must not change again, or records would drift
    // each time they are rewritten.
    EXPECT_EQ(member_encode(member_decode(expected)), expected);
}

// Without a record the flags of the group decide; with one, the record does. That is why a blank
// record in the open group takes the right to post away, while in the private group a record is
// what opens reading. can_mod brings changing as well as deleting, moderator just deleting. A ban
// overrides the rights beside it, but not those that ann has of her own.
TEST_F(Members, RightsComeFromTheGroupAndTheRecord) {
    const member_rights all{.can_post = true, .can_add = true, .can_mod = true, .moderator = true};
    member_rights all_but_banned = all;
    all_but_banned.banned = true;
    const struct {
        int gid, uid;
        std::optional<member_rights> record;
        const char* expected;
    } cases[] = {
        {open_gid, bob, {}, "rp-----"},
        {open_gid, -1, {}, "rp-----"},
        {read_only_gid, bob, {}, "r------"},
        {private_gid, bob, {}, "-------"},
        {99, bob, {}, "-------"},
        {open_gid, bob, member_rights{}, "r-----s"},
        {private_gid, bob, member_rights{.can_post = true}, "rp----s"},
        {private_gid, bob, member_rights{.can_add = true}, "r--a--s"},
        {private_gid, bob, member_rights{.can_mod = true}, "r-m-cds"},
        {private_gid, bob, member_rights{.moderator = true}, "r-m--ds"},
        {open_gid, bob, all_but_banned, "-------"},
        {private_gid, ann, all_but_banned, "rpmacd-"},
    };
    for (const auto& each : cases) {
        // Clears what the case before has left, since several cases share a group and a user.
        member_del_all(each.gid);
        if (each.record) {
            ASSERT_TRUE(member_local(each.gid, {1, each.uid}, {}, *each.record));
        }
        // The loop variable is a reference into the array, so the subtraction gives the index of
        // the failing case.
        EXPECT_EQ(rights(each.gid, each.uid), each.expected) << "case " << &each - cases;
    }
    // The same gid can belong to a group of another server. Carl has no record here, and below he
    // has one with full rights in the local group 3; neither may open the private group of server
    // 2.
    EXPECT_FALSE(member_can_read2(test_group(open_gid, " Theirs", {isprivate}, 2), 1, carl));
    ASSERT_TRUE(member_local(private_gid, {1, carl}, {}, all));
    EXPECT_FALSE(member_can_read2(test_group(private_gid, " Theirs", {isprivate}, 2), 1, carl))
        << "only the id is the same";
}

// Reading depends on the user group, posting and subscribing on the member record, so the two have
// to be combined. Bob receives and Carl can merely see, which is not enough to be let in.
TEST_F(Members, AUserGroupAdmitsOnlyItsReceivers) {
    ugroup_init();
    ASSERT_TRUE(ugroup_add({.name = "Staff", .hid = 1, .ugid = 7}));
    umember_list staff;
    staff.add(umember_create(1, bob, "Bob", umember_flag::receive));
    staff.add(umember_create(1, carl, "Carl", umember_flag::can_see));
    ASSERT_TRUE(umembers_save(7, staff));
    gdat restricted = *group_local(open_gid);
    restricted.ugroup = 7;
    ASSERT_TRUE(group_setrec(restricted));

    EXPECT_EQ(rights(open_gid, bob), "r------");
    // A mark creates a record, but that record must count neither as joining nor as leave to post.
    ASSERT_TRUE(member_set_read(open_gid, 1, bob, 1, true));
    EXPECT_EQ(rights(open_gid, bob), "r------");
    for (const int uid : {bob, carl}) ASSERT_TRUE(member_local_default(open_gid, {1, uid}, {}));
    EXPECT_EQ(rights(open_gid, bob), "rp----s");
    // Carl's record says that he has joined, yet he can read nothing, because the user group is
    // asked as well.
    EXPECT_EQ(rights(open_gid, carl), "------s");
}

TEST_F(Members, AnAuthorMayDeleteHisOwnUnlessHeIsBanned) {
    const int n = post(read_only_gid);
    EXPECT_TRUE(member_can_del_item(read_only_gid, n, 1, bob, 1));
    EXPECT_FALSE(member_can_del_item(read_only_gid, n, 1, carl, 1));
    // An item that does not exist has no author. If its blank author were compared with user 0 of
    // server 0, the two would match and the deletion would be allowed.
    EXPECT_FALSE(member_can_del_item(read_only_gid, n + 1, 0, 0, 1)) << "nobody is not the author of nothing";
    ASSERT_TRUE(member_local_ban(read_only_gid, 1, bob, "Bob"));
    EXPECT_FALSE(member_can_del_item(read_only_gid, n, 1, bob, 1));
}

TEST_F(Members, MarksOpenNoDoor) {
    // A private group he is not in, a group that does not exist and a negative id. All three must
    // refuse before anything is written, hence the check that no directory has appeared.
    for (const int gid : {private_gid, 99, -4}) {
        EXPECT_FALSE(member_set_min_rating(gid, 1, bob, 2) || member_set_watching(gid, 1, bob, 1, true) ||
                     member_set_rating(gid, 1, bob, 1, 5) || member_set_read_all(gid, 1, bob, 0, true));
        EXPECT_EQ(rights(gid, bob), "-------");
        EXPECT_FALSE(file_exists(file_items_dir(gid)));
    }
    EXPECT_FALSE(member_set_read(open_gid, -1, -1, 1, true)) << "visitors would share one record";

    // The mark is made while the group is open and leaves a record behind. Once the group turns
    // private, that record must not pass for a membership.
    ASSERT_TRUE(member_set_min_rating(open_gid, 1, bob, 2));
    EXPECT_EQ(member_get_min_rating(open_gid, 1, bob), 2);
    gdat closed = *group_local(open_gid);
    closed.flags.set(isprivate);
    ASSERT_TRUE(group_setrec(closed));
    EXPECT_EQ(rights(open_gid, bob), "-------");
}

// Marks come first, then joining, then rights given from outside, then new choices by the user
// himself. All of it has to end up in one record, in which each step replaces its own part and
// leaves the rest.
TEST_F(Members, JoiningAndNewChoicesKeepMarksAndRights) {
    ASSERT_TRUE(member_set_rating(open_gid, 1, bob, 10, 4) && member_set_read(open_gid, 1, bob, 11, true) &&
                member_set_ignoring(open_gid, 1, bob, 12, true) && member_set_min_rating(open_gid, 1, bob, 3));
    ASSERT_TRUE(member_local_default(open_gid, {1, bob, "Bob", "bob@x"}, {.sendmail = true}));
    EXPECT_EQ(rights(open_gid, bob), "rp----s");
    // member_local sets the rights as given, so the right to post that came with joining is gone
    // afterwards. The call after it goes through member_local_default, which changes choices, name
    // and address but keeps the moderator.
    ASSERT_TRUE(member_local(open_gid, {1, bob, "Bob", "bob@x"}, {}, {.moderator = true}));
    ASSERT_TRUE(member_local_default(open_gid, {1, bob, "Robert", "rob@x"}, {.send_im = true}));

    restart();
    // One head of 4 bytes and one record: neither joining nor the later changes have added a
    // second record for the same user.
    EXPECT_EQ(members_dat().size(), 4 + 728u);
    EXPECT_EQ(rights(open_gid, bob), "r-m--ds");
    EXPECT_EQ(member_find(open_gid, 1, bob)->display, "Robert");
    // The choices are replaced as a whole, not merged: sendmail was on before and is off because
    // the last call did not name it.
    EXPECT_TRUE(member_send_im(open_gid, 1, bob) && !member_sendmail(open_gid, 1, bob));
    EXPECT_TRUE(member_get_read(open_gid, 1, bob, 11) && member_get_ignoring(open_gid, 1, bob, 12));
    EXPECT_EQ(member_get_rating(open_gid, 1, bob, 10), 4);
    EXPECT_EQ(member_get_min_rating(open_gid, 1, bob), 3);
}

// If leaving removed the record, the defaults of the group would apply again, and a banned or
// silenced user could regain "rp-----" by leaving. The record therefore stays and carries the
// restriction until he returns.
TEST_F(Members, LeavingShakesOffNeitherABanNorASilence) {
    ASSERT_TRUE(member_local_ban(open_gid, 1, bob, "Bob") && member_local(open_gid, {1, carl}, {}, {}));
    for (const int uid : {bob, carl})
        ASSERT_TRUE(member_local_default(open_gid, {1, uid}, {.sendmail = true, .delete_it = true}));
    EXPECT_EQ(rights(open_gid, bob), "-------");
    EXPECT_EQ(rights(open_gid, carl), "r------");
    EXPECT_FALSE(member_sendmail(open_gid, 1, carl));

    ASSERT_TRUE(member_local_default(open_gid, {1, carl}, {}));
    EXPECT_EQ(rights(open_gid, carl), "r-----s") << "he is back, and still silent";
    // The last argument asks for the record to go altogether, ban included. Bob then has what a
    // stranger has in the open group.
    ASSERT_TRUE(member_local_default(open_gid, {1, bob}, {.delete_it = true}, true));
    EXPECT_EQ(rights(open_gid, bob), "rp-----");
}

TEST_F(Members, AnAddressPostsOnlyWhileItsMemberMay) {
    const member_user user{1, bob, "Bob", "bob@x.example"};
    // The address is given with a name, in angle brackets and in capitals, so the lookup has to
    // take it out and ignore case.
    const auto posts = [] { return member_email_can_post(private_gid, "\"Bob\" <BOB@x.example>"); };
    ASSERT_TRUE(member_local_default(private_gid, user, {.delete_it = true}));
    EXPECT_FALSE(posts());
    ASSERT_TRUE(member_local_default(private_gid, user, {}));
    EXPECT_TRUE(posts());
    ASSERT_TRUE(member_local_default(private_gid, user, {.sendmail = true, .delete_it = true}));
    EXPECT_FALSE(posts());
    // The record can still be found by address after he has left; it is the right to post that
    // must look at whether he is a member.
    EXPECT_TRUE(member_find_email(private_gid, "bob@x.example"));
    ASSERT_TRUE(member_local_default(private_gid, user, {}));
    EXPECT_TRUE(posts()) << "his old record does not hide the new one";

    // Two members now share one address. The lookup settles on Carl, who has asked for mail, and
    // not on Bob, who has not.
    ASSERT_TRUE(member_local_default(private_gid, {1, carl, "", "bob@x.example"}, {.sendmail = true}));
    // Ann has no address at all, so an empty one such as "<>" must be refused before the search,
    // or it would match her.
    ASSERT_TRUE(member_local_default(private_gid, {1, ann, "", ""}, {}));
    EXPECT_EQ(member_find_email(private_gid, "bob@x.example")->uid, carl);
    EXPECT_FALSE(member_find_email_fix(private_gid, "<>"));
}

TEST_F(Members, TheWindowOfMarksSlides) {
    const auto read = [](int n) { return member_get_read(open_gid, 1, bob, n); };
    const auto mark = [](int n) { return member_set_read(open_gid, 1, bob, n, true); };
    // A window holds 1024 items. Marking 2000 moves its end there, so it begins at 2000 - 1023 =
    // 977: that mark is the oldest to survive, and 976 falls out.
    ASSERT_TRUE(mark(976) && mark(977) && mark(1024) && mark(2000));
    EXPECT_TRUE(!read(976) && read(977) && !read(978) && read(1024) && read(2000) && !read(2001));
    const std::string before = members_dat();
    // 976 lies below the window and 6001 above the last item; the rest are no item numbers or
    // would overflow when rounded or multiplied. Ratings have a window of their own that has not
    // moved, so 976 is left out for them.
    for (const int n : {976, 0, -1, 6001, INT32_MAX, INT32_MIN})
        EXPECT_FALSE(mark(n) || (n != 976 && member_set_rating(open_gid, 1, bob, n, 5))) << n;
    EXPECT_FALSE(member_set_read_all(open_gid, 1, bob, 6001, true));
    EXPECT_EQ(members_dat(), before);

    ASSERT_TRUE(member_set_read_all(open_gid, 1, bob, 2003, true));
    // The window now ends at 2008 and begins at 985. Items below it are answered by one default,
    // which is why 1 and 984 count as read. Marks 2004 to 2008 share the last byte with 2003 and
    // must stay clear.
    EXPECT_TRUE(read(1) && read(984) && read(985) && read(2003) && !read(2004) && !read(2008) && !read(2010));
    ASSERT_TRUE(member_set_read_all(open_gid, 1, bob, 2003, false) && mark(5000));
    EXPECT_TRUE(!read(1) && !read(2003) && !read(4999) && read(5000));

    member_struct member;
    for (int n = 1; n <= 400; n++) ASSERT_TRUE(member_struct_set_rating(member, n, n % 5 + 1));
    // Rating 400 uses marks 1200 to 1202, so the window ends at 1208 and begins at 185. Item 62,
    // with marks 186 to 188, is the first that lies wholly inside; 61 would begin at 183.
    for (int n = 62; n <= 400; n++) ASSERT_EQ(member_struct_get_rating(member, n), n % 5 + 1) << n;
    // Three times this number does not fit in 32 bits, so it has to be refused before it is
    // multiplied.
    EXPECT_FALSE(member_struct_set_rating(member, INT32_MAX / 2, 1));
}

TEST_F(Members, EditsAndMovesChangeEverybodysReadMarks) {
    ASSERT_TRUE(member_set_read(open_gid, 1, bob, 5, true) && member_set_read(open_gid, 1, ann, 5, true));
    for (const int uid : {bob, carl}) ASSERT_TRUE(member_local_default(read_only_gid, {1, uid}, {}));
    // Copying comes before clearing, as when an item is moved: the other way round there would be
    // no read mark left to copy.
    ASSERT_TRUE(member_all_copy_read_status_from(read_only_gid, 20, open_gid, 5) && member_all_set_unread(open_gid, 5));
    restart();
    EXPECT_TRUE(member_get_read(read_only_gid, 1, bob, 20));
    // Carl had not read the source, so his copy stays unread. Ann had, but she has no record in
    // the target group, and copying must not create one.
    EXPECT_FALSE(member_get_read(read_only_gid, 1, carl, 20) || member_find(read_only_gid, 1, ann));
    EXPECT_FALSE(member_get_read(open_gid, 1, bob, 5) || member_get_read(open_gid, 1, ann, 5));
}

TEST_F(Members, OlderFilesAreConvertedAndDamagedOnesLeftAlone) {
    member_struct member{.hid = 1, .uid = bob, .can_post = true};
    member_struct_set_read(member, 5, true);
    const std::string record = member_encode(member), newcomer = member_encode({.hid = 1, .uid = carl});
    // The head is either the number of an older form, 100 for records of 200 bytes and 101 for
    // 332, or the record size itself. Short records are filled up with zeros, longer ones lose
    // their tail, and an incomplete last record is dropped. The last two heads are not known, one
    // of them being 728 with a high bit set.
    const struct {
        std::string file;
        std::optional<std::string> records;  // after it has been used; nothing: refused
    } cases[] = {
        {record_head({100}) + record.substr(0, 200), record.substr(0, 200) + std::string(528, 0)},
        {record_head({101}) + record.substr(0, 332) + "cut", record},
        {record_head({800}) + record + std::string(72, 'x'), record},
        {record_head({728}) + record + record.substr(0, 500), record},
        {"\0", ""},
        {record_head({50}) + record, {}},
        {record_head({0x100002D8}) + record, {}},
    };
    for (const auto& each : cases) {
        write_file(file_members(private_gid), each.file);
        // The file was written behind the back of the running code, so what is in memory has to be
        // forgotten first.
        restart();
        EXPECT_EQ(member_can_post(private_gid, 1, bob), each.records && !each.records->empty());
        EXPECT_EQ(member_add(private_gid, member_decode(newcomer)), each.records.has_value());
        member_remove_deleted(private_gid);
        // A refused file must come through the query, the addition and the clean-up byte for byte,
        // because writing to it would destroy what might still be rescued.
        EXPECT_EQ(members_dat(private_gid), each.records ? record_head({728}) + *each.records + newcomer : each.file);
    }
}

// Asking about five other groups pushes the large one out of memory, so the lookups after it must
// go back to the file. User n sits at index n - 1 of the expected list.
TEST_F(Members, OfManyNobodyIsLostWhenTheirRecordsLeaveTheMemory) {
    constexpr int many = 50'000, groups = 6;
    std::vector<gdat> list;
    for (int gid = 1; gid <= groups; gid++)
        list.push_back(with_items(test_group(gid, " Group " + std::to_string(gid)), 20));
    start_with(list);
    std::vector<member_struct> members;
    for (int uid = 1; uid <= many; uid++)
        members.push_back({.hid = 2, .uid = uid, .can_post = uid % 2 == 0, .moderator = uid == 7});
    write_members(dir.path(), open_gid, members);
    const auto use_the_others = [&] {
        for (int gid = 2; gid <= groups; gid++) member_find(gid, 1, bob);
    };

    ASSERT_EQ(member_find(open_gid, 2, many), members.back());
    use_the_others();
    EXPECT_EQ(member_find(open_gid, 2, 500), members[499]);
    EXPECT_FALSE(member_find(open_gid, 2, many + 1));
    ASSERT_EQ(member_moderators(open_gid).size(), 1u);
    EXPECT_EQ(member_moderators(open_gid)[0], members[6]);
    use_the_others();
    // One change to an existing record and one new record, made just after the group has left
    // memory. Both must be there when it is read again, after the next displacement and after a
    // restart.
    ASSERT_TRUE(member_set_read(open_gid, 2, 501, 5, true) && member_local_default(open_gid, {2, many + 1}, {}));
    // The expected copies are taken afresh, since the calls set more fields than the test names.
    members[500] = member_find(open_gid, 2, 501).value();
    members.push_back(member_find(open_gid, 2, many + 1).value());
    use_the_others();
    EXPECT_EQ(member_list(open_gid), members);
    restart();
    EXPECT_EQ(member_list(open_gid), members);
}

TEST_F(Members, AnotherServerCannotBringUsersWithoutLimit) {
    std::vector<member_struct> members;
    // Ten of the 60,000 are members and the rest have left, but their records still count towards
    // the limit for server 2.
    for (int uid = 1; uid <= 60'000; uid++) members.push_back({.hid = 2, .uid = uid, .delete_it = uid > 10});
    write_members(dir.path(), open_gid, members);
    const auto joins = [](int hid, int uid) { return member_local_default(open_gid, {hid, uid, "Name"}, {}); };
    EXPECT_FALSE(joins(2, 70'000) || member_set_read(open_gid, 2, 70'000, 5, true));
    EXPECT_TRUE(joins(2, 10) && joins(3, 70'000) && joins(1, bob)) << "a member, another server's, and ours";
    // A ban is accepted in spite of the limit; otherwise a full file would keep the very users out
    // of reach whom one wants to shut out.
    EXPECT_TRUE(member_local_ban(open_gid, 2, 70'000, "Eve"));
    // The clean-up removes the records of those who left, and with them the reason for refusing
    // newcomers.
    EXPECT_TRUE(member_remove_deleted(open_gid) && joins(2, 11));
}

TEST_F(Members, ComingAndGoingDoesNotFillTheFile) {
    const size_t before = members_dat().size();
    for (int n = 0; n < 4; n++) {
        // The second half runs after a restart, so a freed record must be recognised as free from
        // the file too, not just from memory.
        if (n == 2) restart();
        ASSERT_TRUE(member_local_default(open_gid, {1, bob}, {.sendmail = true}) && member_issub(open_gid, 1, bob));
        ASSERT_TRUE(member_set_read(open_gid, 1, bob, 5, true));
        // Removal through member_local leaves nothing to be found, unlike leaving by one's own
        // choice, where the record is kept.
        ASSERT_TRUE(member_local(open_gid, {1, bob}, {.delete_it = true}, {}) && !member_find(open_gid, 1, bob));
    }
    ASSERT_TRUE(member_local_default(open_gid, {1, bob}, {}));
    EXPECT_FALSE(member_get_read(open_gid, 1, bob, 5)) << "he begins anew";
    // Five joinings have cost one record, since the freed place was used again. The file may not
    // have existed before, hence at least 4 bytes for its head.
    EXPECT_EQ(members_dat().size(), std::max<size_t>(before, 4) + 728);
}

TEST_F(Members, TheCleanUpDropsWhoLeftAndStaleMarks) {
    // Users 1 and 2 date from 100 days before the clean-up. A membership does not age, so 1 stays;
    // 2 has nothing but a mark, which is stale by then.
    ASSERT_TRUE(member_local_default(open_gid, {2, 1}, {}) && member_set_read(open_gid, 2, 2, 6000, true));
    pass(100 * day_s);
    ASSERT_TRUE(member_local_default(open_gid, {2, 3}, {}) &&
                member_local_default(open_gid, {2, 3}, {.delete_it = true}));
    ASSERT_TRUE(member_set_read(open_gid, 2, 4, 5, true) && member_set_read(open_gid, 2, 5, 6000, true));
    // With 100 as the lowest item, user 4's mark on item 5 refers to nothing any more, while user
    // 5's on 6000 still does. User 6 is kept for a recent choice of rating.
    ASSERT_TRUE(member_set_min_rating(open_gid, 2, 6, 1) && group_setmin(open_gid, 100));

    member_remove_begin();
    while (member_remove_continue()) {
    }
    std::vector<int> kept;
    for (const member_struct& member : member_list(open_gid)) kept.push_back(member.uid);
    EXPECT_EQ(kept, (std::vector{1, 5, 6}));
    // The clean-up has moved the records together. A new mark must find user 5 in his new place,
    // not write to the old one or append another.
    ASSERT_TRUE(member_set_read(open_gid, 2, 5, 5999, true));
    EXPECT_EQ(members_dat().size(), 4 + 3 * 728u);
}

TEST_F(Members, WhoDeclinedIsRememberedAfterTheCleanUpUntilHisAccountGoes) {
    const group_choices by_mail{.sendmail = true}, leaves{.delete_it = true};
    for (const int uid : {bob, carl}) ASSERT_TRUE(member_local_default(open_gid, {1, uid}, by_mail));
    // Bob leaves by himself, Carl is removed by somebody else; just the first is a refusal worth
    // remembering.
    ASSERT_TRUE(member_local_default(open_gid, {1, bob}, leaves) && member_local(open_gid, {1, carl}, leaves, {}));
    pass(100 * day_s);
    ASSERT_TRUE(member_remove_deleted(open_gid));
    EXPECT_TRUE(member_find(open_gid, 1, bob)->declined && !member_joined(open_gid, 1, bob));
    EXPECT_FALSE(member_find(open_gid, 1, carl)) << "somebody else has removed him";
    // Being removed by another afterwards must not wipe out Bob's own refusal, while joining
    // again, further down, does.
    ASSERT_TRUE(member_local(open_gid, {1, bob}, leaves, {}));
    EXPECT_TRUE(member_find(open_gid, 1, bob)->declined);
    ASSERT_TRUE(member_local_default(open_gid, {1, bob}, by_mail));
    EXPECT_FALSE(member_find(open_gid, 1, bob)->declined);
    ASSERT_TRUE(member_local_default(open_gid, {1, bob}, leaves, true));
    EXPECT_FALSE(member_find(open_gid, 1, bob));
}

TEST_F(Members, AFullDiskLosesNobodyAndAdmitsNobody) {
    std::filesystem::create_directories(dir / "items");
    const small_disk disk(dir / "items", 256);
    if (!disk.mounted()) GTEST_SKIP() << "no mounts here";
    for (int uid = 1; uid <= 5; uid++) ASSERT_TRUE(member_local_default(private_gid, {2, uid}, {}));
    // One of the five leaves so that the clean-up below has something to remove and really tries
    // to write.
    ASSERT_TRUE(member_local_default(private_gid, {2, 1}, {.delete_it = true}));
    const std::string old_form = record_head({100}) + member_encode({.hid = 1, .uid = bob}).substr(0, 200);
    write_file(file_members(open_gid), old_form);
    const std::string before = members_dat(private_gid);

    disk.fill();
    EXPECT_FALSE(member_local_default(private_gid, {1, bob}, {}));
    // Memory must not run ahead of the disk: had the failed joining stayed there, Bob could read a
    // private group until the next restart.
    EXPECT_FALSE(member_can_read(private_gid, 1, bob));
    EXPECT_FALSE(member_remove_deleted(private_gid) || member_change_hid(private_gid, 2, 3));
    // This file is in an older form and has to be converted before anything is added, which needs
    // room as well. The old file must remain until the new one is complete.
    EXPECT_FALSE(member_local_default(open_gid, {1, carl}, {}));
    EXPECT_EQ(members_dat(private_gid), before);
    EXPECT_EQ(members_dat(open_gid), old_form);

    disk.free_ballast();
    EXPECT_TRUE(member_local_default(private_gid, {1, bob}, {}) && member_find(open_gid, 1, bob));
}

// ---- Subscriptions

using subs = std::vector<sub_rec>;

TEST_F(Members, ASubscriptionIsWrittenChangedAndDropped) {
    // Nine numbers of 4 bytes make a record of 36. The flags are single bytes read as one number:
    // for sendmail the highest byte is set, for send_im the lowest, and for a dropped subscription
    // the second lowest.
    const auto record = [](int gid, int last_item, int32_t flags, int32_t auto_open) {
        return record_head({0, 7, gid, last_item, 0, 0, 0, flags, auto_open});
    };
    ASSERT_TRUE(sub_do(1, bob, 7, 5, {.sendmail = true, .auto_open = true}) && sub_do(1, bob, 7, 6, {}, 40));
    // No last item is given here, and the 40 from the call before has to survive.
    ASSERT_TRUE(sub_do(1, bob, 7, 6, {.send_im = true}));
    EXPECT_EQ(read_file(file_sub(bob)),
              record_head({100}) + record(5, 0, 0x01010000, 0x01000000) + record(6, 40, 0x00010001, 0));

    const loggedin_entry& session = user_login_complete(*uinfo_find(1, bob), "", login_state_online);
    ASSERT_TRUE(sub_do(1, bob, 7, 5, {.delete_it = true}));
    // Dropping marks the record in its place; 4 is the file's head and 28 the offset of the flags.
    // The record disappears when the next change rewrites the file.
    EXPECT_EQ(int_at(read_file(file_sub(bob)), 4 + 28), 0x00010100);
    EXPECT_FALSE(sub_set_email(bob, 7, 5, true));
    ASSERT_TRUE(sub_set_email(bob, 7, 6, true));
    EXPECT_EQ(read_file(file_sub(bob)), record_head({100}) + record(6, 40, 0x01010001, 0));
    // The session was opened before these changes and holds its own list, which has to follow the
    // file.
    EXPECT_EQ(session.subs, (subs{{7, 6, 40, true, true}}));

    // A directory with something in it stands where the new file would be written, so saving must
    // fail. The value answered afterwards has to be the old 40, not the 50 that was never stored.
    std::filesystem::create_directories(file_sub_new(bob) + "/in the way");
    EXPECT_FALSE(sub_do(1, bob, 7, 6, {}, 50));
    EXPECT_EQ(sub_last_seen(bob, 7, 6), 40);
    EXPECT_FALSE(sub_do(1, 99, 7, 6, {}) || file_exists(file_user_dir(99)));
}

TEST_F(Members, AnImportedUserJoinsHisGroupsAndADeletedOneLeavesThem) {
    // Server 0, a negative group and our own missing group 77 are passed over. Group 8 of server 2
    // is accepted, as it cannot be looked up here.
    write_file(dir / "autosub.dat", "1 2 1\n0 5 1\n1 -3\n1 77\n2 8\n");
    autosub_load();
    write_file(dir / "import.txt", "user=\"dora\" pass=\"abcdefgh\" groups=\"1, 7-3,x,99\"\n");
    vars.last_uid = carl;
    user_import done;
    user_add_do(dir / "import.txt", false, [&](const user_import& result) { done = result; })(turn());
    ASSERT_TRUE(done.ok) << done.reason;
    const int dora = uinfo_find_name(1, "dora")->uid;
    // Of the groups in the import just 1 and 3 exist, and they come before the automatic ones.
    // Group 2 is opened automatically because its line in autosub.dat ends in 1.
    EXPECT_EQ(sub_get(dora), (subs{{1, open_gid}, {1, private_gid}, {2, 8}, {.hid = 1, .gid = 2, .auto_open = true}}));
    EXPECT_EQ(rights(private_gid, dora), "rp----s");

    ASSERT_TRUE(member_local_ban(open_gid, 1, dora, "Dora"));
    sub_del_all(dora);
    // With the account the ban goes too; the number has no user left whom it could concern.
    EXPECT_FALSE(member_find(open_gid, 1, dora) || member_find(private_gid, 1, dora) || file_exists(file_sub(dora)));
}

TEST_F(Members, WhoHasDeletedHisAccountLeavesEvenIfTheServerIsKilledMeanwhile) {
    for (const int gid : {open_gid, private_gid}) {
        ASSERT_TRUE(member_local(gid, {1, bob, "Bob", ""}, {}, {.banned = true}));
        ASSERT_TRUE(sub_do(1, bob, 1, gid, {}));
    }
    user_dir_doom(bob);
    ASSERT_TRUE(uinfo_del(1, bob));
    // The account is gone while the memberships are still there, which is the state a server
    // killed halfway would leave.
    ASSERT_TRUE(member_find(private_gid, 1, bob));

    // Starting up finds the doomed directory and resumes the removal. It is done in turns, so they
    // have to run out before the result can be checked.
    user_dirs_init();
    while (turns_continue()) {
    }
    EXPECT_FALSE(member_find(open_gid, 1, bob) || member_find(private_gid, 1, bob));
    EXPECT_FALSE(file_exists(file_user_dir(bob)) || uinfo_find(1, bob, true));
}

TEST_F(Members, AutomaticSubscriptionsAreSavedAsTheyChange) {
    write_file(dir / "autosub.dat", "1 5 1\n1 7\n1 5\n");
    autosub_load();
    ASSERT_TRUE(autosub_set(1, 7, true, true) && autosub_set(1, 9, true, false));
    // Lines are added at the front on loading, so they come back in reverse, with the new group 9
    // first. A missing third number is saved as 0, and group 5, listed twice, keeps both lines.
    EXPECT_EQ(read_file(dir / "autosub.dat"), "1 9 0\n1 5 0\n1 7 1\n1 5 1\n");
    // Both lines of group 5 have to go, or the one left over would bring the subscription back on
    // the next load.
    ASSERT_TRUE(autosub_set(1, 5, false, false));
    autosub_load();
    EXPECT_TRUE(autosub_check_open(1, 7) && autosub_check(1, 9) && !autosub_check_open(1, 9) && !autosub_check(1, 5));
}

}  // namespace
