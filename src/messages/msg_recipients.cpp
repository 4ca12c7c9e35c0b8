/*
 * Turns the addressees of a message from form fields or stored comma lists into recipient lists
 * and back, and checks whether the current user may send to them. A row with outside_uid is known
 * by its display, which is an address or a name as typed. A group value of 0 means a user, and a
 * positive one is a user group's filter index plus one. Parsing the form replaces a typed name
 * once a single bearer is left; cmd_recipients_check then asks about or refuses names that remain.
 * Members of a user group are gathered separately, by a walk through nested groups.
 */
#include "messages/msg_recipients.h"

#include <algorithm>
#include <set>

#include "account/user_search.h"
#include "base/emsg.h"
#include "base/lib_fold.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/ini.h"
#include "core/lib_active.h"
#include "hosts/hosts.h"
#include "messages/cmd_msg.h"
#include "messages/umsg_forward.h"
#include "user_groups/ugroup_rights.h"
#include "users/friends.h"
#include "users/user_table.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/request.h"

namespace {

constexpr size_t max_first_addressees = 100;
// The group asked for is at depth 1, so ten levels can be entered and an eleventh ends the walk
// with false.
constexpr int ugroup_max_depth = 10;
// Counts each member looked at, also duplicates, nested groups and those who do not receive. It
// bounds the work, while ugroup_walk::most bounds the result.
constexpr int ugroup_max_members_seen = 100'000;

// Stands in the lists of a draft that names nobody: delivery would fill empty lists with the draft's owner.
const umsg_recipient nobody{.group = 0, .hid = 0, .uid = outside_uid, .display = " "};

// One for each user id.
recipient_list split_in_step(std::string_view hids, std::string_view uids, std::string_view groups,
                             std::string_view displays) {
    // Each call takes one item off the front of its list. The user ids decide how many rows there
    // are; a list that has run out, or was left empty, supplies empty text for the rest.
    const auto next = [](std::string_view& list) { return strtok_alt2(list, ',').value_or(""); };
    recipient_list list;
    while (!uids.empty())
        list.push_back(
            {str_to_int(next(groups)), str_to_int(next(hids)), str_to_int(next(uids)), std::string(next(displays))});
    return list;
}

bool is_same(const umsg_recipient& a, const umsg_recipient& b) {
    // Of the group values only "user or group" is compared, so the same user group with two
    // different filters counts as one recipient.
    if (a.uid != b.uid || (a.group == 0) != (b.group == 0)) return false;
    // Outside recipients all share one uid, so they are told apart by display, without regard to
    // case.
    return a.uid == outside_uid ? equal_nocase(a.display, b.display) : a.hid == b.hid;
}

bool is_listed(const recipient_list& list, const umsg_recipient& who) {
    return std::ranges::any_of(list, [&](const umsg_recipient& each) { return is_same(each, who); });
}

void add_once(recipient_list& list, umsg_recipient who) {
    // The first entry wins: a later duplicate is dropped together with its name and its filter.
    if (!is_listed(list, who)) list.push_back(std::move(who));
}

// A user whom we know goes by his own name, whatever the form calls him.
umsg_recipient with_true_name(umsg_recipient who) {
    const Uinf* user = who.group == 0 ? uinfo_find(who.hid, who.uid) : nullptr;
    if (user) who.display = uinfo_display(user);
    return who;
}

bool may_be_address(std::string_view name) {
    // Looser than is_surely_address: a phone number passes even when no gateway serves it.
    // recipient_check uses this to decide whether a name left as typed is refused as unknown.
    return str_contains(name, "@") || user_is_phone_number(name);
}

// Not a number that no gateway serves: a user group may be called so.
bool is_surely_address(std::string_view name) {
    return str_contains(name, "@") || (user_is_phone_number(name) && user_phone_to_email(name));
}

// True for an outside address as well as for a name that nobody has been found for yet.
bool is_typed(const umsg_recipient& who) {
    return who.uid == outside_uid;
}

bool are_too_many(std::span<const umsg_recipient> recipients) {
    return std::ssize(recipients) > ini_get_int(setting::max_msg_to);
}

umsg_recipient as_typed(std::string_view name) {
    return {0, host_id(), outside_uid, outside_header_value(name)};
}

// In brackets it means the address itself, never the user who logs in with it.
umsg_recipient as_address(const std::string& address) {
    return as_typed(is_surely_address(address) && typed_address_is_taken(address) ? "<" + address + ">" : address);
}

umsg_recipient as_recipient(const name_bearer& bearer) {
    const friend_entry& who = bearer.who;
    // The filter index is stored plus one, because 0 in this place means a user: index 0 is kept
    // as group 1.
    if (bearer.is_ugroup) return {ini_get_int(setting::default_ugroup_filter_index) + 1, who.hid, who.uid, who.display};
    if (who.uid == outside_uid) return as_address(who.address);
    return with_true_name({0, who.hid, who.uid, who.display});
}

// The fields to_choice_0, to_choice_1 and so on hold what the user has answered.
std::set<std::string> form_choices() {
    std::set<std::string> choices;
    // Reading stops at the first number missing, so the fields must be numbered without a gap.
    for (int n = 0; const std::string* chosen = form_find2("to_choice_" + std::to_string(n)); n++)
        choices.insert(*chosen);
    return choices;
}

// The name stays as typed when it is an address or nobody's, and when two have it and he has not chosen.
umsg_recipient recipient_named(const known_names& known, const std::set<std::string>& choices,
                               const std::string& name) {
    std::vector<name_bearer> bearers = typed_name_bearers(known, name, is_surely_address(name));
    // Choices matter only when the name is ambiguous. If he has chosen one of two bearers, that
    // one is left and taken. If he has chosen none of them, the name stays typed, and
    // cmd_unsettled_recipients finds it again so that he can be asked.
    if (bearers.size() > 1)
        std::erase_if(bearers,
                      [&](const name_bearer& each) { return !choices.contains(recipient_choice(name, each)); });
    return bearers.size() == 1 ? as_recipient(bearers[0]) : as_typed(name);
}

// His list has it, since he is a member, but he does not see it there before he joins.
bool is_unjoined_ugroup(std::string_view name) {
    using namespace umember_flag;
    constexpr uint32_t needed = can_find | can_send_to;
    return std::ranges::any_of(user_ugroups_read(cmd_cur_local_uid()), [&](const friend_entry& group) {
        // The mask looks at three flags at once: both needed ones must be set and can_see must be
        // clear.
        return (group.flags & (needed | can_see)) == needed && str_fold(group.display) == str_fold(name);
    });
}

std::string unknown_name(const std::string& name) {
    if (is_unjoined_ugroup(name))
        return lang_stringf("Join the user group %s first. You can search for it among the user groups.", name.c_str());
    const std::string text = lang_stringf("Unknown user name (%s)", name.c_str());
    // The desktop client gets the bare sentence; for the others a user search adds advice, if it
    // finds any.
    const std::string advice = cur.is_zelvik_client ? "" : user_search_in_time(name, user_name_advice);
    return advice.empty() ? text : text + ". " + advice;
}

// Only what makes the whole send a mistake. Whether somebody accepts the message is found out by delivering it.
refusal recipient_check(const umsg_recipient& who, std::span<const unsettled_name> unsettled) {
    const char* name = who.display.c_str();
    // A negative group value marks a group that takes articles, not messages.
    if (who.group < 0) return lang_stringf("%s is a group. Post an article there instead.", name);
    const bool is_ours = who.hid == host_id();
    // Rights can be looked up here only for our own user groups, so one of another server passes.
    if (who.group > 0) return is_ours ? ugroup_send_check(who.uid, cmd_cur_hid(), cmd_cur_uid()) : std::nullopt;
    if (is_typed(who)) {
        // This comes before the address test, because an address that a user has taken can have
        // several bearers too and must then be asked about.
        for (const unsettled_name& each : unsettled)
            if (each.name == who.display) return typed_name_question(each.name, each.bearers);
        return may_be_address(who.display) ? refusal() : unknown_name(who.display);
    }
    // Our own users must be in the user table. Of another server's user only the id can be judged,
    // which has to be positive.
    const bool exists = is_ours ? uinfo_find(who.hid, who.uid) != nullptr : who.uid > 0;
    if (!exists) return lang_stringf("No such user (%d:%d)", who.hid, who.uid);
    return {};
}

// Collects the members of a user group and of the groups within it. One add enters a group, the
// other handles a single member and goes back to the first for a nested group. False from either
// ends the whole walk, and found keeps what was collected until then.
struct ugroup_walk {
    recipient_list& found;
    size_t most;
    std::set<std::tuple<int, int, std::string>> seen = {};
    // Keeps groups that are finished as well as those still being walked, so a group reached by
    // two ways is read once.
    std::vector<int> entered = {};  // groups may hold each other
    int members_left = ugroup_max_members_seen;

    bool is_new(const umsg_recipient& who) {
        // Tests and marks in one step. The display is part of the key only for outside members,
        // who share a uid; in lower case, so that spelling with capitals makes no second
        // recipient.
        return seen.emplace(who.hid, who.uid, who.uid == outside_uid ? str_lower(who.display) : "").second;
    }

    bool add(int ugid, int depth) {
        // Must come before the depth test: groups that hold each other then end here quietly and
        // do not fail as nested too deeply.
        if (lib_int_in_list(ugid, entered)) return true;
        if (depth > ugroup_max_depth) return false;
        entered.push_back(ugid);
        // A group that no longer exists, or has no member list, adds nobody and is no failure.
        const umember_list* stored = ugroup_get(ugid) ? ugroup_members_get(ugid) : nullptr;
        if (!stored) return true;
        // A copy: a group within it is read meanwhile.
        for (const umember& member : std::vector(stored->begin(), stored->end())) {
            // Members who do not receive are counted too, before they are passed over.
            if (--members_left < 0) return false;
            if (member.receives() && !add(member, depth)) return false;
        }
        return true;
    }

    bool add(const umember& member, int depth) {
        if (member.flags & umember_flag::nested_group) {
            // The member list of another server's group cannot be walked from here, so it is left
            // out with a line in the log and the walk goes on.
            if (member.hid == host_id()) return add(member.uid, depth + 1);
            imsg("Skipping user group %d:%d, which is another server's\n", member.hid, member.uid);
            return true;
        }
        // Has to precede is_new, since it can put an address in brackets and the key is made from
        // the final display.
        const umsg_recipient who = umsg_as_named({0, member.hid, member.uid, member.display});
        if (!is_new(who)) return true;
        // Checked after is_new, so a duplicate does no harm to a full list. With most at 2 and two
        // found, a third person who is new gives false.
        if (found.size() >= most) return false;
        found.push_back(who);
        return true;
    }
};

}  // namespace

// ---- Lists

std::optional<recipient_list> cmd_parse_msg_recipients(std::string_view hids, std::string_view uids,
                                                       std::string_view groups, std::string_view displays) {
    // Lists are in step when they have equally many commas: "5,7" fits "1,1" but not "1".
    const auto fits = [&](std::string_view list) {
        return std::ranges::count(list, ',') == std::ranges::count(uids, ',');
    };
    // Counting commas cannot tell an empty list from one with a single item, hence the separate
    // comparison for hids. Groups and displays may be left out altogether.
    const bool in_step = hids.empty() == uids.empty() && fits(hids) && (groups.empty() || fits(groups)) &&
                         (displays.empty() || fits(displays));
    // Nothing at all is valid and gives an empty list; nullopt is only for lists that do not
    // match.
    return in_step ? std::optional(split_in_step(hids, uids, groups, displays)) : std::nullopt;
}

void umsg_set_recipients(umessage_parameters& request, std::span<const umsg_recipient> recipients) {
    std::vector<std::string> hids, uids, groups, displays;
    for (const umsg_recipient& each : recipients.empty() ? std::span(&nobody, 1) : recipients) {
        hids.push_back(std::to_string(each.hid));
        uids.push_back(std::to_string(each.uid));
        groups.push_back(std::to_string(each.group));
        // A comma inside a name would add an item and put the lists out of step, so "a,b" is
        // stored as "ab".
        displays.push_back(str_without(each.display, ","));
    }
    request.real_to_hid = str_join(hids, ",");
    request.real_to_uid = str_join(uids, ",");
    request.real_to_group = str_join(groups, ",");
    request.to_display = str_join(displays, ",");
}

void umsg_export_recipients(std::span<const umsg_recipient> recipients,
                            void (*set)(std::string_view name, std::string_view value)) {
    umessage_parameters lists;
    // The names set below are the fields that cmd_parse_incoming_form_recipients reads, so an
    // exported list can come back through a form.
    umsg_set_recipients(lists, recipients);
    set("to_hid", lists.real_to_hid);
    set("to_uid", lists.real_to_uid);
    set("to_group", lists.real_to_group);
    set("to_display", lists.to_display);
}

recipient_list umsg_addressees(const umsg& message) {
    recipient_list list =
        split_in_step(message.real_to_hid, message.real_to_uid, message.real_to_group, message.to_display);
    std::erase_if(list, [](const umsg_recipient& each) { return each.hid == nobody.hid && each.uid == nobody.uid; });
    return list;
}

recipient_list umsg_first_addressees(const umsg& message) {
    recipient_list list = umsg_addressees(message);
    list.resize(std::min(list.size(), max_first_addressees));
    return list;
}

umsg_recipient umsg_as_named(umsg_recipient who) {
    return who.group == 0 && who.uid == outside_uid ? as_address(who.display) : who;
}

// ---- Of the current user

std::optional<recipient_list> cmd_parse_incoming_form_recipients() {
    const std::optional<recipient_list> listed = cmd_parse_msg_recipients(
        form_find("to_hid"), form_find("to_uid"), form_find("to_group"), form_find("to_display"));
    // A space does not separate, so names of several words stay whole.
    const std::vector<std::string> typed = token_split(form_find("to"), ",;\r\n");
    // The limit applies before duplicates and dropped rows are taken out. The caller gets the same
    // nullopt for too many as for lists out of step.
    if (!listed || listed->size() + typed.size() > ugroup_max_recipients) return std::nullopt;

    recipient_list named;
    for (int n = 0; umsg_recipient each : *listed) {
        // n must advance for dropped rows too, since to_drop goes by the position in the submitted
        // list.
        if (!form_findi("to_drop", n++).empty()) continue;
        // The form's filter index applies to each user group in the list: a to_filter of 2 is
        // stored as 3. Values outside the range are clamped, not refused.
        if (each.group > 0 && form_def("to_filter"))
            each.group = std::clamp(form_find_int("to_filter"), 0, ugroup_max_filter) + 1;
        add_once(named, each.uid == outside_uid ? as_typed(each.display) : with_true_name(each));
    }
    for (const std::string& each : typed)
        if (const std::string_view name = str_trim(each); !name.empty()) add_once(named, as_typed(name));
    // So many cannot be written to: nobody is looked up for them.
    if (are_too_many(named) || std::ranges::none_of(named, is_typed)) return named;

    const known_names known = typed_name_known(true);
    const std::set<std::string> choices = form_choices();
    recipient_list list;
    // Duplicates are looked for a second time, because two different typed names, or a typed and a
    // listed one, may turn out to be the same user.
    for (const umsg_recipient& each : named)
        add_once(list, is_typed(each) ? recipient_named(known, choices, each.display) : each);
    return list;
}

std::vector<unsettled_name> cmd_unsettled_recipients(std::span<const umsg_recipient> recipients) {
    std::vector<unsettled_name> unsettled;
    // An address that no user has taken can mean only itself, so it needs no lookup.
    const auto is_name = [](const umsg_recipient& each) {
        return is_typed(each) && (!is_surely_address(each.display) || typed_address_is_taken(each.display));
    };
    if (are_too_many(recipients) || std::ranges::none_of(recipients, is_name)) return unsettled;
    const known_names known = typed_name_known(true);
    for (const umsg_recipient& each : recipients) {
        if (!is_name(each)) continue;
        std::vector<name_bearer> bearers = typed_name_bearers(known, each.display, is_surely_address(each.display));
        // A name without any bearer is not unsettled; recipient_check refuses it as unknown unless
        // it may be an address.
        if (bearers.size() > 1) unsettled.push_back({each.display, std::move(bearers)});
    }
    return unsettled;
}

std::string recipient_choice(std::string_view name, const name_bearer& bearer) {
    const friend_entry& who = bearer.who;
    // The text must be the same when offered and when it comes back in to_choice_N, as it is
    // compared whole. User 17 of server 3, typed as bob and without an address, gives
    // "0:3:17::bob". With the name in it, a choice for one name does not settle another.
    return str_format("%d:%d:%d:%s:", bearer.is_ugroup, who.hid, who.uid, who.address.c_str()) + std::string(name);
}

recipient_list cmd_reply_recipients(const umsg& message, bool to_all) {
    // Needs no display, since is_same compares users by hid and uid.
    const umsg_recipient me{0, cmd_cur_hid(), cmd_cur_uid(), ""};
    const umsg_recipient sender{0, message.from_hid, message.from_uid, message.from_display};
    const bool is_mine = message.type == umsg_type::sent || message.is_sent_reminder;

    recipient_list list;
    // A reply to a message of his own goes to those he wrote to, not to himself, so the sender is
    // added only for messages received.
    if (!is_mine && sender.uid > 0) list.push_back(with_true_name(sender));
    if (!is_mine && sender.uid == outside_uid && str_contains(sender.display, "@"))
        list.push_back(as_address(lib_extract_email(sender.display)));
    // For his own message to_all makes no difference: the addressees are always taken.
    if (!is_mine && !to_all) return list;
    // He is left out of the others when answering somebody else, but stays if he had written to
    // himself. A sender who is also among the addressees is kept once, by add_once.
    for (const umsg_recipient& each : umsg_addressees(message))
        if (each.uid != broadcast_store_uid && (is_mine || !is_same(each, me))) add_once(list, with_true_name(each));
    return list;
}

refusal cmd_recipients_check(std::span<const umsg_recipient> recipients) {
    if (recipients.empty()) return lang_get("Say whom the message is for.");
    // Comes before the lookups, so an oversized list costs none.
    if (are_too_many(recipients))
        return lang_stringf("Too many recipients (%d). Maximum allowed is %d", int(recipients.size()),
                            ini_get_int(setting::max_msg_to));
    const std::vector<unsettled_name> unsettled = cmd_unsettled_recipients(recipients);
    std::vector<std::string> reasons;
    // Goes on after a failure, so the user learns of all bad recipients at once, one reason to a
    // line.
    for (const umsg_recipient& each : recipients)
        if (refusal why = recipient_check(each, unsettled)) reasons.push_back(std::move(*why));
    if (reasons.empty()) return {};
    return str_join(reasons, "\n");
}

// ---- User groups

refusal ugroup_send_check(int ugid, int hid, int uid) {
    if (!ugroup_get(ugid)) return lang_stringf("Can't find user group %d", ugid);
    if (!ugroup_can_send_to(ugid, hid, uid)) return lang_get("You aren't allowed to send to the user group");
    return {};
}

bool ugroup_add_recipients(int ugid, recipient_list& recipients, size_t most) {
    ugroup_walk walk{recipients, most};
    // Users already in the list are marked as seen, so the walk does not add them again. They do
    // count towards most, which limits the whole list. This loop has to end before the walk
    // starts, because the walk appends to the same list.
    for (const umsg_recipient& each : recipients)
        if (each.group == 0) walk.is_new(each);
    return walk.add(ugid, 1);
}
