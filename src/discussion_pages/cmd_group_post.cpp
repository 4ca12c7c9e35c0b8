/*
 * Shows the form for writing, answering and editing articles, and stores what it sends as a new
 * item, a rewritten one or a draft. r_post takes the sent form, checks the right to post and hands
 * a `posting` to post_do, which checks the content and goes on to post_new or post_edit. Below
 * that point failures travel back as text in a post_result, and the command turns them into an
 * answer. Once the article is stored, its draft is deleted, a new chat line is pushed, and the
 * confirmation goes out through sent_reply. The last two functions fill the short reply form under
 * an article and reopen a saved draft.
 */
#include "discussion_pages/cmd_group_post.h"

#include <algorithm>

#include "account/cmd_login.h"
#include "base/disk_use.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/lib_wrap.h"
#include "base/outside.h"
#include "base/safe.h"
#include "conversation/cmd_chat_push.h"
#include "core/chan.h"
#include "core/ini.h"
#include "discussion_pages/article_list.h"
#include "discussion_pages/article_text.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group.h"
#include "discussions/item_find.h"
#include "discussions/item_index.h"
#include "discussions/item_post.h"
#include "discussions/item_text.h"
#include "discussions/member.h"
#include "discussions/member_marks.h"
#include "discussions/member_notice.h"
#include "discussions/member_rights.h"
#include "messages/cmd_msg_compose.h"
#include "messages/msg_form.h"
#include "messages/msg_page.h"
#include "messages/umsg_change.h"
#include "users/current_user.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/sent_once.h"
#include "web/tpl.h"

namespace {

// reply_subject passes this limit to stringwidth and check_posting refuses what exceeds it, so the
// subject that the form proposes and the check on it must go on sharing one value.
constexpr size_t max_subject_bytes = 100;
constexpr int64_t max_ignored_upload_bytes = 2;
constexpr int max_test_copies = 100'000;

// Being a member with the right to post is not enough: the group's feature must be allowed to this
// user, and he must not be barred from posting in general. An unknown gid gives false.
bool may_post(int gid) {
    const gdat* group = group_local(gid);
    return group && group_feature_allowed(*group, cmd_cur_inf()) &&
           member_can_post(gid, cmd_cur_hid(), cmd_cur_uid()) && !user_prevent_posting(cmd_cur_inf());
}

// When it says no, it has answered.
bool post_check(int gid) {
    if (may_post(gid)) return true;
    cmd_ok_lang(false, "You aren't allowed to post to this group");
    return false;
}

// ---- The form

std::string reply_subject(std::string_view subject) {
    // The prefix is the one of the current language, compared without regard to case, so "re:
    // Lunch" gets no second "Re:". A subject that carries another language's prefix does get one
    // more in front.
    const std::string prefix = lang_get("Re:");
    return stringwidth((lib_stri_begins_with(subject, prefix) ? "" : prefix) + std::string(subject), max_subject_bytes);
}

std::string signature() {
    // Only a local user has a stored signature to read; for others it is empty.
    std::string text = cmd_cur_local_uid() > 0 ? user_value_get(cmd_cur_uid(), "discussion_signature") : "";
    convert_crlf(text);
    return text;
}

// Where the browser goes once the form is sent. A reply is found in its thread, under the number that it will probably
// get; the address must differ from that of the page in more than its anchor, or the browser would not ask for it.
std::string next_ref(const article_view& view, int reply_to) {
    if (reply_to <= 0) return article_list_ref(view);
    // With 57 expected the address ends in "&posted=57#a57". If another article takes 57 first,
    // the thread is still the right one, since it is found by reply_to, and just the anchor is
    // off.
    const int expected = group_get_next_id(view.gid);
    return str_format("%s&posted=%d#a%d", article_thread_ref(view, reply_to).c_str(), expected, expected);
}

// A reply_to of 0 or less means an article that answers nothing. The group may be missing, since
// cmd_show_article_draft passes gid 0 for one that the user can't open, hence the test of the
// pointer below.
void cmd_tpl_show_post(int gid, int reply_to, bool with_signature) {
    const gdat* group = group_local(gid);
    cmd_tpl_set_group_page(gid);
    cmd_tpl_set_same_window();
    tpl_reset("page_top");
    tpl_set("signature", with_signature ? signature() : "");
    tpl_set_if("item", reply_to > 0, std::to_string(reply_to));
    tpl_set_on("is_moderated", group && gdat_is_moderated(*group));
    tpl_set_on("can_save_draft", cmd_cur_local_uid() > 0 && user_can_use_instant_messages(cmd_cur_inf()));
    // Reads "edit_item" back from the template, so cmd_reply has to set it before it calls this.
    // An edited article keeps its number, so the browser can go straight to it; for a new one
    // next_ref has to estimate.
    tpl_set("next_ref", tpl_get("edit_item").empty() ? next_ref({gid}, reply_to) : article_ref({gid}, reply_to));
    tpl_set("cancel_ref", reply_to > 0 ? article_ref({gid}, reply_to) : article_list_ref({gid}));
    msg_set_limit_vars();
    tpl_show2("cmd_post.htm");
}

void cmd_post(chan&) {
    const int gid = form_find_int("gid");
    if (post_check(gid)) cmd_tpl_show_post(gid, 0, true);
}

// Answering and editing share one handler because both need an article that the user can see.
// Whether he may edit it is decided when the form is sent, in check_posting.
template <bool is_edit>
void cmd_reply(chan&) {
    const int gid = form_find_int("gid"), n = form_find_int("item");
    if (!post_check(gid) || !disc_check(gid)) return;
    const std::optional<idx_item> item = idx_read_item(gid, n);
    // A missing article counts as hidden, and a hidden one gets the same answer as a deleted one,
    // so the reply does not reveal that it exists. The text is read only once the article is known
    // to be visible.
    const item_sight sight = item ? item_sight_of(cmd_item_viewer(gid), *item) : item_sight::hidden;
    if (sight == item_sight::too_old) return cmd_ok_lang(false, "That article is too old for you to view");
    const std::optional<std::string> text = sight == item_sight::visible ? item_get_item(gid, *item) : std::nullopt;
    if (!text) return cmd_ok_lang(false, "That item no longer exists - it has been deleted or moved");

    article_set_head_vars(*text);
    // Must follow article_set_head_vars, so that the subject with its prefix is the one that
    // stays. An edit keeps the subject as it is.
    if (!is_edit) tpl_set("h_subject", reply_subject(item_text_header(*text, "Subject").value_or("")));
    tpl_set_on("isreply", true);
    tpl_set_if("edit_item", is_edit, std::to_string(n));
    // The callback refers to the local text, so the page has to be rendered before this function
    // returns, as cmd_tpl_show_post does on the next line.
    tpl_set_callback([&] { is_edit ? article_write_for_editing(*text) : article_write_quoted(*text); });
    // No signature for an edit: the article's text may hold one already.
    cmd_tpl_show_post(gid, n, !is_edit);
}

// ---- Posting

struct posting {
    int gid = 0;
    std::string subject, text;
    int reply_to = 0;
    int edit_item = 0;  // the article that it replaces
};

// Callers test `stored`, not `error`. A refusal is returned as {text}, which leaves `stored` at
// its default, and that has to count as a failure.
struct post_result {
    std::string error;
    item_outcome stored = {};
};

struct upload {
    std::string path, name, content_type;
    int64_t size;
};

// item_err() takes no argument and so depends on the call before it. Build the result straight
// after the store, before another item call can change what it tells.
post_result store_result(item_outcome stored) {
    return {stored ? "" : lang_stringf("Posting Failed - %s", item_err().c_str()), stored};
}

// The desktop client gets only the reason.
std::string daily_refusal(const std::string& reason) {
    if (cur.is_zelvik_client) return reason;
    return reason + ". " +
           (uinfo_isroot(cmd_cur_inf()) ? lang_get("You can change this limit under Administration, Quick set-up.")
                                        : lang_get("The administrators of this site can change that limit."));
}

bool daily_limit_applies(const posting& post) {
    if (!member_can_moderate(post.gid, cmd_cur_hid(), cmd_cur_uid())) return true;
    return post.edit_item > 0 && cmd_cur_inf() && user_edit_counts_as_post(*cmd_cur_inf());
}

// Applies to new articles and edits alike. The sizes are those of what the user sent, so exactly
// 100 bytes of subject pass, and headers or wrapping added later do not count here. An empty text
// is refused only when the setting asks for it.
refusal check_posting(const posting& post) {
    if (post.subject.size() > max_subject_bytes)
        return lang_stringf("Subject (%s bytes) is too long. Maximum allowed is %s bytes",
                            lib_number(post.subject.size()).c_str(), lib_number(max_subject_bytes).c_str());
    if (post.text.empty() && ini_true(setting::reject_blank_articles))
        return lang_get("You must have some content in the message");
    if (post.text.size() > item_max_bytes)
        return lang_stringf("Your article (%s bytes) is too large. Maximum allowed is %s bytes",
                            lib_number(post.text.size()).c_str(), lib_number(item_max_bytes).c_str());
    if (daily_limit_applies(post))
        if (const post_permission today = user_can_post_article(cmd_cur_inf(), "", false); !today.allowed)
            return daily_refusal(today.reason);
    if (post.edit_item > 0 && !cmd_can_edit_article(post.gid, post.edit_item))
        return lang_get("You are not allowed to edit that article");
    return {};
}

// Finds and checks the files without storing one, so a refusal here leaves nothing in the group to
// undo.
refusal find_uploads(int gid, std::vector<upload>& uploads) {
    if (refusal why = cmd_parse_incoming_forwarded_attachments()) return why;
    int64_t use = 0;
    // The fields are numbered from 0 and the first one without a file ends the search, so a gap
    // hides those after it.
    for (int k = 0; !form_find_attachment(cmd_attach_var(k)).empty(); k++) {
        const std::string field = cmd_attach_var(k), path = form_find_attachment(field);
        const int64_t size = lib_file_size(path);
        // Files of 0 to 2 bytes are passed over before the other checks and don't count towards
        // the maximum number.
        if (size <= max_ignored_upload_bytes) continue;
        if (std::string reason; !cmd_file_size_ok(path, reason)) return reason;
        if (uploads.size() == item_max_fids)
            return lang_stringf("Too many attachments. Maximum allowed is %d", int(item_max_fids));
        // `use` is the room that the earlier files of this post will take, as they are not stored
        // yet. Two files that would fit singly but not together are thus refused at the second.
        if (refusal why = ifile_room_check(gid, size, use)) return why;
        use += disk_use_of(size);
        // The name goes into an X-Attachment header line in head_of, so it is first made fit for a
        // header. If nothing is left of it, the field's name is used.
        const std::string name = outside_header_value(lib_file_name(attach_name(field)));
        uploads.push_back({path, name.empty() ? field : name, attach_type(field), size});
    }
    return {};
}

// They are copied: the files of a draft must outlast a post that fails.
bool store_uploads(int gid, const std::vector<upload>& uploads, ifile_rec details, item_parameters& params) {
    // `details` is a copy that carries the author; name and type are filled in anew for each file.
    // On failure params.fids keeps the ones stored so far, which post_new needs in order to delete
    // them.
    for (const upload& each : uploads) {
        details.name = each.name;
        details.content_type = each.content_type;
        const std::optional<std::string> bytes = lib_file_read(each.path);
        const int fid = bytes ? ifile_add_bytes(gid, *bytes, details) : -1;
        if (fid < 0) return false;
        params.fids.push_back(fid);
        params.attach_bytes += int(each.size);
    }
    return true;
}

// References names the start of the thread and then the article answered. A reply to 12 in a
// thread begun by 5 lists the ids of 5 and 12; a reply to 5 itself lists that one once. Without a
// known start the line is left out.
std::string news_headers(const gdat& group, int reply_to) {
    std::string lines = "Newsgroups: " + gdat_nntp_name(group) + "\n";
    const int root = reply_to > 0 ? item_original(group.gid, reply_to) : 0;
    if (root <= 0) return lines;
    lines += "References: " + item_get_mid(group.gid, root);
    if (reply_to != root) lines += " " + item_get_mid(group.gid, reply_to);
    return lines + "\n";
}

// Every line ends in a newline, but the blank line that closes the head is left to post_new.
std::string head_of(chan& c, const gdat& group, const posting& post, const ifile_rec& author,
                    const std::vector<upload>& uploads) {
    std::string head = "From: " + author.from_name + "\nSubject: " + post.subject + "\nDate: " + lib_nntp_date() + "\n";
    for (const upload& each : uploads) head += "X-Attachment: " + each.name + "\n";
    head += "Message-ID: " + item_make_mid(host_id(), post.gid, author.item) + "\n";
    // The loopback address says nothing about where the poster is, so it is not written.
    if (const std::string address = chan_remote_ip(c); address != "127.0.0.1")
        head += "NNTP-Posting-Host: " + address + "\n";
    return group_isnews(group) ? head + news_headers(group, post.reply_to) : head;
}

post_result post_new(chan& c, const gdat& group, const posting& post) {
    std::vector<upload> uploads;
    if (refusal why = find_uploads(post.gid, uploads)) return {*why};
    // The attachments and the Message-ID are made before the article is stored, so they take the
    // number that it is expected to get. One record holds it for both, which keeps them in
    // agreement.
    const ifile_rec author{.item = group_get_next_id(post.gid),
                           .from_hid = cmd_cur_hid(),
                           .from_uid = cmd_cur_uid(),
                           .from_name = outside_header_value(user_posts_from(cmd_cur_inf(), cur.user.display)),
                           .message = post.subject};
    const std::string text = head_of(c, group, post, author, uploads) + "\n" + lib_wrap_message(post.text);
    item_parameters params{.from_hid = author.from_hid,
                           .from_uid = author.from_uid,
                           .reply_to = post.reply_to,
                           .add_footer = true,
                           .is_article = true,
                           .pull_tell = group_ispull(group),
                           .log_post = true,
                           .moderate = true,
                           .poster_name = cmd_cur_full_user_name()};
    // What the program added to the user's text: 1,000 bytes typed that become 1,300 with head and
    // wrapping give 300.
    params.added_bytes = text.size() - post.text.size();

    // Starts as the attachment failure and is replaced only when the uploads have been stored and
    // the article has been tried.
    post_result result{lang_get("Failed to save attachment")};
    if (store_uploads(post.gid, uploads, author, params)) result = store_result(item_put_tof(post.gid, text, params));
    if (!result.stored) {
        imsg("Unable to write item %s\n", result.error.c_str());
        // Reached when an upload fails as well as when the article does; without it the files
        // already stored would stay behind with no article.
        ifile_delete_all(post.gid, params.fids);
    }
    return result;
}

// Names need not be unique.
std::string editor_name(const idx_item& item) {
    // post_edit asks this only when someone other than the author edits. If the two share a
    // display name, the full user name is added, or the note would read as if the author had made
    // the change.
    const bool is_authors = equal_nocase(lib_extract_email_name(item.from), cur.user.display);
    return cur.user.display + (is_authors ? " (" + cmd_cur_full_user_name() + ")" : "");
}

// without_notes_of finds earlier notes by this wording. If it is changed, or the language is
// another, the old ones no longer match and stay in the text.
std::string edit_note(const std::string& editor, const char* date, const char* time) {
    return lang_stringf("** Article edited by %s on %s at %s **", editor.c_str(), date, time);
}

// The form holds the notes of earlier edits. His new one takes the place of his own; others keep theirs.
std::string without_notes_of(const std::string& editor, std::string_view text) {
    // The newline stands in the place of the date, so cutting there leaves the part that is the
    // same in all his notes, such as "** Article edited by Ann on ". That needs the editor to come
    // before the date in the translated text too.
    const std::string note = edit_note(editor, "\n", "");
    std::string kept;
    text = str_trim_left(text, "\n");
    // Example for Ann: her note, a blank line, Bob's note, a blank line, "Hello" becomes Bob's
    // note, a blank line, "Hello". A leading line of the user's own that begins with "** " passes
    // through here too and is kept.
    while (text.starts_with("** ")) {
        // Takes the line together with the blank ones after it. Without a further newline both
        // searches find nothing, and the minimum makes it the whole rest, so the loop ends.
        const size_t next = std::min(text.find_first_not_of('\n', text.find('\n')), text.size());
        if (!text.starts_with(str_until(note, "\n"))) kept += text.substr(0, next);
        text.remove_prefix(next);
    }
    return kept.append(text);
}

post_result post_edit(const posting& post) {
    const std::optional<idx_item> item = idx_read_item(post.gid, post.edit_item);
    if (!item) return {lang_get("Unable to add item, config problem")};
    // The subject is the one header that an edit replaces; the others are asked for as they are
    // stored.
    const item_header subject[] = {{"subject", post.subject}};
    const std::optional<std::string> head = item_get_headers_and_replace(post.gid, post.edit_item, subject);
    if (!head) return {lang_get("Unable to add item, config problem")};
    const bool is_authors = item_is_from(*item, cmd_cur_hid(), cmd_cur_uid());
    const std::string editor = is_authors ? cur.user.display : editor_name(*item);
    const std::string note =
        edit_note(editor, lib_date_string(time_now()).c_str(), lib_time_string(time_now()).c_str());
    // An author's own edit is marked only if the setting says so, anyone else's in every case.
    const bool has_note = !is_authors || ini_true(setting::discussion_edit_prepend_note);
    // Old notes are removed only when a new one takes their place; otherwise the last trace of an
    // earlier edit would vanish.
    const std::string body = has_note ? without_notes_of(editor, post.text) : post.text;
    const std::string text = *head + "\n" + (has_note ? note + "\n\n" : "") + lib_wrap_message(body);
    // Measured against the body after the old notes were removed, so the head, the new note and
    // the wrapping count as added, while notes kept from others count as text.
    const post_result result = store_result(item_rewrite(post.gid, post.edit_item, text, text.size() - body.size()));
    if (result.stored && ini_true(setting::discussion_resend_on_edit)) {
        member_all_set_unread(post.gid, post.edit_item);
        // When the article itself carries no note, the mail gets it, so that its readers still
        // learn of the edit.
        member_email(post.gid, post.edit_item, {.note = has_note ? "" : note});
    }
    return result;
}

// Does not ask whether the user may post: callers run post_check first. The content checks sit
// here so that they cover new articles, edits and test copies.
post_result post_do(chan& c, const posting& post) {
    const std::optional<gdat> group = group_getrec(host_id(), post.gid);
    if (!group) return {lang_get("Unable to add item, config problem")};
    if (group_ischat(*group) && gdat_is_encrypted(*group)) return {cmd_encrypted_only_text};
    if (refusal why = check_posting(post)) return {*why};
    return post.edit_item > 0 ? post_edit(post) : post_new(c, *group, post);
}

// The number comes from the form, so it is looked up among the current user's own messages and
// must still be unsent. Otherwise a wrong number could delete a message that was sent.
void delete_posted_draft() {
    const int uid = cmd_cur_local_uid(), mid = form_find_int("draft_mid");
    const std::optional<umsg> draft = uid > 0 && mid > 0 ? umsg_read(uid, mid) : std::nullopt;
    if (draft && msg_is_unsent(*draft)) umsg_delete2(uid, mid, true);
}

void confirm(const posting& post, const item_outcome& stored) {
    // Waiting comes first, so an edit that a moderator must accept is not reported as saved
    // changes.
    const char* text = stored.waiting       ? lang_get("Your article will appear when a moderator has accepted it")
                       : post.edit_item > 0 ? lang_get("Changes Saved")
                                            : lang_get("Article Successfully Posted");
    // True means that the answer has been given. Below, a form without "new_tpl_style" gets a
    // plain confirmation instead of the page.
    if (cmd_go_back(text, article_back_ref(post.gid, stored.number))) return;
    if (cur.user.local || (cur.chan->head && cur.chan->head->is_msie))
        tpl_set("close_stuff", cmd_article_refresh_ref());
    if (!form_def("new_tpl_style")) return cmd_ok_close(true, "%s", lang_get("Article Successfully Posted"));
    cmd_tpl_set_group_page(post.gid);
    cmd_tpl_set_same_window();
    tpl_set("subject", post.subject);
    tpl_set_int("item", stored.number);
    tpl_set("item_ref", article_ref({post.gid}, stored.number));
    tpl_set_on("was_edit", post.edit_item > 0);
    tpl_set_on("not_accepted", stored.waiting);
    tpl_show2("cmd_post_ok.htm");
}

// ---- Drafts. One is a message of his own, to the group; its kind of recipient says which article it answers.

int draft_kind(int reply_to) {
    // Shifted by one so that "answers nothing" is negative too: 0 gives -1 and article 12 gives
    // -13. cmd_show_article_draft reverses it with -(group + 1), so the two must change together.
    return -std::max(reply_to, 0) - 1;
}

void r_post_save_draft(chan& c, const posting& post) {
    if (!local_check()) return;
    const gdat* group = group_local(post.gid);
    // Reading is enough here, since a draft puts nothing into the group; the right to post is
    // checked when it is sent.
    if (!group || !member_can_read(post.gid, cmd_cur_hid(), cmd_cur_uid()))
        return cmd_ok_langf(false, "That discussion group (hid=%d gid=%d) does not seem to exist", host_id(), post.gid);
    umessage_parameters draft;
    // The gid sits in the place where a recipient's uid would be, and cmd_show_article_draft reads
    // it back from there.
    const umsg_recipient to[] = {{draft_kind(post.reply_to), host_id(), post.gid, gdat_just_title(*group)}};
    cmd_parse_incoming_message_parameters(draft);
    // Recipients and text are set after the form's parameters have been parsed, so that they
    // replace whatever the parsing put there.
    umsg_set_recipients(draft, to);
    draft.text = post.text;
    refusal why = cmd_parse_incoming_forwarded_attachments();
    // The first refusal stops the chain, so a draft is not saved without attachments that the user
    // sent with it.
    if (!why) why = cmd_parse_incoming_attachments(draft);
    if (!why) why = cmd_save_draft(c, std::move(draft));
    if (why) cmd_ok(false, cmd_echo(*why));
}

// ---- Commands

posting posting_from_form() {
    // The subject is made fit for a header line, since head_of writes it into one. If both "item"
    // and "edit_item" are set, the latter decides, because post_do asks for it first.
    posting post{form_find_int("gid"), outside_header_value(form_find("subject")), form_find("message"),
                 form_find_int("item"), form_find_int("edit_item")};
    convert_crlf(post.text);
    return post;
}

void cmd_test_post(chan& c) {
    if (!cmd_root_check()) return;
    const posting base = posting_from_form();
    if (!post_check(base.gid)) return;
    // With num_copies 3 and an empty form the subjects are "Test Posts 0" to "Test Posts 2". The
    // first failure ends the run, and the copies made before it stay.
    for (int i = 0; i < std::min(form_find_int("num_copies"), max_test_copies); i++) {
        const std::string number = " " + std::to_string(i);
        const post_result result =
            post_do(c, {base.gid, (base.subject.empty() ? "Test Posts" : base.subject) + number,
                        (base.text.empty() ? "Test Posts Content" : base.text) + number, base.reply_to});
        if (!result.stored) return cmd_ok(false, cmd_echo(result.error));
    }
    cmd_ok_lang(true, "OK");
}

void r_post(chan& c) {
    if (form_find_int("num_copies") > 1 && ini_true(setting::testing)) return cmd_test_post(c);
    // Comes before the form is acted on, so that one sent again does not store its article twice.
    if (sent_already(c, r_post)) return;
    const posting post = posting_from_form();
    if (form_def("save_draft")) return r_post_save_draft(c, post);
    if (!post_check(post.gid)) return;
    const post_result result = post_do(c, post);
    if (!result.stored) return cmd_ok(false, cmd_echo(str_trim(result.error)));
    // Only after the article is stored: a post that fails must leave the draft as it was.
    delete_posted_draft();
    const bool is_line = group_ischat(*group_local(post.gid));
    // Just new lines are pushed; an edit of an old one is not.
    if (is_line && post.edit_item <= 0) cmd_push_gid(post.gid);
    // Captures copies, because the answer may be given again after this function has returned. The
    // text is left out, as confirm has no use for it.
    sent_reply(c, [is_line, post = posting{post.gid, post.subject, "", post.reply_to, post.edit_item},
                   stored = result.stored](chan&) {
        is_line ? cmd_ok_lang(true, "Item Added to chat room") : confirm(post, stored);
    });
}

// Users of other hosts can reach these commands, so the handlers check the right to post
// themselves. cmd_post, cmd_reply and cmd_edit just show a form; r_post stores one and so must
// come from the site's own.
const command_table commands{
    {chain::any_user, 46, "cmd_post", match::either, cmd_post},
    {chain::any_user, 47, "cmd_reply", match::either, cmd_reply<false>},
    {chain::any_user, 53, "cmd_edit", match::either, cmd_reply<true>},
    {chain::any_user, 73, "r_post", match::either, r_post, sent_from::own_form},
    {chain::admin_user, 20, "cmd_test_post", match::either, cmd_test_post},
};

}  // namespace

// The group of the view must exist, as its record is read without a test. A user without the right
// to reply gets the first variables only, and the rest stay unset.
void cmd_tpl_set_short_reply(const article_view& view, const idx_item& item, bool in_thread) {
    const bool may_reply = cmd_cur_uid() > 0 && may_post(view.gid);
    tpl_set_on("can_reply", may_reply);
    tpl_set_on("few_may_write", !group_local(view.gid)->flags.has(group_flag::defaultpost));
    if (cmd_is_visitor()) {
        // The first part carries both the command and the name of its number: article 12 of group
        // 3 gives "cmd=group_item&item=12&gid=3&replying=1", or
        // "cmd=cmd_thread_items&thread_item=12..." in a thread. After the login "replying" turns
        // is_replying on.
        const std::string page =
            str_format("cmd=%s=%d&gid=%d&replying=1", in_thread ? "cmd_thread_items&thread_item" : "group_item&item",
                       item.number, view.gid);
        tpl_set("login_to_reply_ref", cmd_login_ref(page));
    }
    if (!may_reply) return;
    tpl_set_on("is_replying", form_def("replying"));
    tpl_set_int("reply_item", item.number);
    tpl_set("reply_subject", reply_subject(item.subject));
    tpl_set("signature", signature());
    tpl_set("next_ref", next_ref(view, item.number));
    msg_set_limit_vars();
}

void cmd_show_article_draft(const umsg& draft) {
    // Needs a draft with an addressee; r_post_save_draft gives it one. Its uid field holds the
    // gid.
    const umsg_recipient to = umsg_addressees(draft).front();
    // The right is asked again, since the user may have lost it, or the group may have gone, after
    // the draft was saved.
    const bool is_open = to.hid == host_id() && member_can_read(to.uid, cmd_cur_hid(), cmd_cur_uid());
    tpl_set_on("tell_msg", true);
    tpl_set("h_subject", draft.subject);
    // Sent back with the form, this number lets delete_posted_draft remove the draft once the
    // article is stored.
    tpl_set_int("draft_mid", draft.mid);
    tpl_set_if("attachf", !draft.attachments.empty(), std::to_string(draft.mid));
    tpl_set_on("is_group_gone", !is_open);  // he can still have his text, and discard the draft
    msg_set_text(draft.text);
    msg_set_attachments(draft);
    // No signature, because the draft was saved with its full text and would otherwise get a
    // second one.
    cmd_tpl_show_post(is_open ? to.uid : 0, -(to.group + 1), false);
}
