#include "conversation/said_once.h"

#include "core/chan.h"
#include "users/loggedin.h"
#include "web/form.h"

bool said_already(const chan& c) {
    const int mark = form_find_int("mark");
    return c.loggedin && mark != 0 && mark == c.loggedin->last_said;
}

void said_remember(const chan& c) {
    if (c.loggedin) c.loggedin->last_said = form_find_int("mark");
}
