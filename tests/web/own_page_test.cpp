// Whose page a form stands on, where the browser itself does not say so: it does over HTTPS only.
#include "web/own_page.h"

#include "base/lib_misc.h"
#include "core/head.h"
#include "hosts/hosts.h"
#include "support/data_dir.h"

namespace {

constexpr const char* site = "test.example:8132";
constexpr const char* inner = "127.0.0.1:8132";  // as a proxy calls it, unless it passes on what the browser has sent

// The extra text goes in just before the blank line that ends the head, so it must consist of
// whole lines, each with its own \r\n. The page is named in an Origin line, as a browser does when
// it posts a form.
head form_from(const std::string& page, const std::string& host, const std::string& more = "") {
    return head_parse("POST /parlevo HTTP/1.1\r\nHost: " + host + "\r\nOrigin: http://" + page + "\r\n" + more +
                      "\r\n");
}

}  // namespace

// The fourth to sixth rows carry the rule. A page named without the port passes when the Host line
// holds the inner address and a Via line is present. Without the Via line, or with the site's own
// name and port still in the Host line, the same page is refused.
TEST(OwnPage, BehindAProxyThatReplacesTheHostLineTheNameCountsWithoutItsPort) {
    const data_dir dir("port 8132");
    const std::string proxy = "Via: 1.1 proxy\r\n";
    const struct {
        std::string page, host, more;
        bool ours;
    } cases[] = {
        {site, site, "", true},
        {"other.example", "other.example", "", true},
        {site, inner, "", true},
        {"test.example", inner, proxy, true},
        {"test.example", inner, "", false},
        {"test.example", site, proxy, false},  // the site beside ours
        {"evil.example", inner, proxy, false},
        {"test.example.evil.example", inner, proxy, false},
        {"test.example", inner, proxy + "Sec-Fetch-Site: same-site\r\n", false},
    };
    for (const auto& each : cases)
        EXPECT_EQ(request_is_from_own_form(form_from(each.page, each.host, each.more)), each.ours)
            << each.page << " to " << each.host << " " << each.more;
}

TEST(OwnPage, ATokenProvesAFormOnlyWhereNoOtherServerIsToldIt) {
    const data_dir dir("port 8132");
    set_host_id(1);
    const std::string alias = "www.test.example";
    hosts_set({.hid = 1, .name = "test.example", .ip = "127.0.0.1", .port = 8132, .program = "/parlevo"});
    // The alias is not the registered name, so the token has to decide. The inner address in the
    // Host line, or an X-Forwarded-For line, shows that a proxy stood between.
    EXPECT_TRUE(token_proves_own_form(form_from(alias, inner)));
    EXPECT_TRUE(token_proves_own_form(form_from(alias, site, "X-Forwarded-For: 10.0.0.9\r\n")));
    EXPECT_FALSE(token_proves_own_form(form_from(alias, site))) << "a copied link, and a browser that called us itself";
    EXPECT_FALSE(token_proves_own_form(form_from(alias, inner, "Sec-Fetch-Site: cross-site\r\n")));
    EXPECT_FALSE(token_proves_own_form(head_parse("GET /parlevo HTTP/1.1\r\nHost: x\r\nReferer: http://y/\r\n\r\n")));
    // With a second host registered, the very request that passed first is refused.
    hosts_set({.hid = 2, .name = "b.example", .ip = "127.0.0.2", .port = 8132, .program = "/parlevo"});
    EXPECT_FALSE(token_proves_own_form(form_from(alias, inner)));
    hosts_free();
}

TEST(OwnPage, ARefusalIsLoggedOnceWithBothNamesAndTheRemedy) {
    const data_dir dir("port 8132");
    // The same refusal comes three times. The last search starts at first + 1, so it skips the
    // entry already found and would hit a second one.
    for (int n = 0; n < 3; n++) log_foreign_page(form_from("www.test.example", inner), "a command of user 5");
    const std::string log = dir.log("warning");
    const size_t first = log.find("user 5 from a page of [www.test.example], as its Host line names [127.0.0.1:8132]");
    ASSERT_NE(first, log.npos) << log;
    EXPECT_NE(log.find("http://test.example:8132"), log.npos) << log;
    EXPECT_EQ(log.find("user 5", first + 1), log.npos) << log;
}
