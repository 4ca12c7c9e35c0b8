/*
 * Begins talks between the current user and a partner, and handles the answers to talk requests,
 * both for users here and for other hosts. cmd_u_talk carries the main path: it finds the partner,
 * goes on with an open talk or creates one, then asks a local partner directly or a remote one
 * through a host command, whose answer comes back to user_talk_remote_cb. The opening lines are
 * stored only when the partner's display is known: at once for a local partner, in that callback
 * for a remote one. A separate page takes its texts from a support link, for visitors who are not
 * logged in yet.
 */
#include "conversation/cmd_talk_start.h"

#include <algorithm>

#include "account/cmd_login.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/repeated_trouble.h"
#include "base/safe.h"
#include "conversation/cmd_talk.h"
#include "conversation/guest_links.h"
#include "conversation/talk.h"
#include "conversation/talk_request.h"
#include "core/chan.h"
#include "core/ini.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"
#include "user_groups/ugroup_rights.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr size_t max_candidates = 1000;
// The greeting is cut twice: to 4000 bytes as it arrives, and to 4999 after -NAME- has been
// replaced, so a display can lengthen it by up to 999 bytes before anything is lost.
constexpr size_t first_message_max_bytes = 4000, greeting_max_bytes = 4999;

// One value for all groups and requesters, kept only in memory. At -1, or after a pick from
// another group, it is usually not among the candidates, and the next pick is then random.
int last_picked_uid = -1;

// ---- Beginning a talk

// A visitor who came only for this talk has nowhere else to go.
void cmd_talk_request_failed(const chan& c, const std::string& text) {
    if (!c.loggedin || !c.loggedin->hide_menu) return cmd_ok(false, cmd_echo(text));
    tpl_set("message2", text);
    // Sent as a success although the talk failed: the answer itself is the logout link, and the
    // reason stands in message2.
    cmd_okf(true, "<a href=\"javascript:Logout()\">%s</a>", lang_get("OK"));
}

// Answers when there is nobody.
std::optional<talk_party> find_partner(const chan& c, const talk_requester& me) {
    // The display stays "Unknown" for a partner on another host, and for a uid that has no local
    // user here. A ugid above 0 replaces both hid and uid from the form.
    talk_party partner{form_find_int("hid"), form_find_int("uid"), lang_get("Unknown")};
    if (const int ugid = form_find_int("ugid"); ugid > 0) {
        // A group that the requester may not know of is reported as not existing, so the answer
        // does not give away that it is there.
        if (!ugroup_is_known_to(ugid, me.hid, me.uid)) {
            cmd_talk_request_failed(c, lang_stringf("User group %d does not exist", ugid));
            return {};
        }
        const std::optional<int> picked = cmd_talk_pick_user_group_member(
            me, ugid, form_find_int("pick_first") ? member_pick::first : member_pick::in_rotation);
        if (!picked) {
            cmd_talk_request_failed(c,
                                    lang_stringf("No member of %s is currently online", ugroup_display(ugid).c_str()));
            return {};
        }
        partner.hid = host_id();
        partner.uid = *picked;
    }
    if (const Uinf* user = uinfo_find(partner.hid, partner.uid); uinfo_is_local(user))
        partner.display = uinfo_display(user);
    return partner;
}

// Reads both texts from the form of the running request, so user_talk_remote_cb too needs that
// form when the remote answer arrives. A remote partner's display is still "Unknown" in the party
// passed here, which is why -NAME- is filled in for local partners only.
void say_first_lines(int id, const talk_requester& me, const talk_party& partner) {
    const std::string first = stringwidth(form_find("talk_first_message"), first_message_max_bytes);
    std::string greeting = stringwidth(form_find("talk_other_first_message"), first_message_max_bytes);
    if (partner.hid == host_id())
        greeting = stringwidth(str_replace(greeting, "-NAME-", partner.display), greeting_max_bytes);

    talk_add2(id, me.hid, me.uid, 0, first, false);
    talk_greet(id, greeting);
    talk_check_other_users_state(id);
}

int begin_talk(const talk_requester& me, const talk_party& partner, request_style style) {
    const std::string& language = uinfo_gets(uinfo_find(partner.hid, partner.uid), user_text::language);
    const int id = talk_create({me.hid, me.uid, me.display}, style, partner, language, false);
    if (partner.hid == host_id()) say_first_lines(id, me, partner);
    // Runs before the partner has been asked, so the contact is noted even when the request is
    // refused afterwards.
    user_friend_contacted(me.uid, partner.hid, partner.uid, "", time_now());
    return id;
}

void show_new_talk(int id, const talk_party& partner) {
    tpl_set_int("user_hid", partner.hid);
    tpl_set_int("user_uid", partner.uid);
    cmd_show_talk(id);
}

// Until now the partner had no name under which lines could stand.
void user_talk_remote_cb(int id, const talk_requester& me, const talk_party& partner, const wait_answer& answer) {
    imsg("user_talk_remote_cb(%d,%s,%s)\n", answer.ok, answer.request.c_str(), answer.text.c_str());
    // The other host answers with a number and a text, as cmd_remote_user_talk writes them: "1
    // Ann" gives the display Ann, "0 busy" a refusal with its reason. A failed connection is
    // turned into the same form with number 0, so one test covers both.
    const numbered_reply reply = answer.ok ? ok_split(answer.text) : numbered_reply{0, answer.text};
    if (reply.number == 0) return cmd_ok_langf(false, "Could not talk to user - %s", cmd_echo(reply.rest).c_str());
    talk_set_his_display(id, one_line(reply.rest));
    say_first_lines(id, me, partner);
    show_new_talk(id, partner);
}

// "Talk" leads a browser back to the talk that the two have already: with two of them, each could wait in another.
int talk_to_go_on(const chan& c, const talk_requester& me, const talk_party& partner) {
    // A request that brings its own first lines begins a new talk, as those lines are said only in
    // begin_talk or after it. The result 0 means that there is no talk to go on with.
    const bool is_plain = !form_def("talk_first_message") && !form_def("talk_other_first_message");
    if (c.client || !is_plain || partner.hid != host_id()) return 0;
    return talk_between(me.hid, me.uid, partner.hid, partner.uid);
}

void cmd_u_talk(chan& c) {
    if (!local_check()) return;
    // For a visitor who asks for support it is the first page, and so a link.
    if (!uinfo_is_guest(cmd_cur_inf()) && !own_form_check()) return;
    const talk_requester me{cur.user.hid, cur.user.uid, cur.user.display};
    const std::optional<talk_party> partner = find_partner(c, me);
    if (!partner) return;
    const auto style = request_style(form_find_int("talk_request_style"));
    const int open = talk_to_go_on(c, me, *partner);
    // The limit is asked only when a talk would be created, and before talk_create, so going back
    // to an open talk works for someone who has reached it.
    if (open == 0 && !talk_may_begin(me.hid, me.uid))
        return cmd_talk_request_failed(c, lang_get("You have begun too many talks. Please try again later."));
    const int id = open > 0 ? open : begin_talk(me, *partner, style);

    if (partner->hid != host_id()) {
        const std::string request =
            sform_fields({{"tid", id}, {"from_uid", me.uid}, {"to_uid", partner->uid}, {"from_display", me.display}});
        // The page is shown by the callback, after this function has returned; id, me and the
        // partner are therefore captured by value. A remote partner never has an open talk here,
        // because talk_to_go_on gives 0 for him, so id is always a new one.
        return host_wait_command(c, 0, partner->hid, "user_talk", request,
                                 [=](const wait_answer& answer) { user_talk_remote_cb(id, me, *partner, answer); });
    }
    if (open > 0) {  // whoever of them has been asked
        user_request_free(me.hid, me.uid, host_id(), id);
        user_request_free(partner->hid, partner->uid, host_id(), id);
    }
    // Only the style at_once sends a request from here, and only while the partner is not in the
    // talk already. With other styles the page is shown without one.
    if (style == request_style::at_once && !talk_partner_is_there(id, me.hid, me.uid)) {
        if (const user_result asked = user_request_talk(me, id, partner->hid, partner->uid); !asked.ok)
            return cmd_talk_request_failed(c, lang_stringf("Talk request failed - %s", asked.text.c_str()));
    }
    show_new_talk(id, *partner);
}

// ---- Answering a request, or an invitation to a room

void cmd_request_accept(chan& c) {
    user_request_free(cur.user.hid, cur.user.uid, form_find_int("hid"), form_find_int("tid"));
    if (c.client)
        cmd_ok_lang(true, "OK");
    else
        cmd_close(c);
}

void cmd_request_decline(chan& c) {
    const int hid = form_find_int("hid"), id = form_find_int("tid");
    // The talk is kept by the host that hid names: here it is declined directly, elsewhere that
    // host is told and does it in cmd_remote_talk_decline. cmd_request_accept then reads the same
    // hid and tid to free the request and send the answer.
    if (hid == host_id())
        talk_decline(id, cur.user.hid, cur.user.uid);
    else
        hosts_tell(hid, "talk_decline", sform_fields({{"tid", id}, {"uid", cur.user.uid}}));
    cmd_request_accept(c);
}

// ---- What other servers ask for their users

void cmd_remote_user_talk(chan&) {
    const talk_requester from{form_find_int("host_id"), form_find_int("from_uid"), one_line(form_find("from_display"))};
    const int uid = form_find_int("to_uid");
    imsg("cmd_remote_user_talk() - from %d:%d:%s to %d:%d\n", from.hid, from.uid, from.display.c_str(), host_id(), uid);
    const user_result asked = user_request_talk(from, form_find_int("tid"), host_id(), uid);
    // Must stay on one line with the number first, since the asking host splits it in
    // user_talk_remote_cb. On success the text is the partner's display, which that host does not
    // know until then.
    hprintf("%d %s\r\n", asked.ok, one_line(asked.ok ? uinfo_display(uinfo_find(host_id(), uid)) : asked.text).c_str());
}

void cmd_remote_talk_leave(chan&) {
    talk_leave(form_find_int("tid"), form_find_int("host_id"), form_find_int("uid"));
    hprint("1 ok\r\n");
}

void cmd_remote_talk_decline(chan&) {
    talk_decline(form_find_int("tid"), form_find_int("host_id"), form_find_int("uid"));
    hprint("1 ok\r\n");
}

// The roles are the reverse of the two handlers above: uid is a user of this host, and host_id
// with tid names a talk kept by the other one.
void cmd_remote_talk_cancel(chan&) {
    user_request_free(host_id(), form_find_int("uid"), form_find_int("host_id"), form_find_int("tid"));
    hprint("1 ok\r\n");
}

// ---- The page on which a visitor asks for support. Anybody can write the link to it, and so all of its fields.

struct guest_field {
    std::string_view field, variable;
};

constexpr guest_field guest_texts[] = {
    {"secondary_link", "secondary_link"},
    {"initial_message", "guest_login_talk_initial_message"},
    {"leave_message", "guest_login_talk_leave_message"},
    {"title_message", "guest_login_talk_title_message"},
    {"heading_message", "guest_login_talk_heading_message"},
    {"alt_message", "guest_login_talk_alt_message"},
    {"online_msg", "guest_login_talk_online_message"},
    {"offline_msg", "guest_login_talk_offline_message"},
    {"sub_frame_name", "guest_login_sub_frame_name"},
    {"after_logout_page", "guest_login_after_logout_page"},
};

constexpr guest_field guest_numbers[] = {
    {"pick_first", "guest_login_talk_pick_first"},
    {"window_width", "guest_login_talk_window_width"},
    {"window_height", "guest_login_talk_window_height"},
};

// No scheme but those of the web: not "javascript:", however it is spelled.
bool is_web_link(std::string_view link) {
    // A link without a web scheme must be relative, with no colon before the first slash, question
    // mark or hash. "help.htm?t=a:b" passes because only "help.htm" is searched; "mailto:x" does
    // not.
    return lib_stri_begins_with(link, "http://") || lib_stri_begins_with(link, "https://") ||
           !str_contains(str_until(link, "/?#"), ":");
}

const std::string& field_or_setting(std::string_view field, setting fallback) {
    return form_value_specified(field) ? form_find(field) : ini_get(fallback);
}

// Anybody can make one up, so those that a setting can mend are told by themselves.
void log_dead_link(std::string_view target) {
    static repeated_trouble unanswered, unknown;
    // "g12" gives 12; "12" or "g1x" gives 0, the id of a group not yet saved, and so ends in the
    // message about a link to nobody.
    const int ugid = target.starts_with('g') && lib_is_number(target.substr(1)) ? str_to_int(target.substr(1)) : 0;
    if (ugroup_get(ugid)) {
        if (is_new_trouble(unanswered, "support link"))
            wmsg("A support link leads to user group %d. It answers visitors if guest_login_private_talks has g%d\n",
                 ugid, ugid);
    } else if (is_new_trouble(unknown, "support link")) {
        wmsg("A support link leads to nobody: [%s]\n", outside_header_value(stringwidth(target, 20)).c_str());
    }
}

void cmd_guest_talk(chan& c) {
    if (cmd_login_moves_on(c)) return;
    cmd_login_set_guest_to_group_refs();
    const std::string& target = form_find("cmd_guest_talk");
    if (!cmd_login_set_guest_to_talk_refs_do(target, "")) log_dead_link(target);
    for (const auto& [field, variable] : guest_texts) {
        const std::string& text = form_find(field);
        // An empty field leaves its variable unset, so a link needs another way to ask for no text
        // at all: "x", for the fields ending in _msg only. Renaming such a field changes this too.
        const bool means_none = field.ends_with("_msg") && text == "x";
        if (!text.empty()) tpl_set_no_script(variable, means_none ? "" : text);
    }
    for (const auto& [field, variable] : guest_numbers) tpl_set_int(variable, form_find_int(field));
    tpl_set_int("guest_login_talk_request_style",
                str_to_int(field_or_setting("request_style", setting::guest_login_talk_style)));
    tpl_set("guest_login_talk_other_initial_message",
            lang_oget(field_or_setting("other_initial_message", setting::guest_login_talk_greeting)));
    tpl_set_on("guest_login_talk_auto_open", form_find_int("auto_open_window") != 0);
    tpl_set_on("show_html_headers", form_value_specified("show_html_headers"));
    tpl_set_int("hid", host_id());
    if (const std::string& link = form_find("secondary_link"); is_web_link(link))
        tpl_set("secondary_ref", lib_textarea_encode(link));
    cmd_show_web_page("guest_login_talk.htm");
}

// u_talk has no sent_from mark because visitors reach it by a link; cmd_u_talk makes the
// own_form_check itself for everyone else.
const command_table commands{
    {chain::no_user, 21, "cmd_guest_talk", match::either, cmd_guest_talk},
    {chain::local_user, 109, "cmd_request_accept", match::either, cmd_request_accept, sent_from::own_form},
    {chain::local_user, 110, "cmd_request_decline", match::either, cmd_request_decline, sent_from::own_form},
    {chain::local_user, 117, "u_talk", match::either, cmd_u_talk},
};

const host_command_table host_commands{
    {"user_talk", cmd_remote_user_talk},
    {"talk_leave", cmd_remote_talk_leave},
    {"talk_decline", cmd_remote_talk_decline},
    {"talk_cancel", cmd_remote_talk_cancel},
};

}  // namespace

// Gives nothing when no member qualifies. The mode first returns at once and leaves
// last_picked_uid alone, so it does not disturb the rotation.
std::optional<int> cmd_talk_pick_user_group_member(const talk_requester& from, int ugid, member_pick how) {
    std::vector<int> candidates;
    for (const auto& [hid, uid] : ugroup_receiving_users(ugid)) {
        if (hid != host_id()) continue;
        if (user_state_get(hid, uid) != presence_online) continue;
        if (!user_can_accept_request_talk(from, hid, uid, false).ok) continue;
        if (how == member_pick::first) return uid;
        candidates.push_back(uid);
        if (candidates.size() == max_candidates) break;
    }
    if (candidates.empty()) return {};
    // With candidates 4, 7, 9 and a last pick of 7, last is 1 and the next is 9; after 9 the
    // modulo leads back to 4. A last pick that is not found gives last == count, and so a random
    // start. The test for an empty list must come first, or count would be 0 in the modulo.
    const size_t count = candidates.size(), last = std::ranges::find(candidates, last_picked_uid) - candidates.begin();
    return last_picked_uid = candidates[last < count ? (last + 1) % count : lib_randn(int(count))];
}
