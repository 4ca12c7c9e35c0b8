#include "web/client_language.h"

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_text.h"
#include "core/chan.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"

namespace {

constexpr int first_client_with_languages = 1202;  // 1.2b

bool write_client_phrases() {
    const std::optional<std::string> file = lib_file_read(lang_current_cl_file());
    if (!file) return false;
    cmd_hprint_success();
    for (std::string_view rest = *file; !rest.empty();) {
        const std::string_view line = getword(rest, '\n');
        if (line.starts_with('#')) continue;
        hprint(str_trim_right(line, "\r"));
        hprint("\r\n");
    }
    return true;
}

}  // namespace

void cmd_language_data(int client_version, bool answer_when_current) {
    dmsg("cur_ver=%d, current=%d\n", client_version, lang_current_client_version());
    if (client_version < lang_current_client_version() && write_client_phrases()) return;
    if (answer_when_current) cmd_ok(true, "No new language data");
}

void cmd_maybe_language_data(const chan& c) {
    if (!c.client || c.client_version < first_client_with_languages) return;
    cmd_language_data(form_find_int("lang_" + lang_current()), false);
    hprintf("cur_language %s\r\n", lang_current().c_str());
}
