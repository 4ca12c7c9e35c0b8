// smtp_words.h: how mail is recognised that must not be answered or passed on (it has come round in a loop, or from a
// program), and the words and the footer with which members leave a discussion's mailing.
#pragma once

#include <optional>
#include <string>
#include <string_view>

void smtp_reload();  // after every load of the settings
void smtp_free_all();

// ---- Loops

// What has been through mail this often is neither taken in nor mailed again.
constexpr int smtp_max_parlevo_count() {
    return 3;
}
constexpr const char* smtp_parlevo_count_header() {
    return "X-Parlevo-Count";
}

struct smtp_header_flags {
    std::optional<int> loop_count;
    bool auto_responder = false;
    bool empty_return_address = false;
};

// For every header line of a received mail.
void smtp_post_header_check(smtp_header_flags& flags, std::string_view name, std::string_view value);

// ---- Unsubscribing

bool smtp_is_remove_line(std::string_view text);  // an unsubscribe word, perhaps after "Re:"
std::string smtp_send_footer();                   // in the current language; "" when discussion mail has none

// The footer's two lines, as they come back in a reply: perhaps quoted once.
bool is_smtp_footer_line1(std::string_view line);
bool is_smtp_footer_line2(std::string_view line);  // in any language
