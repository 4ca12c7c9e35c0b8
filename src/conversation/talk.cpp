/*
 * Holds the running talks in memory, each with two sides, the last few lines of both windows, and
 * one history for the transcripts. A call names a talk and a user; talk_index turns these into a
 * seat, from which the work reaches that side and the other. Lines and most notices pass through
 * store_line, which shows them in a window, pushes them to listening clients and adds them to the
 * history. The tables talks, talks_of_user and histories must agree, so a talk is entered by
 * talk_create and ended by talk_free_one. Timers go through the talks to notice silent sides and
 * end idle talks.
 */
#include "conversation/talk.h"

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <set>
#include <utility>

#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "conversation/listener.h"
#include "conversation/talk_request.h"
#include "core/ini.h"
#include "core/vars.h"
#include "hosts/host_request.h"
#include "messages/cmd_msg.h"
#include "messages/umsg_deliver.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/rooms.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/request.h"

namespace {

constexpr int highest_id = 1'000'000'000;
constexpr size_t window_lines = 5;
constexpr size_t talk_max_history = 999'000;      // bytes
// Room for 64 histories at their limit, as 64 * 999,000 is 63,936,000. Beyond it the longest is
// shortened.
constexpr size_t max_all_histories = 64'000'000;  // of all talks
constexpr size_t heading_max_bytes = 200;
constexpr int idle_limit_s = 1800;
constexpr int max_begun = 100;   // by one user; those in which others have asked him do not count
constexpr int poll_delay_s = 3;  // by which a browser's poll may be late
// Stored lines are numbered from 0, so -1 can stand for the unfinished one in a push.
constexpr int typing_line_number = -1;

constexpr int starter_side = 0, partner_side = 1;

struct talk_side : talk_party {
    int language = 0;
    chan* listening = nullptr;  // its close calls talk_lost_connection
    int highest_sequence = 0;

    std::deque<talk_line> lines;  // oldest first
    int lines_ever = 0;
    // If one side has said 7 and the other has read 5 of them, 2 are unread. Both counts leave
    // notices out.
    int said = 0;  // those that are not notices
    int read = 0;  // how many of the other side's he has read
    std::string typing;

    time_t last_access = 0;  // 0: never
    // Silence or a lost connection ends only `present`; leaving or declining also sets `left`. The
    // next access turns both round.
    bool present = false, left = false;
    bool has_client = false;  // he reads it in the desktop client
    // Used up by the first arrival, so a later return is announced.
    bool silent_arrival = false;
    std::optional<int> transcript;  // its message id, once it has been sent
    int shown_state = presence_online;
};

struct talk {
    int id = 0;
    std::array<talk_side, 2> sides;
    time_t created = 0, last_activity = 0;
    std::string history;
    bool said = false;  // a user has said a line

    request_style style = request_style::at_once;
    // A failed request ends the talk for its starter, but the talk stays in the tables, so that he
    // can read why.
    bool request_sent = false, request_failed = false;
    std::string guest_address;  // of a starter who is a guest
};

std::map<int, talk> talks;
// A self talk stands here once. The ids are those in talks, so the functions below look them up
// without a check.
std::map<member_id, std::set<int>> talks_of_user;

bool is_side(const talk_side& side, int hid, int uid) {
    return side.hid == hid && side.uid == uid;
}

bool is_self_talk(const talk& t) {
    return is_side(t.sides[starter_side], t.sides[partner_side].hid, t.sides[partner_side].uid);
}

talk* talk_find(int id) {
    const auto found = talks.find(id);
    return found == talks.end() ? nullptr : &found->second;
}

// One participant's place in a talk.
struct seat {
    talk& in;
    int index;

    talk_side& side() const { return in.sides[index]; }
    talk_side& other() const { return in.sides[1 - index]; }
    talk_side& window(talk_window whose) const { return whose == talk_window::own ? side() : other(); }
    // Who talks to himself reads his lines as his partner's.
    talk_side& written_window() const { return is_self_talk(in) ? other() : side(); }
};

std::optional<seat> talk_index(int id, int hid, int uid) {
    talk* t = talk_find(id);
    if (!t) return {};
    // In a self talk both sides match, and the partner's is taken. The starter's side then serves
    // as the window and is never accessed, which talk_save_history_one has to allow for.
    for (const int index : {partner_side, starter_side})
        if (is_side(t->sides[index], hid, uid)) return seat{*t, index};
    imsg("User %d:%d is not member of talk %d\n", hid, uid, id);
    return {};
}

// ---- Lines

void cmd_send_talk_one(chan& c, int id, const talk_side& window, int number, std::string_view text) {
    listener_push(c,
                  str_format("TYPE %s %d:%d:%d:%d:%d\r\nDATA %s\r\n", number == typing_line_number ? "stalk" : "talk",
                             host_id(), id, number, window.hid, window.uid, lib_string_encode(text).c_str()));
}

void push_change(const talk& t, const talk_side& window, int number, std::string_view text) {
    // The writer's own client gets it too, if it listens.
    for (const talk_side& side : t.sides)
        if (side.listening) cmd_send_talk_one(*side.listening, t.id, window, number, text);
}

struct {
    // Sorted by size, so the last entry is the longest history.
    std::set<std::pair<size_t, int>> by_size;  // with the ids of their talks
    size_t bytes = 0;
} histories;

void forget_history(const talk& t) {
    // Finds the entry by the present size, so this must come before the history changes, and
    // note_history after. With a new talk there is no entry yet, and 0 bytes are taken off.
    histories.by_size.erase({t.history.size(), t.id});
    histories.bytes -= t.history.size();
}

void note_history(const talk& t) {
    histories.by_size.insert({t.history.size(), t.id});
    histories.bytes += t.history.size();
}

// Dots take the place of its older half, up to the end of a line with all that is set in below it.
void shorten_history(talk& t) {
    // A history ends with a line end, so the search finds one even if the second half is a single
    // long entry; then only the dots remain.
    size_t end = t.history.find('\n', t.history.size() / 2);
    while (t.history.compare(end + 1, 2, "  ") == 0) end = t.history.find('\n', end + 1);
    forget_history(t);
    t.history = "...\n" + t.history.substr(end + 1);
    note_history(t);
}

// What follows a line end is set in, or it could pass for a line that somebody else has said.
void add_to_history(talk& t, std::string_view text) {
    // All three kinds of line end become one: "a\r\nb" is kept as "a", a line end, two spaces and
    // "b".
    const std::string lines = str_replace(str_replace(text, "\r\n", "\n"), "\r", "\n");
    const std::string entry = str_replace(lines, "\n", "\n  ") + "\n";
    const auto& [first, second] = t.sides;
    gmsg(log_id::talk, "%d:Users %d:%d & %d:%d:%s", t.id, first.hid, first.uid, second.hid, second.uid, entry.c_str());
    // An entry that would reach the limit is left out here, though it has been logged and shown. A
    // shorter one may still fit later.
    if (t.history.size() + entry.size() >= talk_max_history) return;
    forget_history(t);
    t.history += entry;
    note_history(t);
    while (histories.bytes > max_all_histories) shorten_history(talks.at(histories.by_size.rbegin()->second));
}

void show_line(const seat& by, std::string_view text, bool is_notice) {
    talk_side& window = by.written_window();
    // The order runs through both windows, the number through one. After 3 lines in this window
    // and 2 in the other, the next gets order 5 and number 3. The order must be taken before
    // lines_ever goes up.
    const int order = by.side().lines_ever + by.other().lines_ever, number = window.lines_ever++;
    if (window.lines.size() == window_lines) window.lines.pop_front();
    window.lines.push_back({number, order, std::string(text), is_notice});
    // The finished line replaces what was shown as being typed.
    window.typing.clear();
    window.said += !is_notice;
    push_change(by.in, window, number, text);
    // A listening client has just been sent the line, so it counts as read without a poll.
    if (by.other().listening) by.other().read = by.side().said;
    by.in.last_activity = time_now();
}

void store_line(const seat& by, std::string_view text, bool is_notice) {
    show_line(by, text, is_notice);
    add_to_history(by.in, by.side().display + ": " + std::string(text));
}

// A notice stands among the lines of the side that it is about. `words` gets his name, and runs in the language of
// the other side, who reads it.
template <typename Words>
void add_notice(const seat& about, Words words) {
    // Must be set before `words` runs, as the phrases are looked up in there.
    const lang_scope reader(about.other().language);
    store_line(about, words(about.side().display.c_str()), true);
}

bool take_sequence(talk_side& side, int sequence) {
    // Requests may overtake each other: once 9 has come, an 8 is refused, so an old draft cannot
    // reappear after its line. An equal number passes, and 0 or less is not checked.
    if (sequence > 0 && sequence < side.highest_sequence) return false;
    side.highest_sequence = std::max(side.highest_sequence, sequence);
    return true;
}

// ---- Who is there

void talk_accessedi(const seat& by) {
    talk_side& side = by.side();
    // Polls come through here too, so an open page keeps the talk from being idle.
    side.last_access = by.in.last_activity = time_now();
    side.left = false;
    // Who comes back after his transcript was sent will get a new one at the end.
    side.transcript.reset();
    side.has_client = cur.is_zelvik_client;
    // The rest is for an arrival only, not for each poll.
    if (std::exchange(side.present, true)) return;
    user_request_free(side.hid, side.uid, host_id(), by.in.id);  // he may have come another way
    side.language = lang_current_num();
    if (!std::exchange(side.silent_arrival, false))
        add_notice(by, [](const char* name) { return lang_stringf("[%s is here now]", name); });
}

std::optional<seat> access(int id, int hid, int uid) {
    const std::optional<seat> found = talk_index(id, hid, uid);
    if (found) talk_accessedi(*found);
    return found;
}

std::optional<seat> access_to_read(int id, int hid, int uid, talk_window whose) {
    const std::optional<seat> reader = access(id, hid, uid);
    // All that the partner has said so far counts as read, even if the caller then takes a single
    // line. Looking at his own window changes nothing.
    if (reader && whose == talk_window::partners) reader->side().read = reader->other().said;
    return reader;
}

const char* away_phrase(const talk_side& side) {
    switch (user_get_gender(side.hid, side.uid)) {
    case 1: return lang_get("probably no longer at his computer");
    case 2: return lang_get("probably no longer at her computer");
    default: return lang_get("probably no longer at his/her computer");
    }
}

void change_state(const seat& of, int state) {
    talk_side& side = of.side();
    // Who has left, or was never reached, gets no more notices about his state.
    if (state == side.shown_state || side.left || of.in.request_failed) return;
    side.shown_state = state;
    // Other states are remembered without a notice, so a later change from them is still seen as
    // one.
    if (!presence_is_there(state) && state != presence_offline) return;
    // away_phrase is called within the lambda, so that it too comes in the reader's language.
    add_notice(of, [&](const char* name) {
        if (state == presence_online) return "[" + lang_stringf("%s has come online", name) + "]";
        if (state == presence_offline) return "[" + lang_stringf("%s has gone offline", name) + "]";
        return "[" + lang_stringf("%s has become idle", name) + " - " + away_phrase(side) + "]";
    });
}

void say_that_he_is_awaited(talk& t) {
    if (t.style != request_style::at_once) return;
    add_notice({t, partner_side}, [](const char* name) -> std::string {
        // This runs in the starter's language, so the name is compared with his word for an
        // unknown user.
        if (*name == '\0' || std::string_view(name) == lang_get("Unknown"))
            return lang_get("[Has not responded yet...]");
        return lang_stringf("[Waiting for %s to respond...]", name);
    });
}

void talk_send_request(talk& t) {
    const auto& [starter, partner] = t.sides;
    // Set before the asking and kept if that fails, so a talk asks once at most.
    t.request_sent = true;
    const user_result asked =
        user_request_talk({starter.hid, starter.uid, starter.display}, t.id, partner.hid, partner.uid);
    if (asked.ok) return;
    // The reason is shown as a notice of the partner's side, where the starter reads it.
    store_line({t, partner_side}, "[" + std::string(str_trim(asked.text)) + "]", true);
    t.request_failed = true;
}

// Nobody waits for him any more. A user of another server has his request there, until he answers it.
void take_request_back(const talk& t, const talk_side& asked) {
    user_request_free(asked.hid, asked.uid, host_id(), t.id);
    // Only one who has neither come nor declined still has a request to take back over there.
    if (asked.hid != host_id() && asked.last_access == 0 && !asked.left)
        hosts_tell(asked.hid, "talk_cancel", sform_fields({{"tid", t.id}, {"uid", asked.uid}}));
}

// ---- Transcripts, and the end

void write_transcript(umessage_parameters& message, const talk& t, const std::string& starter) {
    const std::string title = lang_stringf("Transcript of private conversation between %s and %s", starter.c_str(),
                                           t.sides[partner_side].display.c_str());
    const std::string begun =
        lang_stringf("Initiated by %s on %s", starter.c_str(), lib_datetime_string(t.created).c_str());
    const std::string heading =
        stringwidth(title, heading_max_bytes) + "\n" + stringwidth(begun, heading_max_bytes) + "\n";
    message.text = heading + "\n" + t.history;
    // The whole text, heading included, moves into the attachment, and the heading alone stays as
    // the message.
    if (message.text.size() > talk_max_before_split)
        message.attachments.push_back({lang_get("Transcript.txt"), "text/plain", std::exchange(message.text, heading)});
}

int talk_save_history_one(const seat& to) {
    const talk& t = to.in;
    talk_side& side = to.side();
    // No transcript for one who never came, or of a talk with nothing but notices. The starter's
    // side of a self talk has no access of its own, but it is the one that talk_free_one saves.
    if ((side.last_access == 0 && !is_self_talk(t)) || t.history.empty() || !t.said) return 0;
    if (side.transcript) return *side.transcript;
    // If the delivery leads back here for this side, that call gets 0 and sends no second
    // transcript.
    side.transcript = 0;

    std::string starter = t.sides[starter_side].display;
    // Only the partner is shown the guest's address, and only if the setting allows it.
    if (to.index == partner_side && !t.guest_address.empty() && ini_true(setting::show_online_support_ip_addresses))
        starter += " @ " + t.guest_address;

    const lang_scope reader(side.language);
    umessage_parameters message;
    message.from_hid = to.other().hid;
    message.from_uid = to.other().uid;
    message.from_display = to.index == partner_side ? starter : to.other().display;
    message.from_username = cmd_full_username(message.from_hid, message.from_uid);
    message.to_hid = side.hid;
    message.to_uid = side.uid;
    message.to_display = message.address = side.display;
    message.real_to_hid = std::to_string(side.hid);
    message.real_to_uid = std::to_string(side.uid);
    message.is_read = true;
    message.transcript_type = transcript_kind::talk;
    write_transcript(message, t, starter);

    const umessage_result result = umessage_add_local_or_remote(message);
    if (!result) imsg("No transcript of talk %d for %d:%d - %s\n", t.id, side.hid, side.uid, result.text.c_str());
    // Kept after a failure too, so it is not tried again unless he comes back to the talk.
    return side.transcript.emplace(result.mid);
}

// It is out of the tables before the transcripts go, so nothing that their delivery sets off can find it.
void talk_free_one(int id) {
    imsg("talk_free_one(%d)\n", id);
    // The node keeps the talk alive to the end of this function; after that, the caller's seats
    // and references to it are dead. The id is a copy, since callers pass it out of the very
    // tables that are cleared here.
    auto taken = talks.extract(id);
    if (!taken) return;
    talk& t = taken.mapped();
    forget_history(t);
    for (const talk_side& side : t.sides) {
        const member_id user{side.hid, side.uid};
        // In a self talk the user comes twice: the second time [] makes an empty entry, which the
        // next line removes again.
        talks_of_user[user].erase(id);
        if (talks_of_user[user].empty()) talks_of_user.erase(user);
        user_request_free(side.hid, side.uid, host_id(), id);
    }
    talk_save_history_one({t, starter_side});
    if (!is_self_talk(t)) talk_save_history_one({t, partner_side});
}

// ---- As time passes

// Goes in turns through all talks, as there may be very many.
struct talk_round {
    void (*look_at)(talk& t);  // and perhaps end it
    int next_id = 0;           // 0: it is not on its way
};

bool round_continue(talk_round& round, const turn& time) {
    // Looked up by id on each turn, as talks may have come or gone since the last.
    auto next = talks.lower_bound(round.next_id);
    while (next != talks.end()) {
        // Noted before look_at, which may free the talk and its iterator. With talks 3 and 8, this
        // is 4 after the first, and lower_bound finds 8.
        round.next_id = next->first + 1;
        round.look_at(next->second);
        next = talks.lower_bound(round.next_id);
        // The time is checked after a talk, not before, so each turn gets at least one further.
        // True means that some are left.
        if (next != talks.end() && time.is_over()) return true;
    }
    round.next_id = 0;
    return false;
}

// One that is still on its way goes on instead.
void round_begin(talk_round& round) {
    // The work holds a reference to the round, which must therefore outlive this call.
    if (round.next_id == 0) turns_begin([&round](const turn& time) { return round_continue(round, time); });
}

void say_who_is_silent(talk& t) {
    for (const int index : {starter_side, partner_side}) {
        talk_side& side = t.sides[index];
        const int silent_s = int(time_now() - side.last_access);
        // A listening client does not poll, so its silence says nothing; its connection tells when
        // it is gone.
        if (side.listening || !side.present || silent_s <= ini_get_time(setting::chat_timeout)) continue;
        // Makes this notice come once, and lets his next access announce him again.
        side.present = false;
        add_notice({t, index}, [&](const char* name) {
            if (!t.sides[1 - index].has_client) return lang_stringf("[%s is probably no longer here]", name);
            return lang_stringf("[%s is probably no longer here (they haven't requested an update for %d seconds)]",
                                name, silent_s);
        });
    }
}

void end_if_idle(talk& t) {
    const bool is_heard = t.sides[starter_side].listening || t.sides[partner_side].listening;
    // With 1800 s, a talk last active at 12:00 ends at the first look from 12:30 on, unless a
    // client is listening.
    if (!is_heard && t.last_activity <= time_now() - idle_limit_s) talk_free_one(t.id);
}

}  // namespace

// ---- Beginning

int talk_next_id() {
    // After 1,000,000,000 comes 1. An id is never 0, which talk_between returns for none and a
    // round uses for its start.
    vars.last_talk_id = vars.last_talk_id < 0 || vars.last_talk_id >= highest_id ? 1 : vars.last_talk_id + 1;
    vars_save();  // no talk outlives the server, so an id that a failure lets come again does no harm
    return vars.last_talk_id;
}

// Whoever already has 100 talks that he began may not begin another. talk_create does not ask this
// itself, so it has to be asked first.
bool talk_may_begin(int hid, int uid) {
    const auto his = talks_of_user.find({hid, uid});
    if (his == talks_of_user.end()) return true;
    return std::ranges::count_if(
               his->second, [&](int id) { return is_side(talks.at(id).sides[starter_side], hid, uid); }) < max_begun;
}

int talk_create(const talk_party& starter, request_style style, const talk_party& partner,
                std::string_view partner_language, bool check_state) {
    const int id = talk_next_id();
    imsg("talk_create(%d)\n", id);
    talk& t = talks[id];
    t.id = id;
    t.created = t.last_activity = time_now();
    t.style = style;
    // Counts as sent here, so that neither talk_add2 nor talk_saying asks the partner; that is
    // left to the caller.
    t.request_sent = style == request_style::at_once || partner.hid != host_id();
    t.sides = {talk_side{starter, lang_current_num()},
               talk_side{partner, partner_language.empty() ? lang_current_num() : lang_get_num(partner_language)}};
    // The starter's first arrival is no news to anyone. The partner's is announced only if he was
    // asked at once.
    t.sides[starter_side].silent_arrival = true;
    t.sides[partner_side].silent_arrival = style != request_style::at_once;
    // Must be done before the first notice, which already works on the talk's history.
    for (const talk_side& side : t.sides) talks_of_user[{side.hid, side.uid}].insert(id);

    if (const Uinf* user = uinfo_find(starter.hid, starter.uid); uinfo_is_local(user) && uinfo_is_guest(user))
        t.guest_address = uinfo_gets(user, user_text::last_ip);
    // With a partner on another server, this notice comes from talk_set_his_display, once his name
    // is given.
    if (partner.hid == host_id()) say_that_he_is_awaited(t);
    if (check_state) talk_check_other_users_state(id);
    return id;
}

void talk_check_other_users_state(int id) {
    talk* t = talk_find(id);
    if (!t) return;
    const int state = user_state_get(t->sides[partner_side].hid, t->sides[partner_side].uid);
    // A side starts out as shown online, so only these two states are worth a notice.
    if (state == presence_idle || state == presence_offline) change_state({*t, partner_side}, state);
}

void talk_set_his_display(int id, std::string_view display) {
    talk* t = talk_find(id);
    if (!t) return;
    t->sides[partner_side].display = display;
    say_that_he_is_awaited(*t);
}

int talk_request_style(int id) {
    const talk* t = talk_find(id);
    return t ? int(t->style) : 0;
}

bool talk_exists(int id) {
    return talks.contains(id);
}

bool talk_can_access(int id, int hid, int uid) {
    // A root user passes without having a side. The functions that go by talk_index still find no
    // seat for him.
    const talk* t = talk_find(id);
    return t && (is_side(t->sides[starter_side], hid, uid) || is_side(t->sides[partner_side], hid, uid) ||
                 user_isroot(hid, uid));
}

bool talk_is_over_for(int id, int hid, int uid) {
    const std::optional<seat> of = talk_index(id, hid, uid);
    // False also for an unknown talk, or for one in which he has no side.
    return of && (of->other().left || of->in.request_failed);
}

// ---- Writing

bool talk_add(int id, int hid, int uid, int sequence, std::string_view text) {
    return talk_add2(id, hid, uid, sequence, text, true);
}

bool talk_add2(int id, int hid, int uid, int sequence, std::string_view text, bool by_user) {
    const std::optional<seat> by = text.empty() ? std::nullopt : talk_index(id, hid, uid);
    if (!by) return false;
    by->in.said |= by_user;
    // Whatever the style, the first line sends a request that is still due. Lines that are not by
    // a user neither send it nor count for a transcript.
    if (by_user && !by->in.request_sent && by->index == starter_side) talk_send_request(by->in);
    if (!take_sequence(by->side(), sequence)) return false;
    store_line(*by, text, false);
    // Only a user's own line shows that he is there.
    if (by_user) talk_accessedi(*by);
    return true;
}

void talk_greet(int id, std::string_view greeting) {
    talk* t = greeting.empty() ? nullptr : talk_find(id);
    if (!t) return;
    // Not through store_line, as the history would then put the partner's name before the
    // greeting.
    const std::string notice = "[" + std::string(greeting) + "]";
    show_line({*t, partner_side}, notice, true);
    add_to_history(*t, notice);
}

bool talk_saying(int id, int hid, int uid, int sequence, std::string_view typing) {
    const std::optional<seat> by = talk_index(id, hid, uid);
    if (!by) return false;
    talk& t = by->in;
    // Emptying the field is not typing, so it asks nobody. With the other styles the request waits
    // for talk_add2.
    if (!t.request_sent && t.style == request_style::first_typing && by->index == starter_side && !typing.empty())
        talk_send_request(t);
    if (!take_sequence(by->side(), sequence)) return false;
    talk_accessedi(*by);
    talk_side& window = by->written_window();
    // Pushed only if it differs from what was there, so repeated polls with the same draft cost
    // the clients nothing.
    if (std::exchange(window.typing, typing) != typing) push_change(t, window, typing_line_number, typing);
    return true;
}

// ---- Reading

std::optional<talk_view> talk_get(int id, int hid, int uid, talk_window whose) {
    const std::optional<seat> reader = access_to_read(id, hid, uid, whose);
    if (!reader) return {};
    const talk_side& window = reader->window(whose);
    // After 12 lines the window holds 7 to 11. If the setting is 3, those from 9 on are shown,
    // since 12 - 9 is 3; a setting above 5 shows no more than the 5 that are kept.
    talk_view view{.typing = window.typing};
    for (const talk_line& line : window.lines)
        if (window.lines_ever - line.number <= ini_get_int(setting::talk_lines)) view.lines += line.text + "\n";
    return view;
}

std::string talk_get_saying(int id, int hid, int uid, talk_window whose) {
    const std::optional<seat> reader = access(id, hid, uid);
    return reader ? reader->window(whose).typing : "";
}

std::optional<talk_line> talk_get_line(int id, int hid, int uid, talk_window whose, int number) {
    const std::optional<seat> reader = access_to_read(id, hid, uid, whose);
    if (!reader) return {};
    // If the line asked for has dropped out of the window, the oldest one kept is returned, and
    // its number tells the caller how far to skip.
    for (const talk_line& line : reader->window(whose).lines)
        if (line.number >= number) return line;
    return {};
}

std::string talk_display(int id, int hid, int uid, talk_window whose) {
    const std::optional<seat> reader = talk_index(id, hid, uid);
    return reader ? reader->window(whose).display : "";
}

std::vector<open_talk> talk_open_ones(int hid, int uid) {
    const auto his = talks_of_user.find({hid, uid});
    if (his == talks_of_user.end()) return {};
    // With a refresh of 5 s, an access up to 7 s ago means that he has the page open and sees the
    // lines, so none count as unread.
    const time_t looked_since = time_now() - ini_get_time(setting::web_talk_refresh) - poll_delay_s;
    std::vector<open_talk> open;
    for (const int id : his->second) {
        const seat he = *talk_index(id, hid, uid);
        const talk_side &side = he.side(), &partner = he.other();
        const int unread = side.last_access > looked_since ? 0 : partner.said - side.read;
        // A partner who never came has not gone: he may still answer.
        const bool has_gone = partner.last_access != 0 && !partner.present && partner.shown_state == presence_offline;
        const bool is_over = partner.left || has_gone || he.in.request_failed;
        // A talk that is over stays listed as long as there is something unread in it.
        if (side.last_access != 0 && !side.left && (!is_over || unread > 0))
            open.push_back({id, partner.display, unread});
    }
    return open;
}

int talk_between(int hid, int uid, int partner_hid, int partner_uid) {
    const auto his = talks_of_user.find({hid, uid});
    if (his == talks_of_user.end()) return 0;
    int latest = 0;
    for (const int id : his->second) {
        const seat he = *talk_index(id, hid, uid);
        const bool is_open = !he.side().left && !he.other().left && !he.in.request_failed;
        // Of several open talks between the two, the one with the highest id is taken; 0 means
        // none.
        if (is_open && is_side(he.other(), partner_hid, partner_uid)) latest = std::max(latest, id);
    }
    return latest;
}

int talk_to_join(int id, int hid, int uid) {
    const std::optional<seat> asked = talk_index(id, hid, uid);
    // He was asked but never came, and the asker has left. If that was talk 12 and the two have 15
    // open, he is led to 15; otherwise he gets 12 after all.
    if (!asked || asked->side().last_access != 0 || !asked->other().left) return id;
    const int next = talk_between(hid, uid, asked->other().hid, asked->other().uid);
    return next > 0 ? next : id;
}

bool talk_partner_is_there(int id, int hid, int uid) {
    const std::optional<seat> of = talk_index(id, hid, uid);
    return of && of->other().present;
}

bool talk_is_going_on(int hid, int uid) {
    const auto his = talks_of_user.find({hid, uid});
    return his != talks_of_user.end() && std::ranges::any_of(his->second, [](int id) {
               const talk& t = talks.at(id);
               // One who talks to himself is not in company, so that does not count.
               return !is_self_talk(t) && std::ranges::all_of(t.sides, &talk_side::present);
           });
}

// ---- Coming and going

void talk_set_listening(int id, int hid, int uid, chan& c) {
    // The channel is borrowed, so its close must be reported to talk_lost_connection before it is
    // freed.
    if (const std::optional<seat> of = talk_index(id, hid, uid)) of->side().listening = &c;
}

void talk_lost_connection(int id, int hid, int uid, const chan& c) {
    const std::optional<seat> of = talk_index(id, hid, uid);
    // If he has connected again meanwhile, the close of the old channel must not cut off the new
    // one.
    if (!of || of->side().listening != &c) return;
    of->side().listening = nullptr;
    of->side().present = false;
    add_notice(*of, [](const char* name) { return lang_stringf("[lost connection with %s]", name); });
}

int talk_leave(int id, int hid, int uid) {
    const std::optional<seat> of = talk_index(id, hid, uid);
    if (!of) return 0;
    const bool is_alone = is_self_talk(of->in);
    // Saved before the notice below, so his own transcript does not end with his leaving. In a
    // self talk, talk_free_one sends it, and 0 is returned here.
    const int transcript = is_alone ? 0 : talk_save_history_one(*of);
    if (!of->side().left)  // else the page that he got for leaving was loaded again
        add_notice(*of, [](const char* name) { return lang_stringf("[%s has left]", name); });
    of->side().present = false;
    of->side().left = true;
    of->side().listening = nullptr;
    take_request_back(of->in, of->other());
    // Otherwise the talk stays for the other one to read, until he leaves too or it is idle.
    if (is_alone || of->other().left) talk_free_one(id);
    return transcript;
}

void talk_decline(int id, int hid, int uid) {
    const std::optional<seat> of = talk_index(id, hid, uid);
    if (!of) return;
    add_notice(*of, [](const char* name) { return lang_stringf("[%s has declined your talk request]", name); });
    of->side().present = false;
    // The talk is not freed, so the asker can read the notice; when he leaves, talk_leave finds
    // this side gone and ends it.
    of->side().left = true;
}

turn_work talk_end_all_of(int hid, int uid) {
    return [id = member_id{hid, uid}](const turn& now) {
        // Looked up anew each time, as talk_free_one removes the id, and with the last one the
        // user's whole entry.
        for (auto his = talks_of_user.find(id); his != talks_of_user.end(); his = talks_of_user.find(id)) {
            talk_free_one(*his->second.begin());
            if (now.is_over()) return true;
        }
        return false;
    };
}

void talk_tell_state(int hid, int uid, int state) {
    const auto his = talks_of_user.find({hid, uid});
    if (his == talks_of_user.end()) return;
    for (const int id : his->second) {
        talk& t = talks.at(id);
        // This must not end the talk, as the loop is walking through the very set that
        // talk_free_one changes.
        change_state({t, is_side(t.sides[starter_side], hid, uid) ? starter_side : partner_side}, state);
    }
}

// ---- For the timers and the shutdown

void talk_check_present() {
    // Static, because the turns go on using it after this function has returned.
    static talk_round round{say_who_is_silent};
    round_begin(round);
}

void talk_idle() {
    static talk_round round{end_if_idle};
    round_begin(round);
}

// Does not wait for turns, so all transcripts still due are delivered before it returns.
void talk_free_all() {
    while (!talks.empty()) talk_free_one(talks.begin()->first);
}
