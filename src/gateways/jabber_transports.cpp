/*
 * Turns the lines of the setting jabber_gateway into a list that the lookups search from the
 * front, so of two lines with the same suffix or domain the first wins. jabber_transports_init
 * needs the settings loaded and reads each line through jabber_get_ini_value, so an old default
 * takes effect as its successor. While the list is empty, no suffix is found and a domain stands
 * as its own host.
 */
#include "gateways/jabber_transports.h"

#include <vector>

#include "base/dlib.h"
#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "core/ini.h"

namespace {

constexpr size_t max_words = 50;
constexpr size_t max_client_info_bytes = 4995;

// The table of upgrades refers to these by position, so a new order here must be carried over
// there.
constexpr const char* defaults[] = {
    "icq.example.net icq.example.net @icq 'ICQ' 'ICQ Number' 'ICQ Password' 1",
    "msn.example.net msn.example.net @msn 'MSN' 'MSN Name' 'MSN Password' 1",
    "yahoo.example.net yahoo.example.net @yahoo 'Yahoo!' 'Yahoo Name' 'Yahoo Password' 1",
    "aim.example.net aim.example.net @aim 'AIM (AOL)' 'AIM Name' 'AIM Password' 1",
};

constexpr jabber_upgrade upgrades[] = {
    {"icq.example.org icq.example.org @icq 'ICQ' 'ICQ Number' 'ICQ Password' 1", defaults[0]},
    {"msn.example.org msn.example.org @msn 'MSN' 'MSN Name' 'MSN Password' 1", defaults[1]},
    {"yahoo.example.org yahoo.example.org @yahoo 'Yahoo!' 'Yahoo Name' 'Yahoo Password' 1", defaults[2]},
    {"yahoo.example.com yahoo.example.com @yahoo 'Yahoo!' 'Yahoo Name' 'Yahoo Password' 1", defaults[2]},
    {"aim.example.org aim.example.org @aim 'AIM (AOL)' 'AIM Name' 'AIM Password' 1", defaults[3]},
    {"aim.example.com aim.example.com @aim 'AIM (AOL)' 'AIM Name' 'AIM Password' 1", defaults[3]},
};

std::vector<jabber_transport> transports;

}  // namespace

void jabber_transports_init() {
    transports.clear();
    for (int index = 0; index < ini_multi_count(setting::jabber_gateway); index++) {
        const std::vector<std::string> word = lib_word_split_with_phrases(jabber_get_ini_value(index), max_words);
        // A line that is left out here shifts the later ones, so a place in the list need not be
        // the line's index in the setting. Without a seventh word subscribe_all is on; a 0 there
        // turns it off.
        if (word.size() < 6) continue;
        transports.push_back(
            {word[0], word[1], word[2], word[3], word[4], word[5], word.size() == 6 || str_to_int(word[6]) != 0});
    }
}

void jabber_transports_free() {
    transports.clear();
}

std::span<const jabber_transport> jabber_transports() {
    return transports;
}

const jabber_transport* jabber_transport_find_suffix(std::string_view suffix) {
    for (const jabber_transport& each : transports)
        if (equal_nocase(each.suffix, suffix)) return &each;
    return nullptr;
}

std::string jabber_server_host_fix(std::string_view domain) {
    for (const jabber_transport& each : transports)
        if (equal_nocase(each.domain, domain)) return each.connect_host;
    return std::string(domain);
}

std::string jabber_default_transports_client_info() {
    std::string info = "5|";
    for (const jabber_transport& each : transports) {
        std::string entry;
        for (const std::string& field : {each.domain, each.suffix, each.name, each.user_label, each.password_label})
            entry += lib_string_encode(field) + '|';
        // An entry goes in whole or not at all, and the first that does not fit ends the list,
        // even if a shorter one follows. After 4900 bytes an entry of 95 still fits, one of 96
        // does not.
        if (info.size() + entry.size() > max_client_info_bytes) break;
        info += entry;
    }
    return info;
}

const char* install_jabber_gateway_default(int index) {
    return index >= 0 && index < std::ssize(defaults) ? defaults[index] : "";
}

std::span<const jabber_upgrade> jabber_upgrade_replace() {
    return upgrades;
}

std::string jabber_get_ini_value(int index) {
    const std::string& value = ini_get_multi(setting::jabber_gateway, index);
    // The whole line must be equal, so a default that was edited stays as it is. The setting
    // itself is not changed.
    if (ini_true(setting::jabber_gateways_upgrade))
        for (const jabber_upgrade& each : upgrades)
            if (value == each.old_value) return each.new_value;
    return value;
}
