// The news server's commands that list and select groups.
#include <algorithm>

#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "discussions/group_index.h"
#include "discussions/member_rights.h"
#include "discussions/nntp_article.h"
#include "mail_news/nntp_session.h"
#include "users/user_rights.h"
#include "web/lang.h"

namespace {

constexpr int groups_per_piece = 1000;

bool is_offered(const gdat& group) {
    return group.hid == host_id() && group_isnntp(group) && !group_ischat(group);
}

bool needs_login(const nntp_session& session, const gdat& group) {
    return group_isprivate(group) && !nntp_user(session);
}

// The reply has a line for each group that he may select, unless `describe` gives "".
void list_groups(chan& c, int code, const char* text, std::function<std::string(const gdat&)> describe) {
    line_reply(c, code, text);
    nntp_session& session = nntp_session_of(c);
    session.long_reply = [&session, describe, position = group_scan_start](std::string& out) mutable {
        for (int count = 0; count < groups_per_piece; count++) {
            const gdat* group = group_scan_next(position);
            if (!group) return false;
            const std::string line = is_offered(*group) ? describe(*group) : "";
            if (!line.empty() && nntp_may_select(session, *group))
                out.append(line.starts_with('.') ? "." : "").append(line).append("\r\n");
        }
        return true;
    };
}

std::string active_line(const chan& c, const gdat& group) {
    const int offset = nntp_offset(c, group);
    return str_format("%s %ld %ld y", nntp_name(group.title).c_str(), nntp_real_to_fake(nntp_max(group), offset),
                      nntp_real_to_fake(group.min, offset));
}

void nntp_list_active(chan& c, const std::string& pattern) {
    list_groups(c, 215, lang_get("Information follows"), [&c, pattern](const gdat& group) {
        return lib_match(pattern, nntp_name(group.title)) ? active_line(c, group) : "";
    });
}

void nntp_list_newsgroups(chan& c, const std::string& pattern) {
    list_groups(c, 215, lang_get("Information follows"), [pattern](const gdat& group) {
        const text_halves title = str_cut(group.title, ' ');
        const std::string line = std::string(title.before) + "\t" + std::string(title.after);
        return title.found && (lib_match(pattern, line) || lib_match(pattern, title.before)) ? line : "";
    });
}

void nntp_list_overview(chan& c) {
    line_reply(c, 215, lang_get("Information follows"));
    chan_send(c, "Subject:\r\nFrom:\r\nDate:\r\nMessage-ID:\r\nReferences:\r\nBytes:\r\nLines:\r\nXref:full\r\n.\r\n");
}

void ask_for_login(chan& c) {
    line_reply(c, 480, lang_get("must be authenticated to access that group"));
}

int nntp_parse_num(std::string_view text, size_t at, int low, int high) {
    const auto nntp_digit = [](char c) { return ascii_isdigit(c) ? c - '0' : 0; };
    return std::clamp(nntp_digit(text[at]) * 10 + nntp_digit(text[at + 1]), low, high);
}

}  // namespace

bool nntp_may_select(const nntp_session& session, const gdat& group) {
    return is_offered(group) && !needs_login(session, group) && user_is_given_discussions(nntp_user(session)) &&
           member_can_read(group.gid, session.hid, session.uid);
}

void nntp_list(chan& c, const nntp_arguments& words) {
    const std::string keyword = str_lower(words.first), pattern = words.second.empty() ? "*" : words.second;
    if (keyword.empty() || keyword == "active") return nntp_list_active(c, pattern);
    if (keyword == "newsgroups") return nntp_list_newsgroups(c, pattern);
    if (keyword == "overview.fmt") return nntp_list_overview(c);
    if (keyword == "active.times" || keyword == "subscriptions")
        return line_reply(c, 503, lang_get("Not implemented at this time"));
    line_reply(c, 501, lang_get("Command syntax not supported"));
}

void nntp_group(chan& c, const nntp_arguments& words) {
    nntp_session& session = nntp_session_of(c);
    const std::optional<gdat> group = group_find_nntp_title(words.first, false);
    if (!group) return line_reply(c, 411, lang_get("no such news group"));
    if (!is_offered(*group)) return line_reply(c, 411, lang_get("not accessible via nntp"));
    if (needs_login(session, *group)) return ask_for_login(c);
    if (!nntp_may_select(session, *group))
        return line_reply(c, 411, lang_get("you are not allowed to read that group"));

    session.gid = group->gid;
    const int offset = nntp_offset(c, *group), last = nntp_max(*group);
    line_reply(c, 211,
               str_format("%d %ld %ld %s %s", last - group->min + 1, nntp_real_to_fake(group->min, offset),
                          nntp_real_to_fake(last, offset), nntp_name(group->title).c_str(),
                          lang_get("group selected")));
}

void nntp_listgroup(chan& c, const nntp_arguments& words) {
    nntp_session& session = nntp_session_of(c);
    if (!words.first.empty()) {
        const std::optional<gdat> group = group_find_nntp_title(words.first, false);
        if (!group || !is_offered(*group))
            return line_reply(c, 412, str_format("%s (%s)", lang_get("no such news group"), words.first.c_str()));
        if (needs_login(session, *group)) return ask_for_login(c);
        if (!nntp_may_select(session, *group)) return line_reply(c, 412, lang_get("not accessible by you"));
        session.gid = group->gid;
    }
    line_reply(c, 211, lang_get("list of article numbers follow"));
    session.long_reply = nntp_article_numbers(c);
}

void nntp_newgroups(chan& c, const nntp_arguments& words) {
    const time_t since = nntp_parse_time(words.first, words.second, words.third);
    list_groups(c, 231, lang_get("list of new newsgroups follows"),
                [&c, since](const gdat& group) { return group.created >= since ? active_line(c, group) : ""; });
}

time_t nntp_parse_time(std::string_view date, std::string_view time, std::string_view zone) {
    if (date.size() != 6) return 0;
    tm fields{.tm_mday = nntp_parse_num(date, 4, 1, 31),
              .tm_mon = nntp_parse_num(date, 2, 1, 12) - 1,
              .tm_year = nntp_parse_num(date, 0, 0, 99),
              .tm_isdst = -1};
    while (1900 + fields.tm_year < lib_get_year() - 50) fields.tm_year += 100;
    if (time.size() == 6) {
        fields.tm_hour = nntp_parse_num(time, 0, 0, 23);
        fields.tm_min = nntp_parse_num(time, 2, 0, 59);
        fields.tm_sec = nntp_parse_num(time, 4, 0, 59);
    }
    return equal_nocase(zone, "GMT") ? timegm(&fields) : lib_mktime(fields);
}
