// The news server's commands that give articles, their numbers and their overview.
#include <algorithm>
#include <cstdlib>

#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan_loop.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussions/group.h"
#include "discussions/item_access.h"
#include "discussions/item_find.h"
#include "discussions/item_index.h"
#include "discussions/item_rating.h"
#include "discussions/item_text.h"
#include "discussions/nntp_article.h"
#include "mail_news/nntp_session.h"
#include "outbox/mail_text.h"
#include "outbox/mime_writer.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr size_t piece_bytes = 65536;
// A minimum rating set below this counts as none: with 0.1, write_overview does not look at
// ratings at all.
constexpr double least_rating_limit = 0.2;

// The selected group as this reader may see it now. It has no articles when he may not, or there is none.
struct group_view {
    // Stays set when the group exists but the reader may not select it; gid is then 0 and the
    // range empty.
    const gdat* group = nullptr;
    int gid = 0, offset = 0;
    // 0 to -1 is an empty range, so loops over it do not run and article() finds nothing.
    int first = 0, last = -1;
    item_viewer viewer = {};

    // Gives nothing for a number out of range, an item not accepted or one this reader may not
    // see; callers cannot tell these apart.
    std::optional<idx_item> article(int n) const {
        std::optional<idx_item> item = n >= first && n <= last ? idx_read_item(gid, n) : std::nullopt;
        if (item && !(item_is_accepted(*item) && item_can_see(viewer, *item))) item.reset();
        return item;
    }
    int64_t shown(int n) const { return nntp_real_to_fake(n, offset); }
    int item_number(std::string_view shown_number) const {
        return nntp_fake_to_real(str_to_int64(shown_number), offset);
    }
};

// Built from the session's ids on each call, so that a change in the reader's rights or in the
// group's range takes effect at the next command or piece.
group_view view_of(chan& c) {
    const nntp_session& session = nntp_session_of(c);
    const gdat* group = group_local(session.gid);
    if (!group || !nntp_may_select(session, *group)) return {.group = group};
    return {group,      group->gid,       nntp_offset(c, *group),
            group->min, nntp_max(*group), item_viewer_of(group->gid, session.hid, session.uid)};
}

reader_class class_of(const Uinf* user) {
    if (!user) return reader_class::anonymous;
    if (user_is_exempt(user)) return reader_class::exempt;
    return uinfo_ad_clicked_recently(user) ? reader_class::ad_clicked : reader_class::user;
}

article_options options_for(chan& c, const group_view& view) {
    return {.limit = nntp_include_mime_size(view.group && group_isprivate(*view.group)),
            .dot_stuff = true,
            .reader_is_admin = uinfo_isroot(nntp_user(nntp_session_of(c)))};
}

// ---- One article

// An id of our own making names its group, which becomes the selected one.
std::optional<int> find_by_id(nntp_session& session, std::string_view id) {
    // The selected group is searched first, and a hit there leaves the selection as it is.
    if (const int n = group_local(session.gid) ? item_find_mid(session.gid, id) : -1; n >= 0) return n;
    const std::optional<item_place> place = item_parse_mid(id);
    const gdat* group = place ? group_local(place->gid) : nullptr;
    if (!group || !nntp_may_select(session, *group)) return {};
    // Set only after the right to select has been checked, so a refused id leaves the old group
    // selected.
    session.gid = place->gid;
    return place->number;
}

// The number of the item in the selected group, whether or not it exists. Nothing when the reader has been answered.
std::optional<int> nntp_find_art(chan& c, const std::string& argument) {
    nntp_session& session = nntp_session_of(c);
    if (argument.starts_with('<')) {
        const std::optional<int> n = find_by_id(session, argument);
        if (!n) line_reply(c, 430, lang_get("That article has been deleted"));
        return n;
    }
    if (session.gid < 1) {
        line_reply(c, 412, lang_get("no newsgroup has been selected"));
        return {};
    }
    if (!argument.empty()) session.current = view_of(c).item_number(argument);
    return session.current;
}

void reply_found(chan& c, int code, const group_view& view, const idx_item& item, const char* text) {
    line_reply(c, code, str_format("%ld %s %s", view.shown(item.number), item_get_mid2(item, view.gid).c_str(), text));
}

void reply_selected(chan& c, const group_view& view, const idx_item& item) {
    reply_found(c, 223, view, item, "article retrieved - request text separately");
}

void nntp_article2(chan& c, const std::string& argument, bool with_head, bool with_body, int code, const char* said) {
    const std::optional<int> n = nntp_find_art(c, argument);
    if (!n) return;
    // Taken only after nntp_find_art, because an id may have selected another group.
    const group_view view = view_of(c);
    if (!view.group) return line_reply(c, 423, lang_get("can't find group"));
    const std::optional<idx_item> item = view.article(*n);
    // A hidden item and one whose text cannot be read both end without text and get the same
    // answer.
    const std::optional<std::string> text = item ? item_get_item(view.gid, *item) : std::nullopt;
    if (!text) {
        // The id comes from the group itself, since view.gid is 0 when the reader may not select
        // the group.
        imsg("Message not found %d:%d\n", view.group->gid, *n);
        return line_reply(c, 423, lang_get("No such article. It has probably been deleted or has expired."));
    }

    nntp_session& session = nntp_session_of(c);
    article_options options = options_for(c, view);
    options.with_head = with_head;
    options.with_body = with_body;
    const std::string complete = nntp_add_headers(*text, view.gid, *item, class_of(nntp_user(session)), view.offset);
    reply_found(c, code, view, *item, said);
    // The writer lives on in the session's long_reply and keeps its place between calls, which is
    // why the lambda is mutable.
    session.long_reply = [writer = article_writer(view.gid, *item, complete, options)](std::string& out) mutable {
        bool more = true;
        while (more && out.size() < piece_bytes) more = writer.write_next(out);
        return more;
    };
}

// ---- Ranges

struct item_span {
    int first, last;
};

// In a group with items 10 to 50, shown under the same numbers, "20" gives 20 to 20, "20-" gives
// 20 to 50 and "5-15" gives 10 to 15. "60-70" gives 60 to 50, which is empty and needs no error of
// its own.
item_span nntp_find_range(const group_view& view, std::string_view range) {
    const text_halves ends = str_cut(range, '-');
    const int first = view.item_number(ends.before);
    const int last = !ends.found ? first : ends.after.empty() ? view.last : view.item_number(ends.after);
    return {std::max(first, view.first), std::min(last, view.last)};
}

using article_visitor = std::function<void(const group_view& view, const idx_item& item, std::string& out)>;

// The group is looked up again for every piece: it may go, or be closed to him, while he is reading.
reply_source each_article(chan& c, item_span span, article_visitor write) {
    // The span is copied into the closure, and its first number moves on as the place reached. The
    // channel is held by reference and has to outlive the source; XOVER and XHDR keep the source
    // in that channel's own session.
    return [&c, span, write = std::move(write)](std::string& out) mutable {
        const group_view view = view_of(c);
        // The end is cut again with the fresh view: if the group is gone, view.last is -1 and the
        // reply ends.
        while (span.first <= std::min(span.last, view.last)) {
            if (const std::optional<idx_item> item = view.article(span.first++)) write(view, *item, out);
            // True may come with nothing written, after a run of hidden items, and also after the
            // last item; the next call then finds the span used up and returns false.
            if (chan_share_is_over() || out.size() >= piece_bytes) return true;
        }
        return false;
    };
}

// On one line, in ASCII and without a tab.
std::string flat_value(std::string_view name, std::string value) {
    // The encoder is given a whole header line, so the name is put in front, and header_value
    // takes the value out again.
    if (!mime_is_ascii(value)) value = header_value(nntp_encode_header(std::string(name) + ": " + value));
    // Done after the encoding, so that control characters in its result go too. The unsigned type
    // keeps bytes from 128 up from counting as negative and being blanked.
    std::ranges::replace_if(
        value, [](unsigned char each) { return each < ' '; }, ' ');
    return value;
}

// What is the same in all lines of one overview.
struct overview_form {
    std::string xref;
    int added_lines;
    int64_t files_limit;
    double min_rating;
};

void write_overview(const overview_form& form, const group_view& view, const idx_item& item, std::string& out) {
    // With a minimum of 2.5 an item rated 2 is left out and one rated 3 stays. A rating of 0
    // passes as well.
    if (form.min_rating >= least_rating_limit)
        if (const double rating = item_get_rating(item); rating > 0 && rating < form.min_rating) return;
    // For a text of 2000 bytes with 5000 bytes of files, a limit of 10000 gives a size of 7000,
    // and a limit of 4000 gives 2000.
    const bool with_files = !item.fids.empty() && !item.files_withheld && item.attach_bytes < form.files_limit;
    const std::string number = std::to_string(view.shown(item.number));
    // Newsreaders go by position, so the order of the fields must stay, and an empty value still
    // takes its tab. An item with 0 lines counts as 1: with 3 added lines it reports 4.
    for (const std::string& field : {number, flat_value("Subject", item.subject), flat_value("From", item.from),
                                     lib_nntp_time(item.date), flat_value("Message-ID", item_get_mid2(item, view.gid)),
                                     flat_value("References", nntp_references(view.gid, item)),
                                     std::to_string(int64_t{item.length} + (with_files ? item.attach_bytes : 0)),
                                     std::to_string(std::max(item.lines, 1) + form.added_lines)})
        out.append(field).append("\t");
    out.append(form.xref).append(number).append("\r\n");
}

void reply_header_follows(chan& c, int code, const std::string& what) {
    line_reply(c, code, "header (" + what + ") information follows");
}

}  // namespace

void nntp_article(chan& c, const nntp_arguments& words) {
    nntp_article2(c, words.first, true, true, 220, lang_get("article retrieved - article follows"));
}

void nntp_head(chan& c, const nntp_arguments& words) {
    nntp_article2(c, words.first, true, false, 221, lang_get("article retrieved - head follows"));
}

void nntp_body(chan& c, const nntp_arguments& words) {
    nntp_article2(c, words.first, false, true, 222, lang_get("article retrieved - body follows"));
}

void nntp_stat(chan& c, const nntp_arguments& words) {
    const std::optional<int> n = nntp_find_art(c, words.first);
    if (!n) return;
    const group_view view = view_of(c);
    if (const std::optional<idx_item> item = view.article(*n)) return reply_selected(c, view, *item);
    line_reply(c, 423, lang_get("no such article number in this group"));
}

void nntp_last(chan& c, const nntp_arguments&) {
    const group_view view = view_of(c);
    int& current = nntp_session_of(c).current;
    // The variable is a reference into the session, so it already stands on the article when one
    // is found. In a group of 10 to 50 a current number of 60 starts at 50, and 12 tries 11 and
    // then 10.
    for (current = std::min(current - 1, view.last); current >= view.first; current--)
        if (const std::optional<idx_item> item = view.article(current)) return reply_selected(c, view, *item);
    // Without this the loop would leave the current number below the group.
    current = view.first;
    line_reply(c, 422, lang_get("no previous article in this group"));
}

void nntp_next(chan& c, const nntp_arguments&) {
    const group_view view = view_of(c);
    int& current = nntp_session_of(c).current;
    for (current = std::max(current + 1, view.first); current <= view.last; current++)
        if (const std::optional<idx_item> item = view.article(current)) return reply_selected(c, view, *item);
    // From the last number, another NEXT tries the one after it, and so can find an article that
    // has come in since.
    current = view.last;
    line_reply(c, 422, lang_get("no next article in this group"));
}

void nntp_xover(chan& c, const nntp_arguments& words) {
    nntp_session& session = nntp_session_of(c);
    const group_view view = view_of(c);
    // Worked out once per command and copied into the bound function, as this frame is gone when
    // later pieces are written.
    const overview_form form{
        .xref = "Xref: " + kalto_domain() + " " + (view.group ? nntp_name(view.group->title) : "") + ":",
        .added_lines = nntp_add_lines(class_of(nntp_user(session))),
        .files_limit = options_for(c, view).limit,
        .min_rating = group_show_ratings(view.gid) ? std::atof(ini_get(setting::nntp_min_rating).c_str()) : 0};
    reply_header_follows(c, 224, words.first);
    session.long_reply = each_article(c, nntp_find_range(view, words.first), std::bind_front(write_overview, form));
}

void nntp_xhdr(chan& c, const nntp_arguments& words) {
    const group_view selected = view_of(c);
    const std::string name(str_until(words.first, ":"));
    const bool is_dropped = name.empty() || nntp_header_is_dropped(name, options_for(c, selected));
    // A dropped or missing header still gives its article a line with (none); an article whose
    // text cannot be read gives no line.
    const auto write = [name, is_dropped](const group_view& view, const idx_item& item, std::string& out) {
        const std::optional<std::string> text = item_get_item(view.gid, item);
        if (!text) return;
        // The header is looked for in the completed article, not in the stored text alone.
        const mail_text article = nntp_complete(*text, view.gid, item, reader_class::none, view.offset);
        const bool is_shown = !is_dropped && mail_has_header(article, name);
        str_appendf(out, "%ld %s\r\n", view.shown(item.number),
                    is_shown ? flat_value(name, mail_header(article, name)).c_str() : "(none)");
    };
    reply_header_follows(c, 221, words.first);
    nntp_session_of(c).long_reply = each_article(c, nntp_find_range(selected, words.second), write);
}

// Sends nothing itself, but returns the source for the caller to run. The end is fixed now, so
// articles that arrive later are not listed.
reply_source nntp_article_numbers(chan& c) {
    const group_view selected = view_of(c);
    return each_article(c, {selected.first, selected.last},
                        [](const group_view& view, const idx_item& item, std::string& out) {
                            out.append(std::to_string(view.shown(item.number))).append("\r\n");
                        });
}
