/*
 * Takes a user's account at a gateway through its whole life: it is registered, logged in along
 * with his presence, tried again after errors, and removed. The tests play the gateway by hand,
 * feeding in its stanzas and comparing the text our server sends, while waits of whole seconds
 * drive the timed passes. Entering an account leads to a request for the form, then to the
 * filled-in form, and after the gateway's consent to his presence. What must outlast a restart
 * lies in tu.dat, a header of 500 bytes followed by records of the same size, and the last tests
 * damage that file on purpose.
 */
#include <sys/stat.h>

#include "gateways/jabber_names.h"
#include "gateways/jabber_prefs.h"
#include "gateways/jabber_site.h"
#include "gateways/jabber_transports.h"

namespace {

// Adds to the shared site a way to measure delays and a look at the first record of tu.dat.
class JabberAccount : public jabber_site {
protected:
    // The seconds until our server sends something, which must be this.
    int seconds_until(const std::string& expected) {
        // Gives up after 99 seconds of silence and returns 0, which no expected delay matches.
        for (int seconds = 1; seconds < 100; seconds++) {
            wait(1);
            // Kept in a variable because reading empties the output: a second call would find
            // nothing to compare.
            const std::string stanzas = sent();
            if (stanzas.empty()) continue;
            EXPECT_EQ(stanzas, expected);
            return seconds;
        }
        return 0;
    }

    // The first record follows the header at 500. Its last three bytes, a bar and the line end,
    // are left out, and the trim takes off the padding before them.
    std::string record() const { return std::string(str_trim(tu_dat().substr(500, 497))); }
};

// A wait ends at the next of the passes, which are 5 seconds apart.
#define EXPECT_WAIT(seconds, expected)                                                                                 \
    EXPECT_PRED2([](int got, int least) { return got >= least && got < least + 5; }, seconds_until(expected), seconds)

std::string from_gateway(const std::string& name, const std::string& attributes, const std::string& content = "") {
    return "<" + name + " from='gw.test' to='bob@im.test' " + attributes + ">" + content + "</" + name + ">";
}

TEST_F(JabberAccount, ItIsRegisteredFollowsHisPresenceAndIsRemoved) {
    link();
    // Throws away what linking has sent, so that the next look shows only what the account causes.
    sent();
    enter_account("12345|p&w");
    EXPECT_EQ(sent(), "");  // he is offline
    log_in(bob);
    set_state(presence_idle);
    set_state(presence_online);
    EXPECT_EQ(sent(), form_request);

    // A form for someone already registered. Of its fields the key has to come back unchanged, the
    // old user name is replaced, and the instructions are dropped.
    const std::string form = "<query xmlns='jabber:iq:register'><registered/><instructions>Do</instructions>"
                             "<username>old</username><password/><nick/><key>7</key></query>";
    // The same form from a contact at the gateway, instead of the gateway itself, is ignored.
    EXPECT_EQ(say("<iq type='result' id='reg_req' from='666@gw.test' to='bob@im.test'>" + form + "</iq>"), "");
    EXPECT_EQ(say(from_gateway("iq", "id='reg_req' type='result'", form)),
              "<iq from='bob@im.test' to='gw.test' id='reg' type='set'><query xmlns='jabber:iq:register'><registered/>"
              "<key>7</key><username>12345</username><password>p&amp;w</password><nick>bob</nick></query></iq>");
    confirm_registration();
    EXPECT_EQ(entry().status, transport_status::connected);
    // The first digit marks a record in use, the second a registered account, and the third that
    // the gateway counts him as logged in. The fourth turns to 1 below, while the removal awaits
    // its confirmation.
    EXPECT_EQ(record(), "1110--|bob|gw.test|@icq|ICQ|12345|p&w|");

    set_state(presence_idle);
    set_state(presence_offline);
    // Being back at once does not log him in at once: the third digit stays 0 until the pause of
    // at least 8 seconds is over.
    set_state(presence_online);
    EXPECT_EQ(sent(), presence_start + "><show>away</show></presence>" + unavailable);
    EXPECT_EQ(record(), "1100--|bob|gw.test|@icq|ICQ|12345|p&w|");
    EXPECT_WAIT(8, available);
    EXPECT_EQ(entry().status, transport_status::connecting);
    EXPECT_EQ(say(from_gateway("presence", "")), "");
    EXPECT_EQ(entry().status, transport_status::connected);

    // An empty account means removal. The record is only marked until the gateway confirms, then
    // it becomes "0", and a later pass shortens the file to its bare header.
    enter_account("");
    EXPECT_EQ(sent(), unregistration);
    EXPECT_EQ(record().substr(0, 4), "1111");
    say(from_gateway("iq", "id='unreg_request' type='result'"));
    EXPECT_EQ(record(), "0");
    wait(5);
    EXPECT_EQ(tu_dat().size(), 500u);
}

TEST_F(JabberAccount, AFailedRegistrationSaysWhyAndACorrectedPasswordIsTried) {
    link();
    user_login_complete(*uinfo_find(1, bob), "", login_state_online, {.client_version = 2905});
    enter_account();
    sent();
    // The reason is the text of the error with line breaks turned into spaces, else the name of
    // its element, else "No Message".
    const std::pair<std::string, std::string> errors[] = {
        {"<error code='406'>Bad\npassword</error>", "Bad password"},
        {"<error type='auth'><not-authorized/><text>No</text></error>", "No"},
        {"<error type='auth'><not-authorized/></error>", "not-authorized"},
        {"", "No Message"},
    };
    for (const auto& [error, why] : errors) {
        say(from_gateway("iq", "id='reg' type='error'", error));
        EXPECT_EQ(entry().status, transport_status::not_connected);
        EXPECT_EQ(failure(), "gw.test said: " + why);
    }
    const auto& updates = user_find_online(bob)->updates;
    // The first update dates from entering the account, the second from the first error. The
    // leading digit tells the client whether the account is still being tried.
    EXPECT_EQ(updates.at(0).key + " " + updates[0].data,
              "transport_status 1 @icq Still trying to connect. Try again in a minute");
    EXPECT_EQ(updates.at(1).data, "0 @icq gw.test said: Bad password");

    enter_account("12345|right");  // so soon that the pause between two requests outlasts that after a change
    // A new password is not sent over the old registration: that one is removed first, and the
    // form is requested after the gateway has confirmed.
    EXPECT_EQ(sent(), unregistration);
    say(from_gateway("iq", "id='unreg_request' type='result'"));
    EXPECT_WAIT(11, form_request);
}

TEST_F(JabberAccount, LoginErrorsAreRetriedEverMoreRarelyAnd407RegistersAnew) {
    connect_bob();
    // Each failure in a row doubles the wait. EXPECT_WAIT allows for the passes, so 22 accepts 22
    // to 26 seconds.
    for (const int seconds : {11, 22, 44}) {
        EXPECT_EQ(say(from_gateway("presence", "type='error'", "<error code='502'>Down</error>")), "");
        EXPECT_EQ(failure(), "gw.test said: Down");
        EXPECT_WAIT(seconds, available);
    }
    say(from_gateway("presence", ""));
    // Here the gateway no longer knows the account, so our server asks for the form at once
    // instead of trying the login again. Left unanswered, it repeats the request after the usual
    // pause.
    EXPECT_EQ(say(from_gateway("presence", "type='error'", "<error code='407'/>")), form_request);
    EXPECT_WAIT(11, form_request);
    confirm_registration();
    // Lets the pause between two requests run out, so that the next one can follow immediately.
    wait(11);
    EXPECT_EQ(say(from_gateway("message", "type='error'", "<error><registration-required/></error>")), form_request);
}

TEST_F(JabberAccount, TheGatewayIsToldHisStateWhenItAsksOrErrsButNotWithoutEnd) {
    connect_bob();
    EXPECT_EQ(say(from_gateway("presence", "type='probe'")), available);
    EXPECT_EQ(say(from_gateway("presence", "type='subscribe'")),
              "<presence from='bob@im.test' to='gw.test' type='subscribed'/>" + available);
    // His state is sent again in case the gateway has lost it, but a second such stanza straight
    // after gets no answer. Otherwise the two sides could go on forever.
    EXPECT_EQ(say(from_gateway("presence", "type='unavailable'")), available);
    EXPECT_EQ(say(from_gateway("presence", "type='unavailable'")), "");

    wait(5);
    std::string minutes;
    for (int minute = 1; minute <= 8; minute++) {
        jabber_every_minute();
        if (sent() == available) minutes += std::to_string(minute);
    }
    // These are two digits, not a number: his presence was repeated in the third minute and in the
    // seventh, four minutes apart.
    EXPECT_EQ(minutes, "37");
}

TEST_F(JabberAccount, AfterARestartHeIsLoggedOutOnceBeforeHeIsLoggedIn) {
    connect_bob();
    // Ends the connections and drops what is in memory without logging him out, so the gateway may
    // still take him for present. That is why "unavailable" has to go first.
    chan_exit();
    jabber_free_all();
    start();
    link();
    log_in(bob);
    set_state(presence_idle);
    set_state(presence_online);
    EXPECT_EQ(seconds_until(unavailable), 4);
    EXPECT_WAIT(8, available);
}

TEST_F(JabberAccount, AGatewayThatCannotBeReachedIsNamedAsTheReason) {
    set("jabber_domain im.test\njabber_server_port " + std::to_string(port) +
        "\njabber_gateway gw.test 127.0.0.1:" + std::to_string(free_port()) + " @icq ICQ Number Password");
    jabber_ini_loaded();
    log_in(bob);
    wait(2);
    EXPECT_EQ(chan_get_num_chans(), 1);  // without an account nobody is called
    enter_account();
    // After 15 seconds the attempt still counts as running, and the next second turns it into a
    // failure with a reason.
    wait(15);
    EXPECT_EQ(entry().status, transport_status::connecting);
    wait(1);
    EXPECT_EQ(failure(), "Could not connect to transport server at gw.test (maybe im.test:5269 is not accessible from "
                         "the internet)");
}

TEST_F(JabberAccount, ItGoesWithItsUser) {
    connect_bob();
    // The account is not removed within this call but by the next pass, so the request follows
    // within five seconds.
    ASSERT_TRUE(uinfo_del(1, bob));
    EXPECT_WAIT(1, unregistration);
}

TEST_F(JabberAccount, ItGoesWithTheRightToIt) {
    use_groups("permission_groups.eg");
    connect_bob();
    // The flag is set on the group and not on bob, and a pass notices it without a new login.
    uinfo_setf2(*user_pgroup_find(default_pgroup()), user_flag2::disable_jabber, true);
    EXPECT_WAIT(1, unregistration);
}

TEST_F(JabberAccount, NamesAreFoundInLowerCaseAndNoneCanPassForAnother) {
    link();
    sent();
    // In an address @ becomes a comma, so the first two names are the same once in lower case, and
    // whoever comes first keeps it. The third has a slash and gets no account. One request is
    // therefore expected from three users.
    for (int uid = 4; const char* name : {"Dora@Home", "dora,home", "far.test/dora"}) {
        add(uid, name);
        log_in(uid);
        user_value_set(uid++, "jabber_gateways", "5||@icq||1|pw|");
    }
    EXPECT_EQ(sent(), str_replace(form_request, "bob", "Dora,Home"));
    say("<iq type='result' id='reg' from='gw.test' to='dora,home@im.test'/>");
    EXPECT_EQ(jabber_transport_find_uid_by_suffix(4, "@ICQ")->status, transport_status::connected);
}

TEST_F(JabberAccount, GatewaysIgnoreCaseInEveryAlphabet) {
    // Lower case alone would not do: ß has to equal ss, the sigma at the end of a word the one
    // inside it, and İ an i with a separate dot.
    const std::pair<const char*, const char*> same[] = {
        {"Ärger", "ärger"}, {"Иван", "иван"},   {"groß", "gross"},
        {"GROẞ", "gross"},  {"ΝΊΚΟΣ", "νίκος"}, {"İpek", "i̇pek"},
    };
    for (const auto& [name, sent_back] : same) EXPECT_EQ(jabber_fold(name), jabber_fold(sent_back));
    EXPECT_NE(jabber_fold("Ärger"), jabber_fold("Arger"));
    // These single bytes are not valid UTF-8. They stay different, as nothing says which letters
    // they are.
    EXPECT_NE(jabber_fold("\xC4"), jabber_fold("\xE4"));

    // Two of our users with one name there: the second gets no account, and no answer that is meant for the first.
    link();
    add(4, "Ärger");
    add(5, "ärger");
    for (const int uid : {4, 5}) {
        log_in(uid);
        user_value_set(uid, "jabber_gateways", "5||@icq||1|pw|");
    }
    EXPECT_EQ(sent(), str_replace(form_request, "bob", "Ärger"));
    say("<iq type='result' id='reg' from='gw.test' to='ärger@im.test'/>");
    EXPECT_EQ(jabber_transport_find_uid_by_suffix(4, "@icq")->status, transport_status::connected);
    EXPECT_FALSE(jabber_transport_find_uid_by_suffix(5, "@icq"));
}

TEST_F(JabberAccount, AGatewayThatIsLostTakesItsContactsAlongAndIsTriedEveryFewMinutes) {
    befriend("Eve", "Eve@icq");
    connect_bob();
    say("<presence from='eve@gw.test' to='bob@im.test'/>");
    EXPECT_EQ(state_of("Eve@icq"), presence_online);
    const std::string error = from_gateway("presence", "type='error'", "<error code='502'>Down</error>");
    // Three errors in one go count as a single failure: the wait is still the first step of 11
    // seconds, not 44.
    say(error + error + error);
    EXPECT_EQ(state_of("Eve@icq"), presence_offline);
    EXPECT_WAIT(11, available);
    int seconds = 0;
    // These are the second to the ninth failure in a row. Doubling would give 352 seconds at the
    // sixth and 2816 at the ninth, but the wait is held at about 300. Only the last one is kept in
    // the variable.
    for (int failures = 0; failures < 8; failures++) {
        say(error);
        for (seconds = 0; sent().empty(); seconds++) wait(1);
    }
    EXPECT_NEAR(seconds, 300, 5);

    // The login sent at the end of the loop has had no answer for a minute, which replaces "Down"
    // as the reason.
    wait(60);
    EXPECT_EQ(failure(), "gw.test does not answer");
}

TEST_F(JabberAccount, OnlyWholeAccountsOfThePreferenceCount) {
    // The leading number is the count of fields in each account: domain, suffix, name, account,
    // password, and with 6 one more that is skipped. An empty domain and name are filled in from
    // the gateway with that suffix. A second account for a suffix, an unknown suffix without a
    // domain, a missing last bar or fewer than 5 fields yield nothing. In the values \b stands for
    // a bar and \c for a colon.
    const std::pair<std::string, std::string> cases[] = {
        {"5||@ICQ||1\\b2|p\\cw|", "gw.test ICQ 1|2 p:w;"},
        {"6|own.test|@own|Own|a||more||@icq||1|pw|more|", "own.test Own a ;gw.test ICQ 1 pw;"},
        {"5||@icq||1|pw||@icq||2|pw||@gone||3|pw|", "gw.test ICQ 1 pw;"},
        {"5||@icq||1|cut of", ""},
        {"4||@icq||1|pw|", ""},
    };
    configure("jabber_gateways_enabled false");  // so that nobody is called
    for (const auto& [value, expected] : cases) {
        user_value_set(bob, "jabber_gateways", value);
        std::string accounts;
        for (const jabber_account& each : jabber_get_user_prefs(bob))
            accounts += each.domain + " " + each.name + " " + each.account + " " + each.password + ";";
        EXPECT_EQ(accounts, expected) << value;
    }
}

TEST_F(JabberAccount, TheSettingsAreReadWithOldDefaultsReplaced) {
    // The first line is skipped for want of words. The last is an old default, whose domain is
    // replaced unless the upgrade is switched off, as it is further down.
    const std::string settings =
        "jabber_gateway too few words\njabber_gateway a.test b.test @a 'A|B' 'A name' 'A word' 0\n"
        "jabber_gateway " +
        std::string(jabber_upgrade_replace()[3].old_value);
    set(settings);
    jabber_ini_loaded();
    EXPECT_EQ(jabber_default_transports_client_info(),
              "5|a.test|@a|A\\bB|A name|A word|yahoo.example.net|@yahoo|Yahoo!|Yahoo Name|Yahoo Password|");
    EXPECT_FALSE(jabber_transport_find_suffix("@A")->subscribe_all);
    set("jabber_gateways_upgrade false\n" + settings);
    jabber_ini_loaded();
    EXPECT_EQ(jabber_transport_find_suffix("@yahoo")->domain, "yahoo.example.com");
}

// ---- tu.dat

TEST_F(JabberAccount, ARecordKeepsItsSizeAndItsFields) {
    // The bar, the backslash and the line break all have a meaning in the file, so each must come
    // back from a field unharmed.
    transport_user stored{"b|ob", "gw.test", "@icq", "I:C\\Q", "1\r\n2", "", true, false, true};
    const transport_user read = jabber_transport_user_parse(jabber_transport_user_to_bf(stored)).value();
    EXPECT_EQ(jabber_transport_user_to_bf(read), jabber_transport_user_to_bf(stored));
    EXPECT_EQ(read.user_name + read.name + read.account + read.password, "b|obI:C\\Q1\r\n2");

    for (std::string transport_user::*field : {&transport_user::user_name, &transport_user::password}) {
        transport_user oversized = stored;
        oversized.*field = std::string(600, '|');
        const std::string bytes = jabber_transport_user_to_bf(oversized);
        // Six bytes from 494 on also prove the length of 500, although the field alone had 600.
        // The end of the record stays in place, and it can still be parsed.
        EXPECT_EQ(bytes.substr(494), "   |\r\n");
        EXPECT_TRUE(jabber_transport_user_parse(bytes));
    }
}

TEST_F(JabberAccount, TheFileSurvivesDamageAndAFullDisk) {
    const std::string header = tu_dat();
    ASSERT_EQ(header.size(), 500u);
    EXPECT_EQ(header.find('\0'), 222u);
    const auto live = [](const char* name) {
        return jabber_transport_user_to_bf({name, "gw.test", "@icq", "ICQ", "1", "pw"});
    };

    const small_disk disk(dir / "work", 64);
    if (!disk.mounted()) GTEST_SKIP();
    // Behind the header come a deleted record, bob's at 1000, one that claims to be in use but
    // holds no fields, and a fragment. Only bob's is to be loaded.
    write_file(dir / "work/tu.dat", header + std::string(500, '0') + live("bob") + std::string(500, '1') + "1cut");
    jabber_transport_users_load();
    struct stat file;
    stat((dir / "work/tu.dat").c_str(), &file);
    // The file holds passwords, so nobody but its owner may read it.
    EXPECT_EQ(file.st_mode & 0777, 0600u);

    disk.fill();
    jabber_transport_remove_invalid_entries();  // fails, so the records must keep their places
    entry().registered = true;
    jabber_transport_user_save(entry());
    // Had the failed clean-up already moved bob to the place of the deleted record, this save
    // would have gone to 500.
    EXPECT_EQ(tu_dat().substr(1000, 11), "1100--|bob|");
    for (const char* domain : {"a", "b", "c", "d", "e", "f"})
        jabber_transport_user_save(jabber_transport_user_add("ann", domain));

    disk.free_ballast();
    jabber_transport_remove_invalid_entries();
    // The header, bob and the six accounts of ann make eight. Those six were added while the disk
    // was full, and must reach the file now from memory.
    EXPECT_EQ(tu_dat().size(), 8 * 500u);
    jabber_transport_user_delete_entry(*jabber_transport_find_user("ann", "a"));
    jabber_transport_users_load();
    EXPECT_TRUE(entry().registered);
    EXPECT_EQ(jabber_get_transports_for_user(ann).size(), 5u);
    EXPECT_FALSE(jabber_transport_find_user("ann", "a"));
}

}  // namespace
