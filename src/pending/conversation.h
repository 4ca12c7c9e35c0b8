// conversation.h: stand-ins for chat rooms, talks and user groups.
// Until they are built, there are none.
#pragma once

void talk_idle();
void talk_check_present();
void talk_free_all();
void ugroup_init();
void ugroup_create_filters();
void ugroup_remove_deleted();
void ugroup_free();
void ugroups_change_hid(int old_hid, int new_hid);
