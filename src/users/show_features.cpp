// The user's choice among instant messages, discussions and chat rooms; declared in cmd_prefs.h.
#include <algorithm>
#include <array>

#include "base/lib_misc.h"
#include "users/cmd_prefs.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/form.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

struct feature {
    const char* preference;  // also its box in a form
    bool (*allowed)(maybe_user);
};

constexpr std::array features = {
    feature{"use_instant_messages", user_can_use_instant_messages},
    feature{"use_discussions", user_can_use_discussions},
    feature{"use_chat_rooms", user_can_use_chat_rooms},
};

using feature_choice = std::array<bool, features.size()>;

constexpr feature_choice numbered_choices[] = {
    {true, true, true},  {true, false, false}, {false, true, false}, {false, false, true},
    {false, true, true}, {true, false, true},  {true, true, false},
};
constexpr int first_choice_of_two = 4;

template <typename Test>
feature_choice features_where(Test test) {
    feature_choice choice;
    std::ranges::transform(features, choice.begin(), test);
    return choice;
}

int choice_number(int uid, feature_choice wish) {
    const Uinf* user = uid == site_defaults_uid ? uinfo_find_name(host_id(), "Guest") : uinfo_find(host_id(), uid);
    const feature_choice available = features_where([user](const feature& each) { return each.allowed(user); });
    std::ranges::transform(wish, available, wish.begin(), std::logical_and());

    const int number = static_cast<int>(std::ranges::find(numbered_choices, wish) - numbered_choices);
    const int limit = available == numbered_choices[0] ? std::ssize(numbered_choices) : first_choice_of_two;
    return number < limit ? number : 0;
}

bool form_has_feature_boxes() {
    return std::ranges::any_of(features,
                               [](const feature& each) { return form_def("is_" + std::string(each.preference)); });
}

}  // namespace

int user_tpl_set_show_features_get(int uid, bool messages, bool discussions, bool chat_rooms) {
    return choice_number(uid, {messages, discussions, chat_rooms});
}

void user_tpl_set_show_features(int uid) {
    const feature_choice wish =
        features_where([uid](const feature& each) { return user_value_true(uid, each.preference); });
    tpl_set("show_features_" + std::to_string(choice_number(uid, wish)), "selected");
}

bool user_set_show_features(int hid, int uid) {
    const bool ours = hid == host_id();
    feature_choice choice{};
    int number = form_find_int("show_features");
    if (form_def("show_features")) {
        dmsg("set cookie show_features =[%d]\n", number);
        if (number >= 0 && number < std::ssize(numbered_choices)) choice = numbered_choices[number];
    } else if (form_has_feature_boxes()) {
        choice = features_where([](const feature& each) { return form_def(each.preference); });
        number = choice_number(ours ? uid : site_defaults_uid, choice);
    } else {
        return true;
    }
    cmd_set_cookie("SHOW_FEATURES", std::to_string(number));
    if (!ours) return true;

    const Uinf* user = uinfo_find(hid, uid);
    pref_set prefs = user_prefs_get(uid);
    bool changed = false;
    for (size_t i = 0; i < features.size(); i++)
        if (features[i].allowed(user)) changed |= user_pref_set(prefs, features[i].preference, choice[i] ? "true" : "");
    return !changed || user_prefs_save(prefs);
}
