/*
 * Accepts waiting items, keeps the group's mark of the first one, and carries out the answers that
 * moderators send by mail. A code is a keyed hash over server, group, item, date and moderator, so
 * none is stored: item_check_mod_line parses the line, reads the item and computes the code of
 * each present moderator again to compare. Only then does it accept through item_set_accepted or
 * delete. Codes already mailed stay good only while the key and the form of the signed text stay
 * the same.
 */
#include "discussions/item_moderation.h"

#include <openssl/hmac.h>

#include "base/bytes.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/vars.h"
#include "discussions/group_index.h"
#include "discussions/item_delete.h"
#include "discussions/item_index.h"
#include "discussions/item_text.h"
#include "discussions/member.h"
#include "discussions/member_notice.h"
#include "discussions/member_rights.h"
#include "mail_news/pull_queue.h"
#include "users/current_user.h"
#include "users/user_rights.h"
#include "web/lang.h"
#include "web/request.h"

namespace {

constexpr int key_letters = 40;
// This is below the largest int64_t, about 9.2 * 10^18, so a code cannot turn negative and has at
// most 18 digits.
constexpr uint64_t code_limit = 1'000'000'000'000'000'000;
constexpr int64_t short_code_limit = 1'000'000'000;  // of earlier releases
constexpr int max_wrong_short_codes = 10'000;        // of all mails to one run: so many may be guessed
constexpr size_t max_verb_bytes = 50;

// Made once for an installation that has no secret among its settings. When it cannot be kept, the codes of this run
// are good until the server stops.
std::string stored_key() {
    const std::string path = file_work("moderation.key");
    std::string key = lib_file_read(path).value_or("");
    // A key with fewer than 40 letters counts as none and is replaced.
    if (std::ssize(key) >= key_letters) return key;
    key = lib_pass_new2(key_letters);
    (void)file_replace(path, key, {.mode = 0600, .sync = true});
    return key;
}

const std::string& code_key() {
    // The setting is asked for at each call and goes first. The stored key is read or made at the
    // first call that needs it and then kept for the run. A change from one to the other ends the
    // codes already mailed.
    if (ini_def(setting::zelvik_value)) return ini_get(setting::zelvik_value);
    static const std::string key = stored_key();
    return key;
}

struct mod_line {
    bool accept;
    int gid, number;
    int64_t code;
};

// Telephones begin every text with a capital.
bool is_verb(std::string_view word, std::string_view phrase) {
    return lang_match_any(word, phrase) || lang_match_any(str_lower(word), phrase);
}

std::optional<mod_line> parse_mod_line(std::string_view line) {
    const text_halves verb = str_cut(line, ' ');
    if (!verb.found || verb.before.empty() || verb.before.size() > max_verb_bytes) return {};
    const bool accept = is_verb(verb.before, "accept");
    if (!accept && !is_verb(verb.before, "delete")) return {};

    // The rest of the line is cut twice: 12-345-678 gives group 12, item 345 and code 678.
    const text_halves group = str_cut(verb.after, '-'), item = str_cut(group.after, '-');
    const mod_line parsed{accept, str_to_int(group.before), str_to_int(item.before), str_to_int64(item.after)};
    // The code is not judged here. A line with a wrong one still has the form of an answer, and
    // item_check_mod_line must keep it from becoming an article.
    return item.found && parsed.gid > 0 && parsed.number > 0 ? std::optional(parsed) : std::nullopt;
}

// Has to stay in the form that parse_mod_line reads.
std::string mod_line_text(const char* verb, int gid, int n, int64_t code) {
    return str_format("%s %d-%d-%lld", verb, gid, n, static_cast<long long>(code));
}

int64_t sign(const std::string& text) {
    const std::string& key = code_key();
    unsigned char digest[EVP_MAX_MD_SIZE];
    // The first 8 of the 32 digest bytes are read as one number, and its remainder gives the code.
    if (HMAC(EVP_sha256(), key.data(), int(key.size()), reinterpret_cast<const unsigned char*>(text.data()),
             text.size(), digest, nullptr))
        return int64_t(get_be64(digest) % code_limit);
    emsg("Cannot compute the code of a moderated article\n");
    return int64_t{lib_rand()} << 31 | lib_rand();  // which no answer will fit
}

std::string signed_text(int gid, int n, time_t date) {
    // The blanks keep the numbers apart: group 1 with item 23 and group 12 with item 3 would
    // otherwise sign the same text. is_earlier_code uses this text alone, while item_make_code
    // adds the moderator.
    return str_format("%d %d %d %lld", host_id(), gid, n, static_cast<long long>(date));
}

// He may answer from another address than the one that the mail went to.
bool is_code_of_moderator(const mod_line& answer, const idx_item& item) {
    // The rights are those at the time of the answer, so a code ends with the right even though
    // the mail is still there.
    const std::vector<member_struct> moderators = member_list(answer.gid, [](const member_struct& each) {
        return member2_can_moderate(&each) || user_isroot(each.hid, each.uid) ||
               user_can_delete_articles2(each.hid, each.uid);
    });
    return std::ranges::any_of(moderators, [&](const member_struct& each) {
        return answer.code == item_make_code(answer.gid, item.number, item.date, each.hid, each.uid);
    });
}

// Earlier releases had one code for all moderators. It is good for what has waited since then.
bool is_earlier_code(const mod_line& answer, const idx_item& item) {
    static int wrong_short_codes = 0;
    // A single code for everybody is accepted just for items that still wait and are dated before
    // the upgrade.
    if (item_is_accepted(item) || item.date >= vars.upgraded) return false;
    const int64_t code = sign(signed_text(answer.gid, item.number, item.date));
    // Long codes must match in full. A short one is compared with the last nine digits:
    // 123456789012345678 leaves 12345678.
    if (answer.code >= short_code_limit) return answer.code == code;
    // The count runs over all groups. Once it is full, even a right short code is refused until
    // the server starts again.
    if (wrong_short_codes >= max_wrong_short_codes) return false;
    const bool is_right = answer.code == code % short_code_limit;
    wrong_short_codes += !is_right;
    return is_right;
}

// It waits now, or may have until another moderator accepted it.
bool has_waited(int gid, const idx_item& item) {
    const gdat* group = group_local(gid);
    // In a moderated group a late answer may thus still delete what another moderator has
    // accepted. Elsewhere an accepted item is out of reach of these mails.
    return !item_is_accepted(item) || (group && gdat_is_moderated(*group));
}

void item_email_and_pull_tell(int gid, const idx_item& item) {
    const gdat* group = group_local(gid);
    if (!group || group_ischat(*group)) return;
    if (group_ispull(*group))
        if (const std::optional<std::string> text = item_get_item(gid, item)) pull_article(gid, item, *text);
    member_email(gid, item.number, {.skip_moderator_im = true});
}

}  // namespace

bool item_set_accepted(int gid, int n) {
    std::optional<idx_item> item = idx_read_item(gid, n);
    if (!item || item_is_accepted(*item)) {
        item_set_err(item ? lang_get("Article has already been accepted") : lang_get("Article has been deleted"));
        return false;
    }
    item_set_flag(*item, item_flag::waiting, false);
    // Nobody is told before the record is stored; after a failure the item goes on waiting.
    if (!idx_write_item(gid, *item)) return false;
    gmsg(log_id::actions, "Moderated article %d:%d. Accepted By %s\n", gid, n, cmd_cur_user().c_str());
    item_fix_first_accepted(gid, n);
    item_email_and_pull_tell(gid, *item);
    return true;
}

int item_fix_first_accepted(int gid, int n) {
    const gdat* stored = group_local(gid);
    if (!stored) return -1;
    // Accepting an item other than the first waiting one leaves the mark where it is.
    if (n != stored->first_not_accepted || n <= 0) return stored->first_not_accepted;

    gdat group = *stored;
    group.first_not_accepted = 0;
    // 0 stands for none waiting. With the mark at 40, 41 and 42 accepted and 43 waiting, the walk
    // ends with 43. idx_read_item2 is used because idx_read_item would set item_err at each
    // deleted item.
    for (int later = std::max(n + 1, group.min); later <= group.max && group.first_not_accepted == 0; later++)
        if (const std::optional<idx_item> item = idx_read_item2(gid, later);
            item && item_is_live(*item) && !item_is_accepted(*item))
            group.first_not_accepted = later;
    (void)group_setrec(group);  // a mark that stays behind is put right when it is next asked for
    return group.first_not_accepted;
}

int64_t item_make_code(int gid, int n, time_t date, int hid, int uid) {
    // The date must be the one in the item's record, since the check computes the code from that.
    return sign(signed_text(gid, n, date) + str_format(" %d %d", hid, uid));
}

std::string item_accept_msg(int gid, int n, int64_t code) {
    return mod_line_text(lang_get("accept"), gid, n, code);
}

std::string item_reject_msg(int gid, int n, int64_t code) {
    return mod_line_text(lang_get("delete"), gid, n, code);
}

bool item_check_mod_line(std::string_view line, const std::string& sender) {
    const std::optional<mod_line> answer = parse_mod_line(line);
    if (!answer) return false;
    const std::optional<idx_item> item = idx_read_item(answer->gid, answer->number);
    // The item is gone, but the mail was an answer all the same and must not be posted.
    if (!item) return true;
    if (!is_code_of_moderator(*answer, *item) && !is_earlier_code(*answer, *item)) {
        imsg("Moderator's code for article %d:%d doesn't match\n", answer->gid, answer->number);
        return true;
    }
    if (!has_waited(answer->gid, *item)) return true;
    // The log names the current user, so the sender takes that place during the action and is
    // removed again afterwards.
    cmd_set_cur_user(0, 0, sender);
    if (!answer->accept)
        item_del_with_files(answer->gid, answer->number);
    else if (!item_is_accepted(*item) && !item_set_accepted(answer->gid, answer->number))
        emsg("Could not accept article %d:%d - %s\n", answer->gid, answer->number, item_err().c_str());
    cmd_set_cur_user(0, 0, "");
    return true;
}
