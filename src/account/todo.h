// todo.h: each user's to-do list: one text in todo.txt, and two preferences: who may read it, and whether he is
// reminded of it when he logs in.
#pragma once

#include <optional>
#include <string>

struct loggedin_entry;
struct Uinf;

enum class todo_audience { only_me = 0, local_users = 1, everyone = 2, friends = 3 };

std::string user_todo_vis_text(todo_audience audience);  // in the current language

std::optional<std::string> todo_read(int uid);  // "" when he has none; nothing when it cannot be read
bool todo_can_view(const Uinf& owner);          // the current user
void todo_remind(loggedin_entry& session);      // at a login; a desktop client looks at the preference itself
