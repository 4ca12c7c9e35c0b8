// pull_thread.h: articles come from upstream in any order, so a reply may be stored before what it answers. This puts
// the newest items of a group into the threads that their References headers name.
#pragma once

// From 100 items before the group's thread_upto to its last, in turns.
void pull_thread_group(int gid);
