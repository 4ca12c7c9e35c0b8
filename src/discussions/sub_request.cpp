#include "discussions/sub_request.h"

#include "base/safe.h"
#include "web/form.h"
#include "web/reply.h"

std::string sub_request_fields(const group_choices& choices) {
    return str_format("sendmail=%d&send_im=%d&auto_open=%d&delete_it=%d", choices.sendmail, choices.send_im,
                      choices.auto_open, choices.delete_it);
}

group_choices sub_request_choices() {
    return {form_find_int("sendmail") != 0, form_find_int("send_im") != 0, form_find_int("auto_open") != 0,
            form_find_int("delete_it") != 0};
}

void sub_request_answer(bool stored) {
    hprint(stored ? "1 OK\r\n" : "0 The change could not be stored\r\n");
}
