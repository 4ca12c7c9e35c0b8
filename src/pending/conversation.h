// conversation.h: stand-ins for chat rooms, talks and user groups.
// Until they are built, there are none.
#pragma once

#include <string_view>

struct Uinf;

void talk_idle();
void talk_check_present();
void talk_free_all();
void ugroup_init();
void ugroup_create_filters();
void ugroup_remove_deleted();
void ugroup_free();
void ugroups_change_hid(int old_hid, int new_hid);

// What the user table asks
bool ugroup_is_member(int ugid, int hid, int uid, bool receivers_only);
void ugroups_join_list(const Uinf& user, std::string_view list, bool force);
void ugroup_del_all_ugroups_of_user(int uid);
bool user_ugroups_change_hid(int uid, int old_hid, int new_hid);  // false on failure; a user in no group is none
