#include "account/user_search.h"

#include <algorithm>
#include <memory>

#include "base/lib_encode.h"
#include "base/lib_fold.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "users/online.h"
#include "users/user_login.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/cmd.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/turns.h"

namespace {

constexpr size_t head_fields = 6, found_fields = 5, newer_found_fields = 7;
constexpr size_t max_suggestions = 5;
constexpr int name_search_ms = 20;

struct running_search {
    user_search search;
    user_walk walk;
    const Uinf* named = nullptr;  // logs in with the text: he is found first, so that no limit loses him
};

size_t max_found() {
    return std::max(ini_get_int(setting::max_search_size), 1);
}

bool may_find(const user_search& search, const Uinf& user) {
    if (search.as_admin) return uinfo_is_local(user);
    if (uinfo_is_guest(user) && user.state == presence_offline) return false;
    if (!uinfo_is_local(user) || search.hid != host_id()) return !uinfo_getf(user, user_flag::local_visible);
    return user_can_communicate_with(search.uid, user.uid);
}

bool matches(std::string_view text, std::initializer_list<std::string_view> fields) {
    const bool partial = ini_true(setting::user_partial_search);
    return text.empty() || std::ranges::any_of(fields, [&](std::string_view field) {
               return partial ? strstri(field, text).has_value() : equal_nocase(field, text);
           });
}

void consider(user_search& search, const Uinf& user, bool has_that_login_name = false) {
    const std::string_view text = has_that_login_name ? std::string_view() : search.text;
    if (search.cut || !matches(text, {uinfo_user(user), uinfo_display(user), uinfo_name(user), uinfo_email(user)}) ||
        !may_find(search, user))
        return;
    // Only now, as it may take a look into his list of friends: is the text among what the searcher may see?
    found_user found = user_search_result(search, user);
    if (!matches(text, {found.user, uinfo_display(user), found.name, found.email})) return;
    search.cut = search.found.size() >= max_found();
    if (!search.cut) search.found.push_back(std::move(found));
}

void sort_found(user_search& search) {
    const auto rank = [&](const found_user& user) {
        if (search.order == search_order::display || search.order == search_order::user) return 0;
        const bool whole = equal_nocase(user.user, search.text) || equal_nocase(user.display, search.text);
        return (whole ? 0 : 2) + (presence_is_there(user.state) ? 0 : 1);
    };
    const auto name = search.order == search_order::user ? &found_user::user : &found_user::display;
    std::stable_sort(search.found.begin(), search.found.end(), [&](const found_user& a, const found_user& b) {
        return rank(a) != rank(b) ? rank(a) < rank(b) : strcmpnc(a.*name, b.*name) < 0;
    });
}

running_search search_begin(user_search search) {
    running_search running{.search = std::move(search), .walk = {}};
    running.search.found.clear();
    running.search.cut = false;
    running.named = user_find_login(running.search.text);
    if (running.named) consider(running.search, *running.named, true);
    return running;
}

// False when it is complete.
bool search_turn(running_search& running, const turn& time) {
    const auto visit = [&](const Uinf& user) {
        if (&user != running.named) consider(running.search, user);
    };
    while (user_search_step(running.walk, running.search.text, visit) && !running.search.cut)
        if (time.is_over()) return true;
    sort_found(running.search);
    return false;
}

void search_here(chan& c, user_search search, const std::function<void(const user_search&)>& done) {
    const auto running = std::make_shared<running_search>(search_begin(std::move(search)));
    cmd_search_in_turns(
        c, [running](const turn& time) { return search_turn(*running, time); },
        [running, done] { done(running->search); });
}

// The master knows nothing of who may reach whom here, of what our users hide, nor of those who are visible here only.
// So it is asked for the others'.
user_search with_masters_answer(user_search search, const user_search& answer) {
    std::erase_if(search.found, [](const found_user& found) { return found.hid != host_id(); });
    std::ranges::copy_if(answer.found, std::back_inserter(search.found),
                         [](const found_user& found) { return found.hid != host_id(); });
    sort_found(search);
    search.cut |= answer.cut || search.found.size() > max_found();
    if (search.found.size() > max_found()) search.found.resize(max_found());
    return search;
}

std::vector<found_user> people_named(std::string_view name) {
    std::vector<found_user> found;
    const user_search search{.text = std::string(name), .hid = cmd_cur_hid(), .uid = cmd_cur_uid()};
    user_search_local(search,
                      [&](const user_search& ended) { found = ended.found; })(turn{lib_milli_time() + name_search_ms});
    return found;
}

}  // namespace

found_user user_search_result(const user_search& search, const Uinf& user) {
    const bool may_see = search.as_admin || uinfo_can_view_details(user, search.hid, search.uid);
    const auto detail = [&](user_text field) {
        const bool hidden = !search.as_admin && uflag_is_set(user.hide_strs, int(field));
        return may_see && !hidden ? uinfo_gets(user, field) : "";
    };
    return {user.hid,
            user.uid,
            user.state,
            uinfo_display_guest_translate(user),
            uinfo_user(user),
            detail(user_text::name),
            detail(user_text::email)};
}

turn_work user_search_local(user_search search, std::function<void(const user_search&)> done) {
    return [running = search_begin(std::move(search)), done = std::move(done)](const turn& time) mutable {
        const bool more = search_turn(running, time);
        if (!more) done(running.search);
        return more;
    };
}

void user_search_run(chan& c, user_search search, const std::function<void(const user_search&)>& done) {
    if (!kalto_isslave() || search.as_admin) return search_here(c, std::move(search), done);
    master_wait_command(
        c, 0, "user_search", user_search_tobf(search, true), [&c, search, done](const wait_answer& answer) {
            const std::optional<user_search> everywhere =
                answer.ok ? user_search_parse(answer.text, false) : std::nullopt;
            if (!everywhere) return search_here(c, search, done);
            search_here(c, search,
                        [done, everywhere](const user_search& ours) { done(with_masters_answer(ours, *everywhere)); });
        });
}

std::vector<found_user> user_displayed_as(std::string_view name) {
    const user_search searcher{.hid = cmd_cur_hid(), .uid = cmd_cur_uid()};
    const std::string folded = str_fold(name);
    std::vector<found_user> people;
    user_for_each_displayed(name, [&](const Uinf& user) {
        if (!may_find(searcher, user)) return true;
        found_user found = user_search_result(searcher, user);  // without a full name that is hidden from him
        if (str_fold(uinfo_display(user)) == folded || str_fold(found.name) == folded)
            people.push_back(std::move(found));
        return people.size() < max_suggestions;
    });
    return people;
}

std::string user_name_advice(std::string_view name) {
    std::vector<std::string> suggestions;
    for (const found_user& each : people_named(name))
        if (suggestions.size() < max_suggestions) suggestions.push_back(each.user + " (" + each.display + ")");
    if (suggestions.empty()) return lang_get("You can search for people by a part of their name.");
    return lang_stringf("Did you mean: %s?", str_join(suggestions, ", ").c_str());
}

std::string user_search_tobf(const user_search& search, bool newer_form) {
    std::string text = str_format("search:%d:%d:%d:%d:%s\n", search.hid, search.uid, int(search.order), search.cut,
                                  lib_string_encode(search.text).c_str());
    for (const found_user& user : search.found) {
        str_appendf(text, "%d:%d:%d:%s:%s", user.hid, user.uid, user.state, lib_string_encode(user.display).c_str(),
                    lib_string_encode(user.user).c_str());
        if (newer_form) text += ':' + lib_string_encode(user.name) + ':' + lib_string_encode(user.email);
        text += '\n';
    }
    return text;
}

std::optional<user_search> user_search_parse(std::string_view text, bool for_server) {
    const std::vector<std::string> head = lib_fields_decode(line_next(text).value_or(""), ':', head_fields);
    if (head.size() < head_fields || head[0] != "search") return {};
    user_search search;
    search.hid = str_to_int(head[1]);
    search.uid = str_to_int(head[2]);
    search.order = search_order(str_to_int(head[3]));
    search.text = utf8_cut(head[5], search_text_max_bytes);
    if (for_server) return search;

    search.cut = str_to_int(head[4]) != 0;
    while (const text_piece line = line_next(text)) {
        if (search.found.size() > max_found()) {  // the best come first
            search.cut = true;
            break;
        }
        std::vector<std::string> fields = lib_fields_decode(*line, ':', newer_found_fields);
        if (fields.size() < found_fields) return {};
        fields.resize(newer_found_fields);
        search.found.push_back({str_to_int(fields[0]), str_to_int(fields[1]), str_to_int(fields[2]), fields[3],
                                fields[4], fields[5], fields[6]});
    }
    return search;
}
