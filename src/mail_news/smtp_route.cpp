#include "mail_news/smtp_route.h"

#include <algorithm>
#include <memory>
#include <set>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/tollmere.h"
#include "core/vars.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/item_moderation.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "mail_news/ingest.h"
#include "mail_news/mail_to_user.h"
#include "mail_news/unsubscribe.h"
#include "outbox/smtp_words.h"
#include "user_groups/ugroup.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/turns.h"

namespace {

constexpr std::string_view user_group_prefix = "usergroup_";
constexpr size_t log_piece_bytes = 16384;

// ---- Addresses

smtp_recipient nobody(std::string why) {
    return {.why_not = std::move(why)};
}

smtp_recipient find_user_group(int ugid) {
    if (!ini_true(setting::user_group_incoming_email))
        return nobody("Incoming email to user groups is disabled on this server. Use the user_group_incoming_email "
                      "setting to enable it.");
    if (!ugroup_get(ugid)) return nobody(lang_stringf("Can't find user group number %d", ugid));
    return {recipient_kind::user_group, ugid};
}

smtp_recipient find_user_by_number(std::string_view name) {
    if (const Uinf* user = user_of_numbered_address(name)) return {recipient_kind::user, user->uid};
    return nobody(lang_stringf("Invalid email address - send to %susername@%s", ini_smtp_user_base().c_str(),
                               kalto_domain().c_str()));
}

// The companion mail server wraps the domain of what it passes on to us: "...$.example.org.parlevo$...".
std::string_view plain_domain(std::string_view domain) {
    if (const size_t at = domain.find("$."); at != domain.npos) domain.remove_prefix(at + 2);
    return str_until(domain.substr(0, domain.find(".parlevo$")), ">");
}

smtp_recipient find_by_name(const std::string& name, std::string_view domain) {
    const bool is_official = mail_name_is_official(name);
    const Uinf *user = uinfo_find_name(host_id(), name),
               *by_address = uinfo_find_name(host_id(), name + "-" + std::string(plain_domain(domain)));
    if (!user && ini_authent_uses_full_email_address()) user = by_address;
    if (user && (!is_official || uinfo_isroot(user))) return {recipient_kind::user, user->uid};
    const std::optional<gdat> group = group_find_nntp_title(name, false);
    if (group && (!is_official || group->flags.has(group_flag::named_by_admin)))
        return {recipient_kind::discussion, group->gid};
    // Elsewhere anybody can choose such a login: it takes only what is nobody's.
    if (by_address && !mail_name_is_reserved(name)) return {recipient_kind::user, by_address->uid};
    if (is_official && uinfo_find(host_id(), vars.first_uid)) return {recipient_kind::user, vars.first_uid};
    return nobody(lang_stringf("Invalid user name (%s)", name.c_str()));
}

smtp_recipient find_local_part(const std::string& name, std::string_view domain) {
    if (lib_stri_begins_with(name, user_group_prefix))
        return find_user_group(str_to_int(name.substr(user_group_prefix.size())));
    if (lib_stri_begins_with(name, user_number_prefix)) return find_user_by_number(name);
    const text_halves ids = str_cut(name, '_');
    if (!lib_is_number(ids.before) || !lib_is_number(ids.after)) return find_by_name(name, domain);
    if (str_to_int(ids.before) != host_id()) return nobody(lang_get("Wrong host id"));
    return {recipient_kind::discussion, str_to_int(ids.after)};
}

// ---- The mail

struct incoming_mail {
    chan& from;
    const std::string& sender;
    received_mail content;
    smtp_header_flags flags = {};
};

void log_text(std::string_view text) {
    if (!gmsg_log_enabled(log_id::email_in)) return;
    while (!text.empty()) {
        const size_t last_line_end = text.rfind('\n', log_piece_bytes);
        const std::string piece(text.substr(0, last_line_end == text.npos ? log_piece_bytes : last_line_end + 1));
        gmsg_data({log_id::email_in}, "%s", piece.c_str());
        text.remove_prefix(piece.size());
    }
    gmsg_data2({log_id::email_in}, ".\n");
}

post_result ignored(std::string reason) {
    imsg("%s\n", reason.c_str());
    return post_refused(std::move(reason));
}

// The first line that says something. Telephones begin with an empty one.
std::string_view first_line(std::string_view body) {
    return str_trim(str_until(str_trim_left(body), "\r\n"));
}

// What a program has sent, or what cannot be answered, may arrive but must not go out again by mail.
int passes_so_far(const smtp_header_flags& flags) {
    return flags.auto_responder || flags.empty_return_address ? never_mail_again
                                                              : std::max(flags.loop_count.value_or(0), 0);
}

// A mail to many can come back from any of them.
post_result check_for_many(const smtp_header_flags& flags) {
    if (flags.loop_count)
        return ignored(lang_stringf("Email ignored - can't post to discussions via email from within %s",
                                    kalto_program_name().c_str()));
    if (flags.auto_responder) return ignored(lang_get("Email ignored - probably from auto responder"));
    return {};
}

// ---- Discussion groups

// A member of ours may be without the right to use groups, or to post at all.
bool may_post(int gid, const member_struct* member) {
    const Uinf* user = member ? uinfo_find(member->hid, member->uid) : nullptr;
    return user_can_use_discussions(user) && !user_prevent_posting(user) && member2_can_post(gid, member);
}

post_result check_may_post(int gid, const member_struct* member, const std::string& sender) {
    enum { no_mail = 0, as_the_group_says = 1, open_groups_only = 2 };
    const int allowed = ini_get_int(setting::allow_discussion_email_posts);
    if (allowed == no_mail) return ignored(lang_get("Emailing into discussion groups is disabled."));
    if (allowed == open_groups_only && !member2_can_post(gid, nullptr))
        return ignored(lang_get("Emailing into that private discussion is prohibited. Admin can use the "
                                "allow_discussion_email_posts setting to allow posting to it."));
    if ((allowed == as_the_group_says || allowed == open_groups_only) && !may_post(gid, member))
        return ignored(
            lang_stringf("Emailing into that discussion is prohibited from your email address (%s)", sender.c_str()));
    return {};
}

post_result post_to_discussion(const incoming_mail& mail, int gid) {
    if (post_result checked = check_for_many(mail.flags); !checked) return checked;
    if (mail.flags.empty_return_address) return ignored(lang_get("Email ignored - empty reply-to address"));
    if (mail_asks_to_unsubscribe(gid, mail.content.text)) return mail_unsubscribe(gid, mail.sender);
    const std::optional<member_struct> member = member_find_email_fix(gid, mail.sender);
    if (post_result checked = check_may_post(gid, member ? &*member : nullptr, mail.sender); !checked) return checked;
    return smtp_post_file2(mail.content, gid, {.source = article_source::mail, .from = &mail.from});
}

// ---- All recipients

struct recipient_outcome {
    std::string local_part;
    post_result result;
    delivery_steps left;  // of a user group that does not have it yet
};
using outcome_list = std::vector<recipient_outcome>;

recipient_outcome post_to(const incoming_mail& mail, const smtp_recipient& to) {
    const int passes = passes_so_far(mail.flags);
    if (to.kind == recipient_kind::discussion) return {to.local_part, post_to_discussion(mail, to.id)};
    if (to.kind == recipient_kind::user)
        return {to.local_part, smtp_post_to_user(mail.content, to.id, to.local_part, passes, false)};
    if (post_result checked = check_for_many(mail.flags); !checked) return {to.local_part, checked};
    return {to.local_part, {}, smtp_post_to_user_group(mail.content, to.id, passes)};
}

// False when all have had their turn.
bool post_on(outcome_list& outcomes, const turn& time) {
    for (recipient_outcome& each : outcomes) {
        while (each.left) {
            if (const std::optional<post_result> result = each.left()) {
                each.result = *result;
                each.left = nullptr;
            }
            if (time.is_over()) return true;
        }
    }
    return false;
}

// Once somebody has it, another try would bring it to him twice: then the sender is told which one it has not reached.
post_result result_of_all(const outcome_list& outcomes) {
    if (outcomes.size() == 1) return outcomes[0].result;
    std::string first_failure;
    bool any_has_it = false, disk_refused = false;
    for (const auto& [local_part, result, left] : outcomes) {
        any_has_it |= result.ok;
        disk_refused |= result.try_later;
        if (!result && first_failure.empty())
            first_failure = local_part + ": " + std::string(str_until(result.error, "\r\n"));
    }
    if (first_failure.empty()) return {};
    return {.ok = false,
            .try_later = disk_refused && !any_has_it,
            .error = str_format("Failed to deliver message to all recipients (%s)", first_failure.c_str())};
}

}  // namespace

smtp_recipient smtp_find_recipient(std::string_view address) {
    const std::string prefix = ini_smtp_user_base();
    if (!address.starts_with(prefix))
        return nobody(lang_stringf("Invalid email address - should begin with %s", prefix.c_str()));
    const text_halves halves = str_cut(address.substr(prefix.size()), '@');
    if (!halves.found) return nobody(lang_get("Invalid email address - should contain an @"));
    smtp_recipient found = find_local_part(std::string(halves.before), halves.after);
    found.local_part = halves.before;
    return found;
}

void smtp_post(chan& from, const smtp_envelope& envelope, std::string_view text,
               std::function<void(const post_result&)> done) {
    log_text(text);
    incoming_mail mail{from, envelope.sender, mail_decode(text)};
    if (item_check_mod_line(first_line(mail.content.text.body), envelope.sender)) return done({});

    for (const std::string& header : mail.content.text.headers)
        smtp_post_header_check(mail.flags, header_name(header), header_value(header));
    mail.flags.empty_return_address |= envelope.sender.empty() || envelope.sender == "<>";
    if (mail.flags.loop_count >= smtp_max_parlevo_count())
        return done(
            ignored(lang_stringf("Email ignored - forwarded too many times through %s", kalto_program_name().c_str())));
    if (envelope.recipients.empty()) return done(post_refused(lang_get("Posting failed - no recipient")));

    const auto outcomes = std::make_shared<outcome_list>();
    std::set<std::pair<recipient_kind, int>> named;  // some senders name one twice, perhaps by two addresses
    for (const smtp_recipient& each : envelope.recipients)
        if (named.emplace(each.kind, each.id).second) outcomes->push_back(post_to(mail, each));
    cmd_change_in_turns(
        from, [outcomes](const turn& time) { return post_on(*outcomes, time); },
        [outcomes, done = std::move(done)] { done(result_of_all(*outcomes)); });
}
