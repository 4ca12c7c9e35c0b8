// cmd_group_move.h: moving an article, or one with all its replies, to another place or group.
#pragma once

bool cmd_can_move_article(int gid, int n);  // the current user
// Rows with target_gid and target_name: that group, and those of his subscriptions in which he may post.
void cmd_move_targets_cb(int gid);
