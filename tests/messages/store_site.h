// store_site.h: message stores inside the test's own process, with the users ann (the administrator), bob and carl.
#pragma once

#include "base/lib_time.h"
#include "base/safe.h"
#include "messages/umsg_change.h"
#include "messages/umsg_deliver.h"
#include "messages/umsg_list.h"
#include "messages/umsg_summary.h"
#include "support/set_clock.h"
#include "users/loggedin.h"
#include "users/table_site.h"
#include "users/user_prefs.h"
#include "web/turns.h"

using id_list = std::vector<int>;

// Tests call the umsg functions directly, with no server between them and the store's files. The
// constructor sets the clock and then adds the three users; the destructor drops the stores held
// in memory. A message goes in by letter() and stored(), mostly into bob's store, and is looked at
// through ids(), summary() or a direct read. Tests move the time with pass(), which keeps now and
// the set clock in step.
class store_site : public table_site {
protected:
    static constexpr int ann = 1, bob = 2, carl = 3;

    store_site() {
        // now is declared further down but already has its value, since member initialisers run
        // before the constructor body.
        set_clock(now);
        imsg_console_gone();
        change(add(ann, "ann"), "f_root", "1");
        add(bob, "bob");
        add(carl, "carl");
    }
    ~store_site() override { umsg_free_all(); }

    static umessage_parameters letter(std::string text = "Hello", int from = carl, int to = bob) {
        umessage_parameters request;
        request.from_hid = request.to_hid = 1;
        request.from_uid = from;
        request.from_display = "Carl";
        request.to_uid = to;
        request.text = std::move(text);
        return request;
    }

    // These give the id in bob's store.
    static int stored(const umessage_parameters& request) {
        const umessage_result result = umessage_addf5(request);
        EXPECT_TRUE(result) << result.text;
        return result.mid;
    }
    static int stored(umsg_type type, bool is_read = false) {
        umessage_parameters request = letter();
        request.type = type;
        request.is_read = is_read;
        request.reminder_time = time_now() + 1000;
        return stored(request);
    }
    static void fill(int count) {
        for (int i = 0; i < count; i++) stored(letter());
    }
    // New ids count on from last_mid, so it is set one lower: skip_to(498) leaves 497, and the
    // next message is 498.
    static void skip_to(int mid) { umsg_change_summary(bob).last_mid = mid - 1; }

    static id_list ids(const umsg_query& query = {}, int uid = bob) { return umsg_get_list(uid, query).mids; }
    static const umsg_summary& summary() { return umsg_get_summary(bob); }
    static std::string path(std::string_view name) { return file_user_file(bob, name); }
    static void log_in(int uid) {
        user_login_complete(*uinfo_find(1, uid), "", login_state_online);
        // Work that the login leaves to turns is done before a test looks at the store.
        finish_turns();
    }
    // What is read after this has to come from the files, which shows whether a change was
    // written.
    static void restart() { umsg_free_all(); }

    static void finish_turns() {
        while (turns_continue()) {
        }
    }
    // In turns that are over as they begin, so that it is taken up again at every message.
    static umsg_sweep swept(const std::function<bool(umsg_sweep&, const turn&)>& work) {
        umsg_sweep sweep(bob);
        while (work(sweep, turn{0})) {
        }
        return sweep;
    }

    // The counters as text, so that a difference shows by name.
    static std::string shown(const umsg_counters& counters) {
        // print_into takes its target as a template argument, which needs static storage. The text
        // is cleared because the last call's counters are still in it, and returned as a copy, so
        // two calls in one comparison do not clash.
        static std::string text;
        text.clear();
        umsg_show_summary(counters, print_into<text>);
        return text;
    }

    void pass(int seconds) { set_clock(now += seconds); }

    time_t now = time(nullptr);

private:
    template <std::string& text>
    [[gnu::format(printf, 1, 2)]] static void print_into(const char* format, ...) {
        va_list args;
        va_start(args, format);
        str_vappendf(text, format, args);
        va_end(args);
    }
};
