/*
 * Judges received mail by its header lines and its text, using word lists and a footer line that
 * smtp_reload takes from the settings. A caller passes the headers one by one to
 * smtp_post_header_check, which gathers its findings in one flags object. The footer tests compare
 * a line with what smtp_send_footer would write, so sending and recognising cannot drift apart.
 */
#include "outbox/smtp_words.h"

#include <algorithm>
#include <vector>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_text.h"
#include "core/identity.h"
#include "core/ini.h"
#include "web/lang.h"

namespace {

constexpr size_t max_words = 50, max_word_chars = 99;
constexpr std::string_view return_address_headers[] = {"reply-to", "return-path", "from"};

std::vector<std::string> auto_responder_headers;
std::vector<std::string> remove_words;  // the footer names the first
std::string first_footer_line;

std::vector<std::string> words_of(std::string_view text) {
    std::vector<std::string> words = token_split(text, " ,\r\n", max_words + 1);
    for (std::string& word : words) word.resize(utf8_cut(word, max_word_chars).size());
    return words;
}

bool is_remove_word(std::string_view text) {
    return std::ranges::any_of(remove_words, [&](const std::string& word) { return equal_nocase(word, text); });
}

// Counted from 0, after the empty line with which the footer begins; "" when there is no such line.
std::string footer_line(int number) {
    const std::string footer = smtp_send_footer();
    std::string_view rest = footer;
    if (rest.starts_with('\n')) rest.remove_prefix(1);
    text_piece line = get_line_lf(rest);
    // The footer reads "\n-----...\nTo unsubscribe...\n"; with the first line feed gone, 0 is the
    // dashes and 1 the sentence.
    for (; line && number > 0; number--) line = get_line_lf(rest);
    return std::string(line.value_or(""));
}

}  // namespace

void smtp_reload() {
    auto_responder_headers = words_of(ini_get(setting::auto_responder_headers));
    remove_words = words_of(ini_get(setting::unsubscribe_words));
    // Comes after remove_words is filled, because the footer is empty while that list is empty.
    first_footer_line = footer_line(0);
}

void smtp_free_all() {
    auto_responder_headers.clear();
    remove_words.clear();
    first_footer_line.clear();
}

void smtp_post_header_check(smtp_header_flags& flags, std::string_view name, std::string_view value) {
    dmsg("got [%s]=[%s]\n", std::string(name).c_str(), std::string(value).c_str());
    if (equal_nocase(name, smtp_parlevo_count_header())) flags.loop_count = str_to_int(value);
    for (const std::string& word : auto_responder_headers)
        if (strstri(name, word)) flags.auto_responder = true;
    // What the out-of-office replies of today say. Cron and its like say "auto-generated", and may post.
    if (equal_nocase(name, "Auto-Submitted") && lib_stri_begins_with(value, "auto-replied"))
        flags.auto_responder = true;
    // "<>" is the null sender with which mail servers send bounces; answering one could start a
    // loop.
    for (std::string_view header : return_address_headers)
        if (equal_nocase(name, header) && (value.empty() || value == "<>")) flags.empty_return_address = true;
}

bool smtp_is_remove_line(std::string_view text) {
    if (is_remove_word(text)) return true;
    if (!lib_stri_begins_with(text, "re:")) return false;
    // "Re: leave" is cut to " leave" and then to "leave". One "Re:" and one blank are taken off,
    // so "Re: Re: leave" does not match.
    text = str_cut(text, ':').after;
    return is_remove_word(text.starts_with(' ') ? text.substr(1) : text);
}

std::string smtp_send_footer() {
    if (!ini_true(setting::member_email_footer) || !kalto_accepts_email() || remove_words.empty()) return "";
    return lang_stringf(
        "\n-----------------\nTo unsubscribe from this discussion, reply to this email with the subject %s\n",
        remove_words.front().c_str());
}

bool is_smtp_footer_line1(std::string_view line) {
    // Without the test for empty, a blank line would pass as the footer whenever the footer is
    // switched off.
    return !first_footer_line.empty() && lib_quote_skip(line) == first_footer_line;
}

bool is_smtp_footer_line2(std::string_view line) {
    line = lib_quote_skip(line);
    // The sentence is composed anew for each language tried, since the reply may answer a mail
    // sent in another one.
    return !line.empty() && lang_for_each2([&](int) { return line == footer_line(1); });
}
