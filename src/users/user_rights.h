// user_rights.h: what a user may do, and what users may do to each other.
// A right comes from the permission group (pgroups.h); administrators have them all. An id without a host id is that
// of a user of this server.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/refusal.h"
#include "users/uinfo.h"

// ---- Administrators. Guests and users of other servers never are.

bool uinfo_isroot(maybe_user u);
bool user_isroot(int hid, int uid);
bool uinfo_admin_contact(maybe_user u);  // he is shown to others as one

// ---- Rights

// The flag of his group; true for one whose stored record is an administrator's.
bool uinfo_get_pflag(maybe_user u, user_flag flag);
bool uinfo_get_pflag2(maybe_user u, user_flag2 flag);

bool user_can_create_chats(maybe_user u);
bool user_can_create_groups(maybe_user u);
bool user_can_create_global_groups(maybe_user u);
bool user_can_create_global_chats(maybe_user u);
bool user_can_modify_account(maybe_user u);
bool user_can_create_ugroups(maybe_user u);
bool user_ugroups_others_find(maybe_user u);
bool user_ugroups_all_others_find(maybe_user u);
bool user_ugroups_others_see(maybe_user u);
bool user_can_delete_articles(maybe_user u);
bool user_can_modify_every_group(maybe_user u);
bool user_can_modify_every_group_users(maybe_user u);
bool user_can_invite_users(maybe_user u);
bool user_can_move_articles(maybe_user u);
bool user_can_use_jabber_gateways(maybe_user u);  // only our own users
bool user_is_exempt(maybe_user u);                // being an administrator is not enough
bool user_prevent_posting(maybe_user u);          // never an administrator or a user of another server

// False for a user of another server.
bool user_can_modify_every_group2(int hid, int uid);
bool user_can_modify_every_group_users2(int hid, int uid);
bool user_can_delete_articles2(int hid, int uid);
bool user_prevent_posting2(int hid, int uid);

bool user_is_cached(maybe_user u);
void user_set_is_cached(Uinf& u, bool on);

// ---- Features. For nobody, the site's settings alone decide. A banned user has none.

bool user_only_talks(maybe_user u);  // a guest of a site that has them for online support: he has no feature
bool user_can_use_instant_messages(maybe_user u);
bool user_can_use_discussions(maybe_user u);
bool user_is_given_discussions(maybe_user u);  // also when banned: the news server has a setting of its own for that
bool user_can_use_chat_rooms(maybe_user u);
bool user_can_use_user_groups(maybe_user u);
bool user_can_use_todo_feature(maybe_user u);

// ---- Between users

// False when one is restricted to user groups that the other is not in, or to another domain. Administrators, and
// ids that are no user's, are under no restriction.
bool user_can_communicate_with(int uid_a, int uid_b);
void user_restricted_groups_set(int uid, int ugid, bool on);

bool uinfo_can_view_details(const Uinf& u, int viewer_hid, int viewer_uid);
std::string uinfo_email_for(const Uinf& u, int viewer_hid, int viewer_uid);  // "" when the viewer may not see it
// He does not exist, or his choice messages_from excludes the sender. It never excludes himself or the server (id 0).
bool user_is_not_accepting(int uid, int from_hid, int from_uid, std::string_view from_display, bool from_is_local);

// His status message; "" when it imitates the administrators' label. With blank_when_connected also while he is online
// or idle. With with_admin_label an administrator's has that label in front.
std::string uinf_status_message(maybe_user u, bool blank_when_connected, bool with_admin_label);

int user_get_gender(int hid, int uid);
// The name under which his articles appear; `display` when there is no record or that name is empty.
std::string user_posts_from(maybe_user u, std::string_view display);

// ---- Disk space and mail

int64_t user_get_quota(int uid);  // bytes; 0 is no limit
bool user_accepts_email_messages(int uid);
std::string user_accepts_email_address(int uid);  // where mail becomes a message to him; "" when there is no such place
// Whoever reads the mail to "postmaster" and its kin can get a certificate for the site, so only administrators may.
bool mail_name_is_official(std::string_view local_part);
// Such a one, or that of an address from which the site itself writes. Only administrators give it to an account or a
// group, which would get the answers.
bool mail_name_is_reserved(std::string_view local_part);
// What his mails bear for that address: the site's, when another account had it before him, as whose they would pass.
std::string user_sends_from(int uid, const std::string& address);
std::string user_site_sends_from();  // for what no user has written: an address that is no user's
// The address for answers to a mail of his, when it leaves from the site's. Else "": they go to where it comes from.
std::string user_is_answered_at(int uid, const std::string& sends_from);
// Before its "@" is his name or, when that cannot stand there, "user_" with his number: this finds such a one.
constexpr std::string_view user_number_prefix = "user_";
const Uinf* user_of_numbered_address(std::string_view local_part);

// ---- Daily limits, counted in memory

struct post_permission {
    bool allowed;
    std::string reason;  // of a refusal, translated
};
// Counts the article: for the user or, when there is none, for the address, which is a news reader's or a mail
// server's. Of several, all or none.
post_permission user_can_post_article(maybe_user u, std::string_view address, bool is_nntp, int articles = 1);
// Counts an edit. From the 201st of a day on it counts as a post, also for a moderator, whose posts are not limited:
// the search index keeps the words that an article had before.
bool user_edit_counts_as_post(const Uinf& u);
// Before a guest's mails to addresses outside are sent: counts them, for the address from which he is here. No message
// goes to more than may be its recipients, though a user group of his could name thousands.
refusal user_guest_mail_check(const Uinf& guest, int mails);
// How many more he may delete today; when he may, `count` are then taken off.
int user_can_del_articles(int hid, int uid, int count);
void user_post_list_free();  // these two begin a new day
void user_del_list_free();
