/*
 * Says no in the form that each kind of caller can take: a sentence, a console error that ends the
 * process, a failed web reply, or a plain line for a host command.
 */
#include "pending/not_built.h"

#include <cstdio>
#include <cstdlib>

#include "web/reply.h"

std::string not_built(const char* what) {
    return std::string("This server was built without ") + what;
}

void tool_not_built(const char* what) {
    printf("ERROR: %s\n", not_built(what).c_str());
    exit(1);
}

void command_not_built(const char* what) {
    cmd_ok(false, not_built(what));
}

void cmd_not_built(chan&) {
    cmd_ok(false, "That is not part of this build of the server");
}
void host_cmd_not_built(chan&) {
    hprint("0 That is not part of this build of the server\r\n");
}
