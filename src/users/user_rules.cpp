// What users may do to each other, their quota and their daily limits; declared in user_rights.h.
#include <algorithm>
#include <map>

#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/tollmere.h"
#include "user_groups/ugroup_rights.h"
#include "users/ex_auth.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/pgroups.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr size_t max_restricted_groups = 50;
constexpr int plain_daily_edits = 200;
constexpr int no_user = 0;  // as host id and as user id: somebody of whom nothing is known

// Today's counts
std::map<std::pair<int, int>, int> posts_of_user, edits_of_user;  // by host id and user id
text_map<int> news_posts_of_address, mail_posts_of_address, mails_of_guests;
// The user id alone is enough as key, since user_can_del_articles turns away users of other
// servers before it counts.
std::map<int, int> deletions_of_user;

// The ids stay text, because user_restricted_groups_set compares and joins them as text. An empty
// list means no restriction.
std::vector<std::string> restricted_groups(const Uinf& u) {
    return token_split(uinfo_gets(u, user_text::communicate_with), ", ");
}

// One group of the list is enough. Only one side's list is looked at, so the caller has to ask in
// both directions.
bool restriction_admits(const Uinf& restricted, const Uinf& other) {
    const std::vector<std::string> groups = restricted_groups(restricted);
    return groups.empty() || std::ranges::any_of(groups, [&](const std::string& ugid) {
               return ugroup_is_member(str_to_int(ugid), other.hid, other.uid, false);
           });
}

// A setting of 0 or less names no group, and then nobody has this privilege.
bool reaches_everybody(const Uinf& u) {
    const int ugid = ini_get_int(setting::ugroup_communicate_with_all);
    return ugid > 0 && ugroup_is_member(ugid, u.hid, u.uid, false);
}

// Whether somebody is among those whom `owner` has chosen in a field. Only our own users' friends are known here.
bool audience_includes(const Uinf& owner, user_int choice, int hid, int uid, std::string_view display, bool is_local) {
    // A lambda, so that friends are looked up only for the choices that depend on them, and not
    // when is_local has settled it.
    const auto is_friend = [&] { return uinfo_is_local(owner) && user_is_friend(owner.uid, hid, uid, display); };
    switch (user_audience(uinfo_geti(owner, choice))) {
    case user_audience::everyone: return true;
    case user_audience::local_users_and_friends: return is_local || is_friend();
    case user_audience::friends: return is_friend();
    case user_audience::local_users: return is_local;
    case user_audience::nobody: break;
    }
    // A stored number that is none of the choices ends here as well and counts as nobody.
    return false;
}

// The numbers are those of the settings user_posts_from and user_posts_from2, which are cast to
// this type, so they must not change. Any other number gives "" in name_for_posts: as the first
// name that means the caller's display name, as the second that none is added.
enum class poster_name { display = 1, user = 2, full = 3, email = 4 };

// At our own domain names decide, whoever has entered the address: it is of the user, the office or the group that has
// the name. One that nobody has may be a mailbox elsewhere, unless we take the domain's mail. Without a user it is
// asked for the site.
bool is_anothers_here(const Uinf* user, std::string_view address) {
    const text_halves parts = str_cut(address, '@');
    // Addresses at other domains are not judged here, and an administrator may have any at ours.
    // The site, asked for with null, is no administrator and goes on to the tests below.
    if (!equal_nocase(parts.after, kalto_domain()) || uinfo_isroot(user)) return false;
    // An official name belongs to the office: for an ordinary user it is another's, for the site
    // it is its own.
    if (mail_name_is_official(parts.before)) return user != nullptr;
    const std::string prefix = ini_smtp_user_base();
    if (!lib_stri_begins_with(parts.before, prefix)) return false;
    const std::string_view name = parts.before.substr(prefix.size());
    const Uinf* named = uinfo_find_name(host_id(), name);
    // The name goes before the number: an account that is really called "user_17" wins over the
    // one with id 17.
    if (!named) named = user_of_numbered_address(name);
    // This compares the places of the records, so the caller has to pass the stored record; a copy
    // of the same user would count as somebody else. For the site, any user found makes the
    // address another's.
    return named ? named != user : user && kalto_accepts_email();
}

// A domain may end in a dot, and is the same without.
std::string_view without_final_dot(std::string_view address) {
    // For "a.b." the last character that is no dot is at 2, which gives the first 3 characters,
    // "a.b". With nothing but dots, or with an empty text, npos + 1 is 0 and the result is empty.
    // It is a view into the argument, so whoever keeps it needs a copy.
    return address.substr(0, address.find_last_not_of('.') + 1);
}

// Of ours. Nobody checks an address, but the account that had it first keeps it.
bool is_his_address(int uid, std::string_view address) {
    address = without_final_dot(address);
    const Uinf* user = uinfo_find(host_id(), uid);
    if (is_anothers_here(user, address)) return false;
    // Sorts first by whether the address was taken when it was entered, then by id. User 9, who
    // found it free, comes before user 4, who entered it later and bears email_was_taken. Among
    // equals the lower id wins.
    const auto rank = [](const Uinf& u) { return std::pair(u.flags2 & email_was_taken, u.uid); };
    // False for the site, and for an address that is not in his record; then each other account
    // that is entitled to the address goes before him.
    const bool has_it = equal_nocase(uinfo_email(user), address);
    bool is_his = true;
    user_for_each_mailed_at(address, [&](const Uinf& other) {
        // Another account does no harm when it is his own, when the address is somebody else's by
        // name, or when he has it and ranks before it. False has to end the walk, since the next
        // account would overwrite is_his.
        return is_his = other.uid == uid || is_anothers_here(&other, address) || (has_it && rank(*user) < rank(other));
    });
    return is_his;
}

// Anybody may read an article, so it tells only what he shows everybody.
std::string name_for_posts(const Uinf& u, poster_name which) {
    // Asks as a viewer without ids, who is neither local nor an administrator, so the name appears
    // just when a stranger may see it.
    const bool shows_name =
        !uflag_is_set(u.hide_strs, int(user_text::name)) && uinfo_can_view_details(u, no_user, no_user);
    switch (which) {
    case poster_name::display: return uinfo_display(u);
    case poster_name::user: return uinfo_user(u);
    // A full name that is hidden or empty is replaced by the display name, so the article does not
    // lose its author.
    case poster_name::full: return shows_name && !uinfo_name(u).empty() ? uinfo_name(u) : uinfo_display(u);
    case poster_name::email:
        // A local user whose address belongs to another account gets "" here, lest his articles
        // pass as the other's. Addresses from other servers are not checked against ours.
        return !uinfo_is_local(u) || is_his_address(u.uid, uinfo_email(u)) ? uinfo_email_for(u, no_user, no_user) : "";
    }
    return "";
}

constexpr std::string_view official_names[] = {"postmaster", "hostmaster", "webmaster", "admin", "administrator"};

// When this is false, user_accepts_email_address falls back on the numbered form. An administrator
// may use an official name as his address.
bool has_address_of_his_name(const Uinf& user) {
    const std::string& name = uinfo_user(user);
    return lib_is_local_part(name) && (!mail_name_is_official(name) || uinfo_isroot(user));
}

// A negative limit is none and counts nothing; 0 admits nothing. Otherwise it is all or none: with
// a limit of 10 and a count of 8, 3 more are refused and the count stays 8, while 2 more make it
// 10. Subtracting from the limit avoids the overflow that adding a huge `more` could cause. The
// new count serves as the true result, being above 0 when `more` is at least 1.
template <typename Counts>
bool count_within(int limit, Counts& counts, const typename Counts::key_type& who, int more = 1) {
    if (limit <= 0) return limit < 0;
    int& count = counts[who];
    return more <= limit - count && (count += more);
}

}  // namespace

// ---- Between users

bool user_can_communicate_with(int uid_a, int uid_b) {
    const Uinf *a = uinfo_find(host_id(), uid_a), *b = uinfo_find(host_id(), uid_b);
    // Must come before the tests below, which dereference both. Administrators are thereby free of
    // the domain rule as well as of the groups.
    if (!a || !b || a == b || uinfo_isroot(a) || uinfo_isroot(b)) return true;
    if (ini_true(setting::user_restrict_communication_to_same_domain) && !users_in_same_domain(*a, *b)) return false;
    // Both lists have to admit the other side. One member of the group that reaches everybody is
    // enough to lift this, but not the domain rule above, which has already returned.
    return (restriction_admits(*a, *b) && restriction_admits(*b, *a)) || reaches_everybody(*a) || reaches_everybody(*b);
}

void user_restricted_groups_set(int uid, int ugid, bool on) {
    // A copy is changed, because uinfo_save compares it with the stored record to find out what is
    // new.
    std::optional<Uinf> user = uinfo_find_dup(host_id(), uid);
    if (!user) return;
    std::vector<std::string> groups = restricted_groups(*user);
    const std::string group = std::to_string(ugid);
    // Nothing to do when the list already is as wanted; this saves a write and keeps a group from
    // standing there twice.
    if (on == (std::ranges::count(groups, group) > 0)) return;

    // At 50 groups a further one takes the place of the first, so the list does not grow beyond
    // that.
    if (!on)
        std::erase(groups, group);
    else if (groups.size() < max_restricted_groups)
        groups.push_back(group);
    else
        groups.front() = group;
    // Taking away his last group leaves an empty text, and with that restriction_admits lets
    // everybody through.
    uinfo_sets(*user, user_text::communicate_with, str_join(groups, ","));
    if (!uinfo_save(*user, true)) emsg("Could not change the restricted user groups of user %d\n", uid);
}

bool uinfo_can_view_details(const Uinf& u, int viewer_hid, int viewer_uid) {
    // He himself and administrators are answered before any restriction is looked at.
    if ((u.hid == viewer_hid && u.uid == viewer_uid) || user_isroot(viewer_hid, viewer_uid)) return true;
    const bool viewer_is_local = viewer_hid == host_id() && viewer_uid > 0;
    // Such restrictions are known only between our own users. They go before his choice, so even
    // details for everyone stay hidden from a user he may not communicate with.
    if (viewer_is_local && uinfo_is_local(u) && !user_can_communicate_with(u.uid, viewer_uid)) return false;
    return audience_includes(u, user_int::details_visible, viewer_hid, viewer_uid, "", viewer_is_local);
}

std::string uinfo_email_for(const Uinf& u, int viewer_hid, int viewer_uid) {
    // The hiding of the address counts for each viewer, himself and administrators included,
    // because it is tested apart from uinfo_can_view_details.
    const bool hidden = uflag_is_set(u.hide_strs, int(user_text::email));
    return !hidden && uinfo_can_view_details(u, viewer_hid, viewer_uid) ? uinfo_email(u) : "";
}

bool user_is_not_accepting(int uid, int from_hid, int from_uid, std::string_view from_display, bool from_is_local) {
    const Uinf* user = uinfo_find(host_id(), uid);
    if (!user) return true;
    // Has to come before the choice is read: with nobody as his choice, even messages from the
    // server would be refused.
    if (from_hid == host_id() && (from_uid == uid || from_uid == 0)) return false;
    const bool from_local_user = from_is_local && from_uid > 0;  // mail and gateway contacts have our host id too
    return !audience_includes(*user, user_int::messages_from, from_hid, from_uid, from_display, from_local_user);
}

std::string uinf_status_message(maybe_user u, bool blank_when_connected, bool with_admin_label) {
    if (!u || (blank_when_connected && presence_is_there(u->state))) return "";
    const std::string& message = uinfo_gets(u, user_text::status_message);
    const std::string& label = ini_get(setting::append_admin_status_text);
    // Without a label there is nothing to imitate and nothing to put in front.
    if (label.empty()) return message;
    // The label may stand anywhere in the message, as it is set or translated; either blanks the
    // whole message of a user who is not shown as administrator.
    if (!uinfo_admin_contact(u)) return strstri(message, label) || strstri(message, lang_oget(label)) ? "" : message;
    if (!with_admin_label) return message;
    // With the label "Staff" the message "Back soon" becomes "Staff, Back soon"; an empty message
    // leaves "Staff" alone.
    return message.empty() ? label : label + ", " + message;
}

int user_get_gender(int hid, int uid) {
    return uinfo_gender(uinfo_find(hid, uid));
}

std::string user_posts_from(maybe_user u, std::string_view display) {
    const std::string first = u ? name_for_posts(*u, poster_name(ini_get_int(setting::user_posts_from))) : "";
    // Without a first name the second is not asked for, so `display` appears without an addition.
    if (first.empty()) return std::string(display);
    const auto second_kind = poster_name(ini_get_int(setting::user_posts_from2));
    const std::string second = name_for_posts(*u, second_kind);
    if (second.empty() || second == first) return first;
    // "Birdie" with the user name "anna" gives "Birdie (anna)". An e-mail address stands in angle
    // brackets, as in the From line of a mail.
    return second_kind == poster_name::email ? first + " <" + second + ">" : first + " (" + second + ")";
}

// ---- Disk space and mail

int64_t user_get_quota(int uid) {
    // Only a group quota above 0 counts, so a group cannot lift the site's limit by setting 0.
    const int64_t own = lib_bytes_parse64(uinfo_gets(user_get_pgroup(uinfo_find(host_id(), uid)), user_text::quota));
    return own > 0 ? own : ini_get_bytes64(setting::user_quota);
}

bool user_accepts_email_messages(int uid) {
    return kalto_accepts_email_instant_messages() && user_value_true(uid, "accept_from_email");
}

std::string user_accepts_email_address(int uid) {
    const Uinf* user = uinfo_find(host_id(), uid);
    if (!user || !kalto_accepts_email_instant_messages()) return "";
    // User 17 gets "user_17" when his name cannot stand before the "@" or is an official one that
    // he may not use.
    const std::string name =
        has_address_of_his_name(*user) ? uinfo_user(user) : std::string(user_number_prefix) + std::to_string(uid);
    return ini_smtp_user_base() + name + "@" + kalto_domain();
}

const Uinf* user_of_numbered_address(std::string_view local_part) {
    if (!lib_stri_begins_with(local_part, user_number_prefix)) return nullptr;
    const Uinf* user = uinfo_find(host_id(), str_to_int(local_part.substr(user_number_prefix.size())));
    // Only those whose name may not do are found by number; for others the numbered address is
    // nobody's. Rank is not asked here, so an administrator with an official name is found too,
    // though user_accepts_email_address gives him his name.
    const bool may_need_it = !lib_is_local_part(uinfo_user(user)) || mail_name_is_official(uinfo_user(user));
    return may_need_it ? user : nullptr;
}

bool mail_name_is_official(std::string_view local_part) {
    return std::ranges::any_of(official_names, [&](std::string_view name) { return equal_nocase(name, local_part); });
}

bool mail_name_is_reserved(std::string_view local_part) {
    if (mail_name_is_official(local_part)) return true;
    const std::string prefix = ini_smtp_user_base();
    for (const setting each :
         {setting::email_from, setting::support_email, setting::manager, setting::discussion_email_from}) {
        const std::string address = lib_extract_email(ini_get(each));
        const text_halves parts = str_cut(address, '@');
        // The setting counts only when its address is at our domain and has the prefix for users;
        // what follows the prefix is the reserved name. The prefix is tested before it is cut off,
        // since substr throws when it starts beyond the end.
        if (equal_nocase(without_final_dot(parts.after), kalto_domain()) && lib_stri_begins_with(address, prefix) &&
            equal_nocase(parts.before.substr(prefix.size()), local_part))
            return true;
    }
    return false;
}

std::string user_sends_from(int uid, const std::string& address) {
    return is_his_address(uid, address) ? std::string(without_final_dot(address)) : user_site_sends_from();
}

std::string user_site_sends_from() {
    const std::string site = lib_extract_email(ini_get(setting::email_from));
    // User id 0 asks for the site: any account that is entitled to the address and has it makes
    // the answer no. The fallback is an official name, which is_anothers_here denies to ordinary
    // users.
    const bool is_nobodys = !site.empty() && is_his_address(0, site);
    return is_nobodys ? site : "postmaster@" + kalto_domain();
}

std::string user_is_answered_at(int uid, const std::string& sends_from) {
    const Uinf* user = uinfo_find(host_id(), uid);
    const std::string address(without_final_dot(lib_extract_email(uinfo_email(user))));
    // An address for answers is needed only when the mail leaves from the site's address and that
    // is not his own.
    if (!equal_nocase(sends_from, user_site_sends_from()) || equal_nocase(sends_from, address)) return "";
    return is_anothers_here(user, address) ? "" : address;
}

// ---- Daily limits

post_permission user_can_post_article(maybe_user u, std::string_view address, bool is_nntp, int articles) {
    if (u) {
        const int limit = ini_get_int(setting::max_daily_posts_per_user);
        // The host id is part of the key, because users of two servers may have the same user id.
        if (count_within(limit, posts_of_user, {u->hid, u->uid}, articles)) return {true};
        return {false, lang_stringf("You can only post %d articles per day", limit)};
    }
    const int limit =
        ini_get_int(is_nntp ? setting::max_daily_anonymous_nntp_posts_per_ip : setting::max_daily_smtp_posts_per_ip);
    const std::string from(address);
    // News and mail are counted apart, so what comes in one way does not use up the limit of the
    // other.
    if (count_within(limit, is_nntp ? news_posts_of_address : mail_posts_of_address, from, articles)) return {true};
    return {false,
            lang_stringf("Only %d articles can be posted from your ip address (%s) per day", limit, from.c_str())};
}

bool user_edit_counts_as_post(const Uinf& u) {
    // At 200 the count stops, so every later edit of the day gives true. The post itself is not
    // counted here; that takes a call of user_can_post_article.
    return !count_within(plain_daily_edits, edits_of_user, {u.hid, u.uid});
}

refusal user_guest_mail_check(const Uinf& guest, int mails) {
    const int most = ini_get_int(setting::max_msg_to), most_today = ini_get_int(setting::max_user_email_out);
    if (mails > most) return lang_stringf("Too many recipients (%d). Maximum allowed is %d", mails, most);
    const loggedin_entry* session = user_find_online(guest.uid);
    // A guest who is not online is counted for his last address. Since the key is the address and
    // not his id, another guest account from there shares the same count.
    int& today = mails_of_guests[session ? loggedin_address(*session) : uinfo_gets(guest, user_text::last_ip)];
    // Unlike in count_within, a negative limit does not mean unlimited. With a limit of 20 and 18
    // sent, 3 more would make 21: they are refused and not counted.
    if (today + mails > most_today) return lang_stringf("Guests can send only %d e-mails a day", most_today);
    today += mails;
    return {};
}

int user_can_del_articles(int hid, int uid, int count) {
    if (!user_can_delete_articles2(hid, uid)) return 0;
    int& deleted = deletions_of_user[uid];
    // Zero is the least, since the setting may have been lowered below what he has deleted today.
    const int left = std::max(ini_get_int(setting::max_daily_article_delete) - deleted, 0);
    deleted += std::min(count, left);
    // What was left before this call, to be compared with `count`: with a limit of 100 and 95
    // deleted, a call for 3 returns 5 and leaves the count at 98.
    return left;
}

void user_post_list_free() {
    posts_of_user.clear();
    edits_of_user.clear();
    news_posts_of_address.clear();
    mail_posts_of_address.clear();
    mails_of_guests.clear();
}

void user_del_list_free() {
    deletions_of_user.clear();
}
