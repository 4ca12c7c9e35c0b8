// reminder.h: messages that wait for their time: reminders about a stored message, and messages to be sent later.
// Each is a record in its owner's store. This owns the list of when they are due, and its file work/reminders.dat.
#pragma once

#include <ctime>

#include "base/refusal.h"

constexpr int reminder_max_count = 1'000'000, reminder_max_of_user = 10'000;
constexpr int reminder_min_repeat_s = 60;

void reminder_init();  // a list that is missing or damaged is gathered from the stores, in the background
void reminder_exit();

// The store calls these as reminders come and go. Adding twice is adding once; a full list takes no more.
void reminder_add(int uid, int mid, time_t due);
void reminder_del(int uid, int mid, time_t due);
refusal reminder_list_full(int uid);  // for that user

void reminder_process();  // every second: delivers those that are due, earliest first and in turns
