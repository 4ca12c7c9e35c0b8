// member_marks.h: which items of one of our groups a user has read and rated, which threads he watches or ignores,
// and the rating below which he sees nothing.
//
// The marks live in his member record, and only the newest are kept (member_record.h). One who never joined gets a
// temporary record with his first mark, if he may read the group. A setter is false when he may not, when the number
// is above the group's last item or too old to be kept, and when the disk refuses.
#pragma once

bool member_get_read(int gid, int hid, int uid, int n);
bool member_set_read(int gid, int hid, int uid, int n, bool read);
// Every item up to n becomes read, or unread; every later one, unread.
bool member_set_read_all(int gid, int hid, int uid, int n, bool read);

int member_get_rating(int gid, int hid, int uid, int n);  // the stars that he gave; 0 for none
bool member_set_rating(int gid, int hid, int uid, int n, int stars);

// A thread is named by item_thread_id.
bool member_get_watching(int gid, int hid, int uid, int thread_id);
bool member_set_watching(int gid, int hid, int uid, int thread_id, bool on);
bool member_get_ignoring(int gid, int hid, int uid, int thread_id);
bool member_set_ignoring(int gid, int hid, int uid, int thread_id, bool on);

int member_get_min_rating(int gid, int hid, int uid);
bool member_set_min_rating(int gid, int hid, int uid, int stars);

// ---- For all members

bool member_all_set_unread(int gid, int n);  // an article has been edited
// An article has been moved: who is in both groups, and had read it, has read it here too.
bool member_all_copy_read_status_from(int to_gid, int to_n, int from_gid, int from_n);
