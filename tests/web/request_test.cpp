// The chains, what one request may leave for the next, requests that wait, and the figures.
#include "web/request.h"

#include <set>

#include "base/lib_time.h"
#include "users/current_user.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/reply.h"
#include "web/request_site.h"
#include "web/tpl_path.h"

namespace {

std::string ran;  // a letter for each test row that has run

const command_table commands{
    {chain::any_user, first_test_position + 6, "t_last", match::either, [](chan&) { ran += "L"; }},
    {chain::any_user, first_test_position + 1, "t_before", match::pre_action,
     [](chan&) { ran += "A", hprint(form_find("refusal")); }},
    {chain::any_user, first_test_position + 2, "t_exact", match::exact, [](chan&) { ran += "X"; }},
    {chain::any_user, first_test_position + 3, "t_button", match::button, [](chan&) { ran += "B"; }},
    {chain::any_user, first_test_position + 4, "t_prefix", match::prefix, [](chan&) { ran += "P"; }},
    {chain::any_user, first_test_position + 5, "t_open", match::without_token, [](chan&) { ran += "O"; }},
    {chain::admin_user, first_test_position, "t_admin", match::either, [](chan&) { ran += "M"; }},
    {chain::local_user, first_test_position, "t_late", match::either, [](chan&) { ran += "T"; }},
    {chain::no_user, first_test_position, "test", match::exact, [](chan& c) { test_handler(c); }},
};

constexpr const char* keep_alive = "Connection: keep-alive\r\n";

class Request : public request_site {
protected:
    // The rows that have run; "-" when the chain took nothing.
    static std::string offer(bool (*process)(chan&, std::string_view), std::string_view query,
                             std::string_view body = "") {
        cmd_request_reset();
        query_decode(query);
        form_decode_body("", body);
        ran.clear();
        return process(open_chan(), form_find("cmd")) ? ran : ran + "-";
    }

    void log_in(chan& c) {
        cmd_set_chan_user(c, ann, 9);
        cmd_set_cur_chan(c);
    }

    static void park(chan& c) {
        wait_park(c, 20, 7, "asked", [](const wait_answer& answer) {
            hprintf("%d %d %s %s x=%s uid=%d %s", answer.ok, answer.arg, answer.request.c_str(), answer.text.c_str(),
                    form_find("x").c_str(), cmd_cur_uid(), lang_current().c_str());
        });
    }

    Uinf ann{.hid = 1, .uid = 57};
};

}  // namespace

TEST_F(Request, EveryChainHasEachPositionAndEachNameOnce) {
    const std::pair<chain, int> lengths[] = {{chain::no_user, 37},
                                             {chain::update, 6},
                                             {chain::any_user, 106},
                                             {chain::local_user, 168},
                                             {chain::admin_user, 20}};
    for (const auto& [which, length] : lengths) {
        std::set<std::string_view> names;
        for (const command_row& row : chain_rows(which)) {
            if (row.position >= first_test_position) continue;
            EXPECT_TRUE(names.insert(row.name).second) << row.name;
            EXPECT_EQ(size_t(row.position), names.size()) << row.name;
        }
        EXPECT_EQ(names.size(), size_t(length));
    }
}

TEST_F(Request, TheFirstRowThatMatchesWinsWhateverCmdSays) {
    const std::pair<const char*, const char*> cases[] = {
        {"cmd=t_last", "L"},
        {"t_last.x=3", "L"},
        {"t_last=", "-"},
        {"cmd=t_exact&t_last=1", "X"},
        {"t_exact=1", "-"},
        {"cmd=t_last&t_button=Go", "B"},
        {"cmd=t_button", "-"},
        {"cmd=t_prefix12&t_last=1", "P"},
        {"t_prefix=1", "-"},
        {"cmd=t_open&t_last=1", "O"},
        {"cmd=t_open&t_last=1&tok=1_2_3", "L"},
        {"cmd=t_last&t_before=5&t_before.x=1", "AL"},
        {"cmd=t_last&t_before=5&refusal=no", "A"},
        {"t_before=5", "A-"},
    };
    for (const auto& [query, expected] : cases) EXPECT_EQ(offer(process_any_user_commands, query), expected) << query;
    EXPECT_EQ(offer(process_any_user_commands, "cmd=t_last", "t_button=Go"), "B");
    EXPECT_EQ(offer(process_any_user_commands, "cmd=t_last&t_button=Go", "t_button="), "L");
}

TEST_F(Request, TheAdministratorsCommandsStandInTheMiddleOfTheLocalChain) {
    EXPECT_EQ(offer(process_local_user_commands, "cmd=t_late"), "T");
    EXPECT_EQ(offer(process_local_user_commands, "cmd=t_late&t_admin=1"), "M");
    EXPECT_EQ(offer(process_local_user_commands, "cmd=t_late&cmd_restart=1"), "");
    EXPECT_TRUE(contains(cmd_get_hbuf(), "You must be an administrator"));
    EXPECT_EQ(offer(process_local_user_commands, "cmd=login_check&t_admin=1"), "");
    EXPECT_EQ(cmd_get_hbuf(), "page YES");
}

TEST_F(Request, NothingOfARequestReachesATimerOrTheNextRequest) {
    load_test_language("");
    const auto expect_clean = [] {
        EXPECT_FALSE(cur.user.inf || cur.user.uid || cur.user.isroot || cur.user.isroot2 || cur.is_admin_cmd);
        EXPECT_FALSE(cur.is_zelvik_client || cur.reply.not_found || cur.reply.failed_file_download);
        EXPECT_EQ(cur.user.token + form_find("left") + tpl_get("left") + cmd_get_hbuf(), "");
        EXPECT_EQ(file_tpl_tree(), "tpl");
        EXPECT_EQ(lang_current(), "English");
        EXPECT_EQ(lib_cur_time_offset(), 0);
    };
    const auto leave_everything = [&](chan& c) {
        log_in(c);
        cur.user.isroot = cur.user.isroot2 = cur.is_admin_cmd = true;
        cur.reply.not_found = cur.reply.failed_file_download = true;
        cmd_set_client_mode(true);
        file_set_is_pages(true);
        form_add("left", "1");
        tpl_set("left", "1");
        hprint("left");
        lang_set("Test");
        lib_set_time_offset(3600);
    };
    chan& shared = open_chan();
    test_handler = leave_everything;
    serve(shared, get_request("/?cmd=test", keep_alive));
    expect_clean();
    EXPECT_EQ(cur.chan, nullptr);

    serve(shared, get_request("/img/a.gif?lang=Test&left=1", keep_alive));
    expect_clean();

    leave_everything(shared);  // as a careless timer might
    bool checked = false;
    test_handler = [&](chan& c) {
        expect_clean();
        checked = !c.user && c.token_num == 0;
    };
    serve(shared, get_request("/?cmd=test"));
    EXPECT_TRUE(checked);
}

TEST_F(Request, AParkedRequestResumesWithItsOwnFieldsUserAndLanguage) {
    load_test_language("");
    chan& c = open_chan();
    test_handler = [&](chan& asking) { log_in(asking), park(asking); };
    EXPECT_EQ(serve(c, post_request("/", "cmd=test&x=first", keep_alive) + get_request("/blank.htm", keep_alive)), "");
    EXPECT_EQ(body_of(answer_of([](chan&) { hprint("other"); }, "&x=other")), "other");

    wait_command_results(c.id, 7, true, true, "yes");
    EXPECT_EQ(body_of(take_output(c)), "1 7 asked yes x=first uid=57 English");
    EXPECT_EQ(cur.user.uid, 0);
    wait_command_results(c.id, 7, true, true, "too late");
    EXPECT_EQ(body_of(serve(c, "")), "<html></html>");

    // The next one on this connection has no session, and must not get Ann's.
    test_handler = park;
    serve(c, get_request("/?cmd=test&x=second&lang=Test"));
    c.wait_deadline = time_now();
    chan_idle();
    EXPECT_EQ(body_of(take_output(c)), "0 7 asked No reply from remote server x=second uid=0 Test");
}

TEST_F(Request, AServersLateAnswerDoesNotGoToTheNextRequestOnTheConnection) {
    using sender = std::function<void(std::string_view text)>;
    const std::function<sender(chan&)> ways[] = {
        [](chan& c) -> sender {
            return [tell = host_wait_command_cb(c)](std::string_view text) { tell({.ok = true, .text = text}); };
        },
        [](chan& c) -> sender { return [id = master_request_id(c)](auto text) { master_wait_results(id, text); }; },
    };
    for (const auto& ask : ways) {
        chan& c = open_chan();
        std::vector<sender> answers;
        test_handler = [&](chan&) { park(c), answers.push_back(ask(c)); };
        serve(c, get_request("/?cmd=test&x=first", keep_alive));
        c.wait_deadline = time_now();
        chan_idle();
        EXPECT_TRUE(contains(take_output(c), "No reply from remote server x=first"));

        serve(c, get_request("/?cmd=test&x=second", keep_alive));
        answers.at(0)("to the first");
        answers.at(1)("to the second");
        EXPECT_TRUE(contains(take_output(c), "to the second x=second"));
    }
}

TEST_F(Request, APageIsNoAnswerOfAnotherServer) {
    chan& c = open_chan();
    test_handler = [](chan& asker) {
        park(asker), host_wait_command_cb(asker)({.ok = true, .text = "<!DOCTYPE html>"});
    };
    EXPECT_TRUE(body_of(serve(c, get_request("/?cmd=test&x=1"))).starts_with("0 0 asked No reply from remote server"));
}

TEST_F(Request, AnAnswerThatComesAtOnceGivesOneReplyAndKeepsTheFields) {
    const auto show = [](const wait_answer& answer) { hprintf("%d %s", answer.final, answer.text.c_str()); };
    for (const bool always_final : {false, true}) {
        const std::string sent = answer_of([&](chan& c) {
            form_add("added", "!");
            const std::string& added = form_find("added");
            hprint("dropped");
            host_wait_command(c, 0, 77, "user_list", "uid=1", show, always_final);
            hprint(added);
        });
        EXPECT_EQ(body_of(sent), std::to_string(always_final) + " No such host 77!");
    }
    EXPECT_EQ(body_of(answer_of([&](chan& c) { master_wait_command(c, 0, "user_list", "1", show); })),
              "0 Master server could not be contacted");
}

TEST_F(Request, AWaitingHandlerMayAskOneServerAfterAnother) {
    chan& c = open_chan();
    const auto ask_unknown = [&](const wait_answer&) {
        host_wait_command(c, 0, 77, "user_list", "", [](const wait_answer& last) { hprint(last.text); });
    };
    test_handler = [&](chan&) {
        wait_park(c, 20, 0, "", [&](const wait_answer&) { wait_park(c, 20, 0, "", ask_unknown); });
    };
    serve(c, get_request("/?cmd=test"));
    wait_command_results(c.id, 0, true, true, "first");
    EXPECT_EQ(take_output(c), "");
    wait_command_results(c.id, 0, true, true, "second");
    EXPECT_EQ(body_of(take_output(c)), "No such host 77");
}

TEST_F(Request, AnAnswerInTheMiddleOfAnotherRequestWaitsForItsEnd) {
    chan& parked = open_chan();
    test_handler = park;
    serve(parked, get_request("/?cmd=test&x=parked"));
    const auto cancel_checks = [&](chan& c) {
        log_in(c);
        hprint("before ");
        wait_command_results(parked.id, 7, false, true, "Aborted");
        hprintf("x=%s uid=%d", form_find("x").c_str(), cmd_cur_uid());
    };
    EXPECT_EQ(body_of(answer_of(cancel_checks, "&x=running")), "before x=running uid=57");
    EXPECT_EQ(body_of(take_output(parked)), "0 7 asked Aborted x=parked uid=0 English");
}

TEST_F(Request, RawAndInternalWaitsGetTheirConnectionAndNoReply) {
    std::string seen;
    chan& news = open_chan();
    news.type = chan_type::nntp;
    wait_park(news, 20, 0, "ann", nullptr);
    news.wait_raw_handler = [&](chan& c, bool ok, std::string_view text) { seen += &c == &news && ok ? text : "?"; };
    wait_command_results(news.id, 0, true, true, "raw ");

    chan& reminder = *chan_new(chan_class::always);
    reminder.internal = true;
    chan_add(reminder);
    wait_park(reminder, 20, 0, "",
              [&](const wait_answer& answer) { seen += cur.chan == &reminder ? answer.text : "?"; });
    wait_command_results(reminder.id, 0, true, true, "internal");

    EXPECT_EQ(seen, "raw internal");
    EXPECT_EQ(take_output(news) + take_output(reminder), "");
    EXPECT_TRUE(news.is_open());
    EXPECT_EQ(cur.chan, nullptr);
}

TEST_F(Request, TheReportCountsEachKindAndStartsAfresh) {
    for (const char* target : {"/?v1=2.0c", "/?v1=1.5a", "/?v1=2.0c", "/?v1=99.0a", "/blank.htm", "/css/a.css"})
        serve(open_chan(), get_request(target));
    cmd_begin_request(request_kind::smtp);
    cmd_end_request("DATA");
    std::string report;
    const auto print = [&](std::string_view line) { report += line; };
    cmd_status_log(print);
    EXPECT_TRUE(report.starts_with("Handled 7 requests. Average handling time is "));
    EXPECT_TRUE(report.ends_with("Of these were 0 NNTP, 1 SMTP, 4 windows-client, 1 web and 1 other reqeusts\n"
                                 "Windows-Client requests by version: 1.5a : 1, 2.0c : 2\n"))
        << report;
    report.clear();
    cmd_status_log(print);
    EXPECT_EQ(report, "Handled 0 requests. Average handling time is 0 micro-seconds\n");
}
