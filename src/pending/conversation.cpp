#include "pending/conversation.h"

void talk_idle() {}
void talk_check_present() {}
void talk_free_all() {}
void ugroup_init() {}
void ugroup_create_filters() {}
void ugroup_remove_deleted() {}
void ugroup_free() {}
void ugroups_change_hid(int, int) {}
