// The commands that change the lists of friends and of ignored users.
#include <algorithm>
#include <set>
#include <tuple>

#include "account/account_form.h"
#include "account/cmd_friends.h"
#include "account/cmd_search.h"
#include "account/cmd_user.h"
#include "account/outcome.h"
#include "account/typed_name.h"
#include "account/user_search.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "messages/cmd_msg.h"
#include "users/friends.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/user_create.h"
#include "users/user_login.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// Too long a display name is cut, but too long an address is refused, since a shortened address
// would belong to somebody else.
constexpr size_t max_name_bytes = 99, max_address_bytes = 199;

// ---- Whom a request means

// The fields of the request, or those of one of its rows: c_uid_3 for "uid".
struct contact_fields {
    // Empty means the plain fields of the request. That is why `{}` is passed as contact_fields in
    // many calls below.
    std::optional<int> row;

    std::string field(const std::string& name) const { return row ? "c_" + name + '_' + std::to_string(*row) : name; }
    std::string text(const std::string& name) const { return account_clean_text(form_find(field(name))); }

    int uid() const { return str_to_int(text("uid")); }
    // A missing hid means this server. A uid of 0 is the sign, throughout this code, that a name
    // was sent and not ids.
    int hid() const { return text("hid").empty() ? host_id() : str_to_int(text("hid")); }
    std::string display() const { return stringwidth(text("display"), max_name_bytes); }

    // What was typed or sent in place of ids: a user's name, or the address of a contact who is no user.
    std::string name_or_address() const {
        // The first field with text wins. "address" has to come before "email": when a contact's
        // address is changed, the first has the old one, by which he is found on the list, and the
        // second the new one.
        for (const char* name : {"address", "user", "email", "display"})
            if (!text(name).empty()) return text(name);
        return "";
    }
};

bool is_contact_address(std::string_view address) {
    return address.size() <= max_address_bytes && account_address_valid(address).ok;
}

// The names of a user whom we know are those of his record, whatever the request says.
std::optional<friend_entry> user_with_ids(const contact_fields& fields) {
    // A record that we have is used first. Without one, an unknown uid of this server or of an
    // unknown host is nobody, while a user of a known host gets an entry made from the name that
    // was sent, or from his full name.
    const int hid = fields.hid(), uid = fields.uid();
    if (const Uinf* user = uinfo_find(hid, uid)) return friend_of_user(*user);
    if (hid == host_id() || hosts_get(hid).empty()) return {};
    const std::string full_name = cmd_full_username(hid, uid), display = fields.display();
    return friend_temp_create2(hid, uid, display.empty() ? full_name : display, full_name);
}

// Several when they share the name that was typed. His friends of today count only where somebody else logs in with a
// friend's name: he is looking for a new one.
friend_list find_contacts(const known_names& known, const contact_fields& fields) {
    friend_list found;
    const std::string typed = fields.name_or_address(), address = lib_extract_email(typed), display = fields.display();
    // Ids decide alone: if they lead to nobody, the name that was sent with them is not tried.
    if (fields.uid() > 0) {
        if (const std::optional<friend_entry> user = user_with_ids(fields)) found.push_back(*user);
        return found;
    }
    const bool is_address = is_contact_address(address);
    const known_names nobody;
    if (fields.uid() == 0)
        for (const name_bearer& each : typed_name_bearers(user_find_login(typed) ? known : nobody, typed, is_address))
            found.push_back(each.who);
    // Nobody bears the name, but it is a valid address: he becomes a contact without an account,
    // shown by the name that was sent or else by the address.
    if (found.empty() && is_address)
        found.push_back(friend_temp_create2(host_id(), outside_uid, display.empty() ? address : display, address));
    return found;
}

// Those out of reach are dropped before the callers count. Of two users with the same name, one of
// them out of reach, the other is simply taken; and a single one out of reach is answered as if he
// did not exist. Users of other servers are not tested.
friend_list find_within_reach(int owner, const known_names& known, const contact_fields& fields) {
    friend_list found = find_contacts(known, fields);
    std::erase_if(found, [&](const friend_entry& each) {
        return each.hid == host_id() && !user_can_communicate_with(owner, each.uid);
    });
    return found;
}

// One on a list, who may have no account any more.
friend_entry* find_listed(friend_list& list, const contact_fields& fields) {
    // With ids the list is searched directly, so an entry is found even when its account is gone.
    // A name is first turned into candidates, and the first of them on the list is taken, even if
    // others share the name. The pointer leads into `list`, and is no longer good once entries are
    // added or erased.
    if (fields.uid() != 0) return user_list_find(list, fields.hid(), fields.uid(), fields.name_or_address());
    for (const friend_entry& each : find_contacts(typed_name_known(false), fields))
        if (friend_entry* listed = user_list_find(list, each.hid, each.uid, each.address)) return listed;
    return nullptr;
}

// ---- Answers

// Nobody, or several. Those are also rows (line3) of the page that the user goes on to, for him to choose.
user_result not_one(const contact_fields& fields, const friend_list& found) {
    // With ids, or with nothing typed, there is no name to ask about or give advice on.
    if (fields.uid() != 0 || fields.name_or_address().empty()) return outcome_no_such_user();
    const std::string typed = fields.name_or_address();
    if (!found.empty()) {
        // The callback has its own copy of the list, because the page is shown only after this
        // function has returned.
        tpl_set_callback3([found] {
            for (const friend_entry& each : found) {
                name_bearer_set_vars({each});
                tpl_show_cb();
            }
        });
        return {false, typed_name_question(typed, {found.begin(), found.end()})};
    }
    const std::string text = lang_stringf("There is no user called %s", typed.c_str());
    // The desktop client gets the bare sentence; a browser also gets advice about the name.
    return {false, cur.is_zelvik_client ? text : text + ". " + user_name_advice(typed)};
}

user_result not_a_friend() {
    return {false, lang_get("That user is not on your list of friends")};
}

user_result list_full() {
    return {false, lang_stringf("The list cannot have more than %d entries", int(max_contacts))};
}

// A browser gets the page that its form stood on, which the field "back" names.
void answer(chan& c, const user_result& outcome, command_handler usual_page = cmd_friends) {
    // Nothing more is shown when the outcome needs no page. Otherwise the field "back" goes before
    // `usual_page`, which is used for any value other than the two below.
    if (!outcome_needs_page(outcome)) return;
    const std::string& back = form_find("back");
    if (back == "user") return cmd_user_list(c);
    back == "search" ? r_search_user(c, true) : usual_page(c);
}

// ---- Adding friends

user_result add_friends(friends_batch batch) {
    // Noted before the duplicates are removed, since afterwards the batch may be empty and the
    // name lost.
    const std::string only_one = batch.wanted.size() == 1 ? batch.wanted.front().display : "";
    const friend_list friends = user_friends_current(batch.uid);
    // The set starts with today's friends and grows with each new one, so this removes both those
    // who are on the list already and those who occur twice in the batch.
    contact_set known(friends);
    std::erase_if(batch.wanted, [&](const friend_entry& each) { return !known.add(each); });
    if (batch.wanted.empty())
        return {true, only_one.empty() ? lang_get("They are all on your list of friends already")
                                       : lang_stringf("%s is on your list of friends already", only_one.c_str())};
    // Counted after the duplicates are gone: of three wanted, two of them friends already, only
    // one counts towards the limit.
    if (friends.size() + batch.wanted.size() > max_contacts) return list_full();
    if (!user_add_friends_end(batch)) return outcome_not_saved();
    if (batch.wanted.size() > 1)
        return {true, lang_stringf("%d friends have been added to your list", int(batch.wanted.size()))};
    return {true, lang_stringf("%s has been added to your list of friends", batch.wanted.front().display.c_str())};
}

// All or nothing: the batch is saved only at the end, so a single row that does not lead to
// exactly one contact means that nobody is added.
user_result add_named(int uid, const std::vector<contact_fields>& named) {
    if (named.empty()) return {false, lang_get("Tick the people whom you want to add")};
    // Tested before any search, which also limits the work that one request can cause.
    if (named.size() > max_contacts) return list_full();
    friends_batch batch = user_add_friends_begin(uid);
    const known_names known = typed_name_known(false);
    std::set<std::tuple<int, int, std::string>> asked;
    for (const contact_fields& fields : named) {
        // Skips a row with the same ids and the same name, whatever its capitals, to save a second
        // search. The same person under different names is caught later, in add_friends.
        if (!asked.emplace(fields.hid(), fields.uid(), str_lower(fields.name_or_address())).second) continue;
        const friend_list found = find_within_reach(uid, known, fields);
        if (found.size() != 1) return not_one(fields, found);
        batch.wanted.push_back(found[0]);
    }
    return add_friends(std::move(batch));
}

std::vector<contact_fields> form_contact_rows() {
    std::vector<contact_fields> rows;
    for (const int row : form_row_numbers()) rows.push_back({row});
    return rows;
}

void cmd_friends_add(chan& c) {
    const Uinf* user = own_account();
    if (!user) return;
    const user_result outcome = add_named(user->uid, {contact_fields()});
    // Puts the name back for the user to correct. It has to be set before `answer`, which shows
    // the page.
    if (!outcome.ok) tpl_set("typed_name", form_find("user"));
    answer(c, outcome);
}

void cmd_add_friend_and_do(chan& c) {
    const Uinf* user = own_account();
    if (!user) return;
    const user_result outcome = add_named(user->uid, {contact_fields()});
    // A failure is answered directly, not with the list of friends, because the user came from a
    // message.
    if (!outcome.ok) return outcome_answer(outcome);
    if (!outcome_needs_page(outcome)) return;
    // With a message id and no "next", the same message is shown again through its own command.
    // Otherwise cmd_readmsg goes on from that id.
    if (form_def("mid") && !form_def("next")) return void(process_local_user_commands(c, "show_msg"));
    cmd_readmsg(c, form_find_int("mid"));
}

void cmd_add_all_friends(chan& c) {
    const Uinf* user = own_account();
    if (!user) return;
    if (!user_can_add_all_friends())
        return answer(c, {false, lang_get("There are too many users to add them all as friends")});
    friends_batch batch = user_add_friends_begin(user->uid);
    user_for_each_local([&](const Uinf& other) {
        // The owner is left out by comparing addresses, which works only as long as own_account
        // and this walk give the same record and not copies.
        if (&other != user && !uinfo_is_guest(other) && user_can_communicate_with(user->uid, other.uid))
            user_add_friends_do_one(batch, other.hid, other.uid, uinfo_display(other), cmd_full_username2(other));
        return true;
    });
    // Those who are friends already are sorted out there, and the limit of the list applies here
    // too.
    answer(c, add_friends(std::move(batch)));
}

// ---- Changing and deleting friends

// A name of the owner's choice stays; an empty one, or the user's own, follows the user again.
void rename(friend_entry& entry, const std::string& name) {
    // The form sends every name back, changed or not. Without this return, an untouched name could
    // be taken for a new choice and change the flag.
    if (name == friend_shown_name(cur.user.uid, entry)) return;
    const Uinf* user = uinfo_find(entry.hid, entry.uid);
    // The name an entry has when the owner chose none: that of the user's record, or the address
    // if there is no record.
    const std::string usual = user ? uinfo_display_guest_translate(user) : entry.address;
    entry.display = name.empty() ? usual : name;
    // If the usual name is "Ann", typing "Mum" stores "Mum" and sets the flag; typing "Ann" or
    // nothing stores "Ann" and clears it.
    entry.flags = entry.display == usual ? entry.flags & ~friend_renamed : entry.flags | friend_renamed;
}

// Only a contact who is no user has an address to change. The field "address" then has the old one.
user_result change_names(friend_entry& entry, const contact_fields& fields) {
    if (const std::string address = fields.text("email");
        entry.uid == outside_uid && !address.empty() && address != entry.address) {
        if (!is_contact_address(address)) return {false, lang_stringf("%s is not an e-mail address", address.c_str())};
        entry.address = address;
        // The mark belonged to the old address and says nothing about the new one.
        entry.subscribed = 0;
    }
    // A field that was not sent leaves the name alone, whereas one sent empty resets it to the
    // usual name.
    if (form_value_specified(fields.field("display"))) rename(entry, fields.display());
    return {true};
}

// Saves what `edit` makes of the list, unless that refuses. The user's desktop client is told when it is not the one
// who asks.
user_result edit_friends(int uid, const std::function<user_result(friend_list&)>& edit) {
    user_result outcome;
    const bool saved = user_friends_change(uid, [&](friend_list& list) {
        // The edit works on a copy, which replaces the list only on success. If the seventh of ten
        // rows is refused, the changes of the first six are dropped too.
        friend_list edited = list;
        outcome = edit(edited);
        if (outcome.ok) list = std::move(edited);
    });
    // A failure to save goes before whatever the edit reported, since its success would not be
    // true.
    if (!saved) return outcome_not_saved();
    if (outcome.ok && !cur.is_zelvik_client) user_reload_friends(uid);
    return outcome;
}

user_result erase_listed(friend_list& list, const contact_fields& fields) {
    const friend_entry* entry = find_listed(list, fields);
    if (!entry) return not_a_friend();
    // The name has to be taken before the erasing, as `entry` points into the list. Its distance
    // from data() is the index to erase.
    const std::string name = friend_shown_name(cur.user.uid, *entry);
    list.erase(list.begin() + (entry - list.data()));
    return {true, lang_stringf("%s has been deleted from your list of friends", name.c_str())};
}

void cmd_friends_del(chan& c) {
    if (const Uinf* user = own_account())
        answer(c, edit_friends(user->uid, [](friend_list& list) { return erase_listed(list, {}); }));
}

// The desktop client too gets the list.
void cmd_del_friend(chan& c) {
    const Uinf* user = own_account();
    if (!user) return;
    const user_result outcome = edit_friends(user->uid, [](friend_list& list) { return erase_listed(list, {}); });
    if (outcome.ok && cur.is_zelvik_client) return cmd_friends(c);
    answer(c, outcome);
}

user_result add_typed(int owner, const known_names& known, friend_list& list, const contact_fields& fields) {
    // An empty field for a new contact is the normal case, and no error.
    if (fields.name_or_address().empty()) return {true};
    const friend_list found = find_within_reach(owner, known, fields);
    if (found.size() != 1) return not_one(fields, found);
    friends_list_add(list, found[0].hid, found[0].uid, found[0].display, found[0].address);
    // The entry is already in the list at this point, but edit_friends discards its copy when the
    // outcome is a refusal.
    return list.size() > max_contacts ? list_full() : user_result{true};
}

// A row with ids whose friend has left the list since the page was made is passed over.
user_result edit_row(int owner, const known_names& known, friend_list& list, const contact_fields& row) {
    // A row without a uid is one in which a new contact was typed; those with a uid change or
    // delete an entry that exists.
    if (row.uid() == 0) return add_typed(owner, known, list, row);
    friend_entry* entry = find_listed(list, row);
    if (!entry) return {true};
    // A tick for deletion goes first, and the other fields of that row are then ignored.
    return form_ticked(row.field("delete")) ? erase_listed(list, row) : change_names(*entry, row);
}

user_result edit_rows(int owner, friend_list& list) {
    const std::vector<contact_fields> rows = form_contact_rows();
    // A list that is already above the limit can still be saved: with a limit of 500 and 520
    // friends, 520 rows are accepted.
    if (rows.size() > std::max(list.size(), max_contacts)) return list_full();
    // Looked up once here and shared by the rows.
    const known_names known = typed_name_known(false);
    // Each row finds its entry by ids and not by position, so deletions in earlier rows do not
    // shift the later ones. The first refusal ends the loop, and with it the whole save.
    for (const contact_fields& row : rows)
        if (user_result edited = edit_row(owner, known, list, row); !edited.ok) return edited;
    // After the rows come the plain fields of the request, in which one more contact may have been
    // typed.
    if (user_result added = add_typed(owner, known, list, {}); !added.ok) return added;
    return {true, lang_get("Your list of friends has been saved")};
}

void cmd_delete_friends(chan& c, command_handler page) {
    const Uinf* user = own_account();
    if (!user) return;
    const user_result outcome = edit_friends(user->uid, [&](friend_list& list) { return edit_rows(user->uid, list); });
    // After a refusal the user goes back to the page for changing the list, whichever page the
    // command would have shown, unless "back" names another. The added field has to be there
    // before that page is made.
    if (!outcome.ok) form_add("is_changing", "true");
    answer(c, outcome, outcome.ok ? page : cmd_friends2);
}

user_result set_details(friend_list& list) {
    friend_entry* entry = find_listed(list, {});
    if (!entry) return not_a_friend();
    // A refused address ends the command before the key and the notices are touched.
    if (user_result changed = change_names(*entry, {}); !changed.ok) return changed;
    if (form_value_specified("hot_key")) entry->hot_key = form_find_int("hot_key");
    // An unticked box sends nothing, so both flags are cleared first and a missing field means
    // off. The hot key differs: without its field it stays.
    entry->flags &= ~(friend_tell_online | friend_tell_offline);
    if (form_ticked("tell_online")) entry->flags |= friend_tell_online;
    if (form_ticked("tell_offline")) entry->flags |= friend_tell_offline;
    return {true, lang_get("Your list of friends has been saved")};
}

void cmd_set_friend(chan& c) {
    if (const Uinf* user = own_account()) answer(c, edit_friends(user->uid, set_details));
}

void cmd_set_contacted(chan&) {
    const Uinf* user = own_account();
    if (!user) return;
    const contact_fields fields;
    const time_t sent = str_to_int64(form_find("time"));
    // A time that is missing, zero or negative becomes now, and one in the future is held back to
    // now. If now is 1000, then 900 stays 900, while 1200 and 0 both become 1000.
    user_friend_contacted(user->uid, fields.hid(), fields.uid(), fields.name_or_address(),
                          sent > 0 ? std::min(sent, time_now()) : time_now());
    cmd_ok_lang(true, "OK");
}

// ---- Ignoring

user_result ignore_add(int uid) {
    if (!ini_true(setting::ignore_users_enabled)) return {false, lang_get("Users cannot be ignored here")};
    const friend_list found = find_within_reach(uid, typed_name_known(false), {});
    // Ignoring needs exactly one person, found by the same rules as a new friend, so a shared name
    // leads to the same question.
    if (found.size() != 1) return not_one({}, found);
    const friend_entry& other = found[0];
    // Tested on the person found and not on the fields, because a typed name can also lead to the
    // user himself.
    if (friend_is(other, host_id(), uid, "")) return {false, lang_get("You cannot ignore yourself")};
    if (user_ignore_read(uid).size() >= max_contacts) return list_full();
    if (!user_ignore_change(uid, [&](friend_list& list) { user_list_set2(list, other); })) return outcome_not_saved();
    return {true,
            lang_stringf("Ignoring %s - You will not receive any more messages from them", other.display.c_str())};
}

user_result ignore_del(int uid) {
    // Starts as the failure and is replaced only when the entry is found, so a list without that
    // user gives this answer.
    user_result outcome{false, lang_get("You are not ignoring that user")};
    const bool saved = user_ignore_change(uid, [&](friend_list& list) {
        const friend_entry* entry = find_listed(list, {});
        if (!entry) return;
        // The text is made before the erasing, which would leave `entry` pointing at another user
        // or past the end.
        outcome = {true, lang_stringf("You can now receive messages from %s", entry->display.c_str())};
        list.erase(list.begin() + (entry - list.data()));
    });
    return saved ? outcome : outcome_not_saved();
}

void u_ignore_add(chan& c) {
    if (const Uinf* user = own_account()) answer(c, ignore_add(user->uid));
}

void u_ignore_del(chan& c) {
    if (const Uinf* user = own_account()) answer(c, ignore_del(user->uid));
}

void r_friends_add(chan& c) {
    if (const Uinf* user = own_account()) answer(c, add_named(user->uid, form_contact_rows()));
}

// The three commands that save the whole list do the same work, and differ only in the page after
// a success. r_friends_add is in two chains with one handler, which itself asks for the caller's
// own account.
const command_table commands{
    {chain::any_user, 82, "r_friends_add", match::either, r_friends_add, sent_from::own_form},
    {chain::local_user, 3, "cmd_set_friend", match::either, cmd_set_friend, sent_from::own_form},
    {chain::local_user, 75, "cmd_delete_friends", match::either, [](chan& c) { cmd_delete_friends(c, cmd_friends); },
     sent_from::own_form},
    {chain::local_user, 76, "cmd_delete_friends2", match::either, [](chan& c) { cmd_delete_friends(c, cmd_friends2); },
     sent_from::own_form},
    {chain::local_user, 77, "cmd_save_friends", match::either, [](chan& c) { cmd_delete_friends(c, cmd_friends2); },
     sent_from::own_form},
    {chain::local_user, 90, "u_ignore_add", match::either, u_ignore_add, sent_from::own_form},
    {chain::local_user, 91, "u_ignore_del", match::either, u_ignore_del, sent_from::own_form},
    {chain::local_user, 114, "set_contacted", match::exact, cmd_set_contacted, sent_from::own_form},
    {chain::local_user, 118, "u_friends_add", match::either, cmd_friends_add, sent_from::own_form},
    {chain::local_user, 119, "r_friends_add", match::either, r_friends_add, sent_from::own_form},
    {chain::local_user, 120, "u_friends_del", match::either, cmd_friends_del, sent_from::own_form},
    {chain::local_user, 121, "del_friend", match::either, cmd_del_friend, sent_from::own_form},
    {chain::local_user, 124, "cmd_add_all_friends", match::either, cmd_add_all_friends, sent_from::own_form},
    {chain::local_user, 125, "add_friend_and_do", match::exact, cmd_add_friend_and_do, sent_from::own_form},
};

}  // namespace
