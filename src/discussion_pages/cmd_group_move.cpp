// A moved article is a new one: it is stored with copies of its files, and only then is the old one deleted. So a
// failure, or a killed server, never leaves it in neither place.
#include "discussion_pages/cmd_group_move.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <utility>

#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/refusal.h"
#include "base/safe.h"
#include "core/ini.h"
#include "discussion_pages/article_list.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_sub.h"
#include "discussions/group.h"
#include "discussions/group_find.h"
#include "discussions/item_delete.h"
#include "discussions/item_find.h"
#include "discussions/item_index.h"
#include "discussions/item_post.h"
#include "discussions/item_text.h"
#include "discussions/member_marks.h"
#include "discussions/member_notice.h"
#include "discussions/member_rights.h"
#include "users/remote_users.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr size_t max_moved = 5000;
constexpr size_t max_summary_bytes = 4999;
// The settings discussion_move_prepend_note and discussion_move_copy_read_status.
constexpr int sometimes = 1, always = 2;

// They would name the old place.
constexpr std::string_view dropped_headers[] = {"message-id:", "references:", "lines:", "newsgroups:", "xref:"};

struct queued_move {
    int number, new_parent;
};

struct move_job {
    int from_gid = 0, to_gid = 0;
    bool with_replies = false;
    bool is_posting = false;  // what no limit has counted yet counts as posted by him today
    int hid = 0, uid = 0;     // who moves them
    std::string display;
    int language = 0;
    std::string note;  // for the first

    std::deque<queued_move> queue;
    std::vector<int> moved;  // their old numbers
    int first_new = 0;
    int announced = 0;  // those that every member may see, and which the summary names
    std::string summary;
    std::string failure;

    std::vector<int> counted;  // what there is to move, when it is posting
    size_t looked_below = 0;   // so many of them
    size_t most = max_moved;
    int uncounted = 0;  // of moderators, who post there without limit
};

std::string name_of(int gid) {
    return group_nicely_formatted_name_with_nttp_name(host_id(), gid);
}

bool is_visible(int gid, int n, const item_viewer& viewer) {
    const std::optional<idx_item> item = idx_read_item(gid, n);
    return item && item_can_see(viewer, *item);
}

bool applies(setting choice, bool usual_case) {
    return ini_get_int(choice) == always || (ini_get_int(choice) == sometimes && usual_case);
}

std::string move_note(int from_gid, int to_gid) {
    if (!applies(setting::discussion_move_prepend_note, from_gid != to_gid)) return "";
    const std::string date = lib_date_string(time_now()), time = lib_time_string(time_now());
    const char* mover = cur.user.display.c_str();
    if (from_gid == to_gid)
        return str_format("** Thread location moved on %s at %s by %s **\n\n", date.c_str(), time.c_str(), mover);
    return str_format("** Moved from %s to %s on %s at %s by %s **\n\n", name_of(from_gid).c_str(),
                      name_of(to_gid).c_str(), date.c_str(), time.c_str(), mover);
}

std::string moved_text(std::string_view text, std::string_view note) {
    std::string copy;
    bool dropping = false;
    while (const text_piece line = line_next(text)) {
        if (line->empty()) break;
        if (!lib_isspace(line->front()))  // else it continues the header before it
            dropping = std::ranges::any_of(dropped_headers,
                                           [&](std::string_view name) { return lib_stri_begins_with(*line, name); });
        if (!dropping) copy.append(*line).push_back('\n');
    }
    return copy.append("\n").append(note).append(text);
}

bool copy_files(const move_job& job, const idx_item& item, std::vector<int>& fids) {
    for (const int fid : item.fids) {
        std::optional<ifile_rec> file = ifile_get(job.from_gid, fid);
        const std::string path = file_ifile_n(job.from_gid, fid);
        if (!file || !lib_exists(path)) continue;
        file->item = group_get_next_id(job.to_gid);
        const std::optional<std::string> bytes = lib_file_read(path);
        const int copy = bytes ? ifile_add_bytes(job.to_gid, *bytes, *file) : -1;
        if (copy < 0) return false;
        fids.push_back(copy);
    }
    return true;
}

// Moving is no way round a moderator.
bool needs_moderation(const move_job& job, const idx_item& item) {
    return !member_can_moderate(job.to_gid, job.hid, job.uid) &&
           (!item_is_accepted(item) || job.from_gid != job.to_gid);
}

item_outcome store_copy(const move_job& job, const gdat& target, const idx_item& item, const std::string& text,
                        int new_parent) {
    item_parameters params{.from_hid = item.from_hid,
                           .from_uid = item.from_uid,
                           .to_hid = item.to_hid,
                           .to_uid = item.to_uid,
                           .reply_to = new_parent,
                           .attach_bytes = item.attach_bytes,
                           .is_article = true,
                           .pull_tell = group_ispull(target),
                           .log_post = true,
                           .moderate = needs_moderation(job, item),
                           .poster_name = item.poster_name,
                           .is_edited = item_get_flag(item, item_flag::edited),
                           .is_move = true,
                           .no_email = true};
    params.added_bytes = text.size();  // it has been accepted at this size before
    const item_outcome stored =
        copy_files(job, item, params.fids) ? item_put_tof(job.to_gid, text, params) : item_outcome();
    if (!stored) ifile_delete_all(job.to_gid, params.fids);
    return stored;
}

void add_to_summary(move_job& job, std::string_view text) {
    const auto header = [&](const char* name) { return " " + item_text_header(text, name).value_or(""); };
    const std::string line = lang_stringf("Subject:%s    From:%s    Date:%s", header("Subject").c_str(),
                                          header("From").c_str(), header("Date").c_str());
    if (job.summary.size() + line.size() < max_summary_bytes) job.summary += line + "\n";
    job.announced++;
}

// Its new number; or 0, and the job has its failure.
int cmd_move_single_article(move_job& job, queued_move move) {
    const auto fail = [&](const char* reason) { return job.failure = reason, 0; };
    const std::optional<gdat> target = group_getrec(host_id(), job.to_gid);
    if (!target) return fail(lang_get("destination forum does not exist"));
    if (!group_local(job.from_gid)) return fail(lang_get("source forum does not exist"));
    const std::optional<idx_item> item = idx_read_item(job.from_gid, move.number);
    if (!item) return fail(lang_get("Failed to read source item index"));
    const std::optional<std::string> text = item_get_item(job.from_gid, *item);
    if (!text || text->empty()) return fail(lang_get("Failed to read source item"));

    const item_outcome stored =
        store_copy(job, *target, *item, moved_text(*text, std::exchange(job.note, {})), move.new_parent);
    if (!stored) return fail(lang_get("Failed to save moved article"));
    if (!item_del_with_files(job.from_gid, move.number))
        return fail(lang_get("The article has been copied, but could not be deleted from its old place"));
    if (applies(setting::discussion_move_copy_read_status, job.from_gid == job.to_gid))
        member_all_copy_read_status_from(job.to_gid, stored.number, job.from_gid, move.number);
    if (!stored.waiting && !item_has_recipient(*item)) add_to_summary(job, *text);
    return stored.number;
}

void tell_members(const move_job& job) {
    if (job.from_gid == job.to_gid || job.announced == 0) return;
    const std::string from = name_of(job.from_gid), to = name_of(job.to_gid);
    const std::string subject =
        job.announced == 1
            ? lang_stringf("The following article was moved from \"%s\" to \"%s\" by %s:", from.c_str(), to.c_str(),
                           job.display.c_str())
            : lang_stringf("The following %d articles were moved from \"%s\" to \"%s\" by %s:", job.announced,
                           from.c_str(), to.c_str(), job.display.c_str());
    member_email_tell(job.to_gid, subject, subject + "\n\n" + job.summary, job.hid, job.uid, job.display);
}

// Those that he may not see stay behind: in a group of his own he could read them. So does one that claims to answer
// a later article, which would lead round in a ring.
std::vector<int> replies_to_move(const move_job& job, int n, size_t room) {
    if (!job.with_replies || room == 0) return {};
    const item_viewer mover = item_viewer_of(job.from_gid, job.hid, job.uid);
    std::vector<int> replies = item_get_replies_to(job.from_gid, n, room);
    std::erase_if(replies, [&](int reply) { return reply < n || !is_visible(job.from_gid, reply, mover); });
    return replies;
}

// False while there is more to count. If it is too much, nothing is moved.
bool count_as_posts(move_job& job, const turn& time) {
    if (job.counted.empty()) job.counted = {job.queue.front().number};
    while (job.looked_below < job.counted.size()) {
        const int n = job.counted[job.looked_below++];
        const std::optional<idx_item> item = idx_read_item(job.from_gid, n);
        job.uncounted += item && member_can_moderate(job.from_gid, item->from_hid, item->from_uid);
        const std::vector<int> replies = replies_to_move(job, n, max_moved - job.counted.size());
        job.counted.insert(job.counted.end(), replies.begin(), replies.end());
        if (time.is_over()) return false;
    }
    job.is_posting = false;
    job.most = job.counted.size();
    const Uinf* mover = uinfo_find(job.hid, job.uid);
    if (!mover) mover = remote_user_get2(job.hid, job.uid);
    const post_permission today = user_can_post_article(mover, "", false, std::max(job.uncounted, 1));
    if (today.allowed) return true;
    job.failure = today.reason;
    job.queue.clear();
    return true;
}

bool move_turn(move_job& job, const turn& time) {
    const lang_scope in_his_language(job.language);
    if (job.is_posting && !count_as_posts(job, time)) return true;
    while (!job.queue.empty()) {
        const queued_move move = job.queue.front();
        const std::vector<int> replies =
            replies_to_move(job, move.number, job.most - job.moved.size() - job.queue.size());
        const int number = cmd_move_single_article(job, move);
        if (number == 0) break;
        if (job.moved.empty()) job.first_new = number;
        job.moved.push_back(move.number);
        job.queue.pop_front();
        for (const int reply : replies) job.queue.push_back({reply, number});
        if (!job.queue.empty() && time.is_over()) return true;
    }
    tell_members(job);
    return false;
}

void show_moved(const move_job& job) {
    if (!job.failure.empty()) return cmd_ok(false, job.failure);
    const int count = int(job.moved.size());
    std::string there =
        count > 1 ? article_thread_ref({job.to_gid}, job.first_new) : article_ref({job.to_gid}, job.first_new);
    std::string text = count > 1 ? lang_stringf("%d articles have been moved here", count)
                                 : lang_get("The article has been moved here");
    if (!is_visible(job.to_gid, job.first_new, cmd_item_viewer(job.to_gid))) {
        there = article_list_ref({job.to_gid});
        text = lang_get("What you moved will appear when a moderator has accepted it");
    }
    if (cmd_go_back(text, there)) return;
    tpl_set_int("num_moved", count);
    tpl_set("moved_list", item_numbers_text(job.moved));
    tpl_set("item_ref", there);
    tpl_show2("moved.htm");
}

// A reply always has a higher number than the article that it answers.
bool is_or_lies_below(int gid, int n, int ancestor) {
    while (n > ancestor) {
        const std::optional<idx_item> item = idx_read_item2(gid, n);
        if (!item || item->reply_to >= n) return false;
        n = item->reply_to;
    }
    return n == ancestor;
}

refusal check_move(int from_gid, int n, int to_gid, int new_parent) {
    if (!cmd_can_move_article(from_gid, n)) return lang_get("You are not allowed to move that article");
    if (!member_can_post(to_gid, cmd_cur_hid(), cmd_cur_uid()))
        return lang_get("You are not allowed to post articles to the destination discussion group");
    // A room's lines show neither that they were edited nor whence they came.
    if (const gdat* target = group_local(to_gid); !target || group_ischat(*target))
        return lang_get("destination forum does not exist");
    if (!group_local(from_gid)) return lang_get("source forum does not exist");
    if (!is_visible(from_gid, n, cmd_item_viewer(from_gid))) return lang_get("Failed to read source item index");
    if (new_parent <= 0) return {};
    if (!is_visible(to_gid, new_parent, cmd_item_viewer(to_gid)))
        return lang_get("There is no article with that number in the destination group");
    if (from_gid == to_gid && is_or_lies_below(from_gid, new_parent, n))
        return lang_get("An article cannot be moved below itself or one of its replies");
    return {};
}

// Who may move everybody's articles does so for the site.
bool counts_as_posting(int from_gid, int to_gid) {
    return from_gid != to_gid && !member_can_moderate(to_gid, cmd_cur_hid(), cmd_cur_uid()) &&
           !user_can_move_articles(cmd_cur_inf());
}

void cmd_move_article(chan& c) {
    const int from_gid = form_find_int("from_gid"), to_gid = form_find_int("to_gid");
    const queued_move first{form_find_int("from_n"), form_find_int("to_n")};
    if (refusal why = check_move(from_gid, first.number, to_gid, first.new_parent)) return cmd_ok(false, *why);
    const auto job = std::make_shared<move_job>(move_job{from_gid,
                                                         to_gid,
                                                         form_ticked("move_thread"),
                                                         counts_as_posting(from_gid, to_gid),
                                                         cmd_cur_hid(),
                                                         cmd_cur_uid(),
                                                         cur.user.display,
                                                         lang_current_num(),
                                                         move_note(from_gid, to_gid),
                                                         {first}});
    cmd_change_in_turns(
        c, [job](const turn& time) { return move_turn(*job, time); }, [job] { show_moved(*job); });
}

const command_table commands{
    {chain::any_user, 48, "cmd_move_article", match::either, cmd_move_article, sent_from::own_form},
};

}  // namespace

bool cmd_can_move_article(int gid, int n) {
    const int hid = cmd_cur_hid(), uid = cmd_cur_uid();
    if (uid < 1) return false;
    return member_can_moderate(gid, hid, uid) || user_can_move_articles(cmd_cur_inf()) ||
           (ini_true(setting::authors_can_move_articles) && member_is_author(gid, n, hid, uid));
}

void cmd_move_targets_cb(int gid) {
    const auto show = [](int target) {
        tpl_set_int("target_gid", target);
        tpl_set("target_name", group_just_title(host_id(), target));
        tpl_show_cb();
    };
    show(gid);
    for (const listed_group& each : cmd_listed_groups()) {
        const gdat& group = each.group;
        if (group.hid == host_id() && group.gid != gid && !group_ischat(group) &&
            member_can_post(group.gid, cmd_cur_hid(), cmd_cur_uid()))
            show(group.gid);
    }
}
