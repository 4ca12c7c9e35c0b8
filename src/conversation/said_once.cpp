#include "conversation/said_once.h"

#include <algorithm>

#include "core/chan.h"
#include "users/loggedin.h"
#include "web/form.h"

bool said_already(const chan& c) {
    const int mark = form_find_int("mark");
    return c.loggedin && mark != 0 && std::ranges::count(c.loggedin->last_said, mark) > 0;
}

void said_remember(const chan& c) {
    if (!c.loggedin) return;
    auto& marks = c.loggedin->last_said;
    std::shift_right(marks.begin(), marks.end(), 1);
    marks.front() = form_find_int("mark");
}
