// many_users.h: a users.dat of any number of made-up people, each as a sign-up and a login would leave him.
#pragma once

#include <stdexcept>
#include <string>

#include "base/safe_file.h"
#include "users/user_line.h"

// The same for every record, so a client needs just a uid to log in: many_users_name gives the
// rest.
constexpr const char* many_users_password = "pondfox12";

// Different for every uid: "annabel123".
inline std::string many_users_name(int uid) {
    constexpr const char* given[] = {"annabel", "bob",    "carla", "dmitri", "emma",  "farid", "grace",
                                     "hiro",    "ingrid", "jose",  "kwame",  "lucia", "mei"};
    // The number alone keeps names apart, as the 13 given names repeat: uid 123 leaves 6 and gives
    // "grace123", uid 136 gives "grace136". A negative uid would index outside the array.
    return given[uid % std::size(given)] + std::to_string(uid);
}

// Depends on nothing but the uid, so a caller can work out what the file holds for anybody without
// reading it.
inline Uinf many_users_record(int uid) {
    constexpr const char* family[] = {"Andersson", "Brown", "Castellano", "Dubois", "Eze", "Fischer", "Nakamura"};
    const std::string name = many_users_name(uid);
    Uinf user{.hid = 1, .uid = uid};
    uinfo_sets(user, user_text::user, name);
    uinfo_sets(user, user_text::pass, many_users_password);
    uinfo_sets(user, user_text::display, name);
    uinfo_sets(user, user_text::name, name + " " + family[uid % std::size(family)]);
    uinfo_sets(user, user_text::email, name + "@mail.example.org");
    uinfo_sets(user, user_text::language, "English");
    // Addresses repeat after 256 people: uid 300 gets 192.0.2.44.
    uinfo_sets(user, user_text::last_ip, "192.0.2." + std::to_string(uid % 256));
    if (uid % 4 == 0) uinfo_sets(user, user_text::status_message, "Back in a few minutes");
    uinfo_seti(user, user_int::update_num, 10 + uid % 50);
    uinfo_seti(user, user_int::permissions, 1);
    for (user_int time : {user_int::last_online, user_int::last_online_real})
        uinfo_seti(user, time, 1'700'000'000 + uid);
    for (user_flag flag : {user_flag::master_ok, user_flag::done_setup}) uinfo_setf(user, flag, true);
    return user;
}

// Writes uids 1 to count in ascending order, without gaps. A count of 0 leaves the first line
// alone. A failed commit throws, so no benchmark goes on without its users.
inline void write_many_users(const std::string& path, int count) {
    file_replacement file(path);
    file.write("100\n");
    for (int uid = 1; uid <= count; uid++) file.write(uinfo_to_file(many_users_record(uid), false) + "          \n");
    if (!file.commit()) throw std::runtime_error("cannot write " + path);
}
