// The news server's commands with which a reader logs in and posts.
#include <algorithm>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussions/group_index.h"
#include "discussions/member_rights.h"
#include "mail_news/ingest.h"
#include "mail_news/nntp_session.h"
#include "users/popauth.h"
#include "users/user_login.h"
#include "users/user_rights.h"
#include "web/lang.h"

namespace {

constexpr int most_groups = 100;

// The session becomes that of the user whose password was checked, whatever name has been given since.
void nntp_password_check_cb(chan& c, const login_result& result) {
    if (!result.user)
        return line_reply(c, 502,
                          str_format("%s (%s)", lang_get("Authentication Failed"),
                                     std::string(str_until(result.message, "\r\n")).c_str()));
    // The external programs have just set the flag, or cleared it.
    if (auth_is_external() && ini_true(setting::nntp_ban) && uinfo_getf(result.user, user_flag::banned))
        return line_reply(c, 502, lang_stringf("You have been banned from %s", lib_program_name().c_str()));
    nntp_session& session = nntp_session_of(c);
    session.hid = result.user->hid;
    session.uid = result.user->uid;
    line_reply(c, 281, lang_get("OK"));
}

// The count begins anywhere, so that a server that is started again within the second does not give the same ids.
std::string nntp_make_mid() {
    static unsigned count = lib_rand();
    return str_format("<A921.%ld.%u@%s>", time_now(), ++count, kalto_domain().c_str());
}

// The id of the article that this one cancels; "" when it is no cancel.
std::string cancel_target(const mail_text& article) {
    for (const auto& [header, start] : {std::pair{"Control", "cancel "}, {"Subject", "cmsg cancel "}})
        if (const std::string value = mail_header(article, header); lib_stri_begins_with(value, start))
            return std::string(str_trim(value.substr(std::string_view(start).size())));
    return "";
}

refusal check_login(const nntp_session& session) {
    const bool may_be_anonymous = !ini_true(setting::nntp_must_auth) && ini_true(setting::nntp_anonymous_posting);
    if (may_be_anonymous || nntp_user(session)) return {};
    return lang_get("Anonymous NNTP posting is not allowed");
}

post_result check_group(const nntp_session& session, const std::optional<gdat>& group, const std::string& name) {
    const auto refused = [&](const char* reason) { return post_refused(str_format("%s (%s)", reason, name.c_str())); };
    if (!group) return refused(lang_get("Posting failed, no such group"));
    if (!group_isnntp(*group)) return refused(lang_get("Posting failed, group is not accessible via nntp"));
    if (!user_is_given_discussions(nntp_user(session)) || !member_can_post(group->gid, session.hid, session.uid))
        return refused(lang_get("Posting failed, you aren't allowed to post to that group"));
    return {};
}

// All that the article names, or a refusal.
post_result find_groups(const nntp_session& session, const mail_text& article, std::vector<int>& gids) {
    const int limit = std::clamp(ini_get_int(setting::max_cross_post), 1, most_groups);
    std::vector<std::string> names;
    for (const std::string& name : token_split(mail_header(article, "Newsgroups"), " \t,")) {
        if (std::ssize(names) == limit)
            return post_refused(lang_stringf("Posting failed, can not post to more than %d groups", limit));
        if (std::ranges::none_of(names, [&](const std::string& each) { return equal_nocase(each, name); }))
            names.push_back(name);
    }
    if (names.empty()) return post_refused(lang_get("Posting failed, no news groups specified"));
    for (const std::string& name : names) {
        const std::optional<gdat> group = group_find_nntp_title(name, false);
        if (post_result checked = check_group(session, group, name); !checked) return checked;
        gids.push_back(group->gid);
    }
    return {};
}

post_result post_to_groups(chan& c, std::string_view text) {
    const nntp_session& session = nntp_session_of(c);
    received_mail article = mail_decode(text);
    if (mail_header(article.text, "Message-ID").empty()) mail_set_header(article.text, "Message-ID", nntp_make_mid());
    std::vector<int> gids;
    if (post_result found = find_groups(session, article.text, gids); !found) return found;

    const article_sender sender{article_source::nntp, &c, nntp_user(session), cancel_target(article.text)};
    for (int posted = 0; posted < std::ssize(gids); posted++) {
        post_result result = smtp_post_file2(article, gids[posted], sender);
        if (!result && posted > 0)
            result.error = lang_stringf("Article posted to %d groups (%s)", posted, result.error.c_str());
        if (!result) return result;
    }
    return {};
}

}  // namespace

void nntp_authinfo(chan& c, const nntp_arguments& words) {
    nntp_session& session = nntp_session_of(c);
    if (equal_nocase(words.first, "user")) {
        session.user_name = words.after_first;
        return line_reply(c, 381, lang_get("Password Required"));
    }
    if (!equal_nocase(words.first, "pass")) return line_reply(c, 502, lang_get("authinfo command syntax error"));
    if (session.user_name.empty()) return line_reply(c, 482, lang_get("Username not specified"));
    user_password_check(session.user_name, words.after_first, c, ini_true(setting::nntp_ban),
                        [&c](const login_result& result) { nntp_password_check_cb(c, result); });
}

void nntp_post(chan& c, const nntp_arguments&) {
    nntp_session& session = nntp_session_of(c);
    if (refusal why = check_login(session)) return line_reply(c, 440, *why);
    session.posting.emplace();
    line_reply(c, 340, "Command DATA Start mail input; end with <CRLF>.<CRLF>");
}

void nntp_postit(chan& c, const incoming_text& article) {
    const refusal why = check_login(nntp_session_of(c));  // he may have been locked out since
    const post_result result = why                 ? post_refused(*why)
                               : article.too_large ? post_refused(article.why_too_large())
                                                   : post_to_groups(c, article.text);
    if (result)
        line_reply(c, 240, lang_get("Article posted ok"));
    else
        line_reply(c, 441, result.error);
}
