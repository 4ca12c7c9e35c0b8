// What a request says of the browser and the system it comes from, and the packed client type.
#include <algorithm>
#include <climits>
#include <initializer_list>

#include "base/emsg.h"
#include "base/lang_get.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/head.h"

namespace {

constexpr int version_scale = 10000;
// INT_MAX / 10,000 is 214,748, and one less leaves room for the four lower digits: 214,747 *
// 10,000 + 9,999 still fits into an int, while 214,748 * 10,000 + 9,999 would not.
constexpr int largest_version = INT_MAX / version_scale - 1;  // that can be scaled, or packed

// Both tables are indexed by the numbers of the enums in head.h, which are also stored in packed
// types. A new kind or platform goes at the end of its enum and its table.
constexpr const char* browser_names[] = {"Unknown", "Windows Client", "Netscape", "Internet Explorer", "Opera"};
constexpr const char* platform_names[] = {"Unknown",      "Windows NT", "Windows 95", "Windows 98", "Windows ME",
                                          "Windows 2000", "Windows",    "Unix",       "Mac",        "Windows XP"};

// Words that make both the platform and the is_unix flag; a few more make only one of them.
constexpr std::string_view unix_words[] = {"inux",   "x11",           "sunos",        "irix",        "hp-ux",
                                           "sco",    "unix_system_v", "ncr",          "dec",         "osf1",
                                           "ultrix", "sinix",         "alphastation", "reliantunix", "bsd"};

struct platform_sign {
    std::string_view word;
    client_platform platform;
};

// The first that occurs decides.
constexpr platform_sign platform_signs[] = {
    {"winnt", client_platform::windows_nt}, {"windows nt", client_platform::windows_nt},
    {"winme", client_platform::windows_me}, {"windows me", client_platform::windows_me},
    {"win98", client_platform::windows_98}, {"windows 98", client_platform::windows_98},
    {"win95", client_platform::windows_95}, {"windows 95", client_platform::windows_95},
    {"win32", client_platform::windows_95}, {"32bit", client_platform::windows_95},
    {"win", client_platform::windows},      {"16bit", client_platform::windows},
    {"mac", client_platform::mac},          {"aix", client_platform::unix_like},
};

// Tells a missing word (no piece) from one that ends the text (an empty piece). The first
// occurrence counts.
text_piece text_after(std::string_view text, std::string_view word) {
    size_t at = text.find(word);
    return at == text.npos ? text_piece() : text.substr(at + word.size());
}

client_platform nt_platform(int major, int minor_hundredths) {
    if (major > 5 || (major == 5 && minor_hundredths > 9)) return client_platform::windows_xp;
    return major > 4 ? client_platform::windows_2000 : client_platform::windows_nt;
}

client_platform platform_of(std::string_view agent, bool names_unix) {
    text_piece nt = text_after(agent, "windows nt ");
    if (!nt) nt = text_after(agent, "windows nt;");
    if (nt) {
        int version = to_int_version(*nt);
        // "windows nt 5.1" gives 51,000, which splits into major 5 and minor 1,000 / 100 = 10.
        return nt_platform(version / version_scale, version % version_scale / 100);
    }
    // Order matters, as "win" also occurs in "win98" and "windows 98" and so has to come after
    // them. The Unix words are asked last, so a Windows or Mac sign outweighs them.
    for (const platform_sign& sign : platform_signs)
        if (str_contains(agent, sign.word)) return sign.platform;
    return names_unix ? client_platform::unix_like : client_platform::unknown;
}

void set_browser(head& h, std::string_view agent) {
    text_piece mozilla = text_after(agent, "mozilla/");
    h.browser = mozilla ? browser_kind::netscape : browser_kind::unknown;
    h.browser_major = str_to_int(mozilla.value_or(""));
    h.browser_version = to_int_version(mozilla.value_or(""));

    // These call themselves Mozilla too, and Opera also MSIE.
    using disguise = std::pair<const char*, browser_kind>;
    // Opera comes second so that it overrides MSIE. "mozilla/4.0 (compatible; msie 6.0) opera
    // 7.54" ends as Opera with version 75,400, while browser_major stays 4, from "mozilla/".
    for (auto [word, kind] : {disguise{"msie ", browser_kind::internet_explorer}, {"opera ", browser_kind::opera}}) {
        text_piece version = text_after(agent, word);
        if (!version) continue;
        h.browser = kind;
        // Without a digit after the name, the version found before is kept.
        if (!version->empty() && ascii_isdigit(version->front())) h.browser_version = to_int_version(*version);
    }
}

}  // namespace

void head_user_agent(head& h, std::string_view agent) {
    // The word tables and the helpers compare exactly and are in lower case, so everything below
    // works on this copy and not on `agent`.
    std::string text = str_lower(agent);
    auto has = [&](std::string_view word) { return str_contains(text, word); };
    bool names_unix = std::ranges::any_of(unix_words, has);

    set_browser(h, text);
    h.platform = platform_of(text, names_unix);
    h.is_opera = has("opera");
    // Needs is_opera, set just above, because Opera may name MSIE as well.
    h.is_msie = has("msie") && !h.is_opera;
    // True for version 4 and all later ones.
    h.is_msie4 = h.is_msie && str_to_int(text_after(text, "msie ").value_or("")) > 3;
    // Asks for the word itself and not for is_msie, which is false for an Opera that names MSIE;
    // such a browser is not Netscape either.
    h.is_netscape4 = !has("msie") && has("mozilla/4");
    h.is_mozilla5 = !has("msie") && !h.is_netscape4 && (has("mozilla/5") || has("mozilla/6") || h.browser_major > 5);
    h.is_linux = has("linux");
    // The blank keeps out words that merely contain "mac". platform_signs has the word without it,
    // so this flag and the platform can differ.
    h.is_mac = has(" mac");
    h.is_unix = names_unix || has("unix_sv") || has("alphaserver");
    h.contype = text.starts_with("contype");
    // Packing and formatting the type is work for the log alone, so it is skipped unless debugging
    // is on.
    if (log_debug())
        dmsg("Request from [%s]\n", web_type_decode(web_type_encode(h.browser, h.browser_version, h.platform)).c_str());
}

// Of every POST it names the origin. Of a GET it may say nothing, but then its name still gives it away.
bool head_is_from_browser(const head& h) {
    if (!h.origin.empty() || !h.referer.empty() || !h.fetch_site.empty()) return true;
    // A POST without any of those headers is taken for another program, even if its user agent
    // says "mozilla/".
    return !h.post && h.browser_major > 0;
}

client_platform web_parse_client_platform(std::string_view system_info) {
    std::vector<std::string> parts = token_split(str_lower(system_info), ";");
    // The first part is the system's name and the second its version, as in "Windows 95;4.10";
    // without a second part nothing can be told.
    if (parts.size() < 2) return client_platform::unknown;
    text_halves version = str_cut(parts[1], '.');
    int major = str_to_int(version.before);
    int minor = str_to_int(version.after);
    // Brings the minor version to hundredths, as nt_platform expects it. "4.1" becomes 10, while
    // "4.09" stays 9 because of its leading zero.
    if (minor > 0 && minor < 10 && !version.after.starts_with('0')) minor *= 10;  // 4.9 is 4.90

    // Windows 98 and ME also come under this name, and only the version tells them apart: 4.0 is
    // 95, 4.10 is 98 and 4.90 is ME.
    if (str_contains(parts[0], "windows 95")) {
        if (major > 4 || (major == 4 && minor > 89)) return client_platform::windows_me;
        return major == 4 && minor > 9 ? client_platform::windows_98 : client_platform::windows_95;
    }
    return str_contains(parts[0], "windows nt") ? nt_platform(major, minor) : client_platform::windows;
}

int web_type_encode(browser_kind kind, int version, client_platform platform) {
    // Version 1 makes the code 10,000 where nothing is known, since version 0 would make it 0.
    if (kind == browser_kind::unknown && platform == client_platform::unknown) version = 1;
    // The limits keep each part within its own digits. Opera 7.54 on Windows XP is 75,400 * 10,000
    // + 4 * 100 + 9 = 754,000,409, which web_type_decode takes apart again.
    return std::clamp(version, 0, largest_version) * version_scale + std::min(static_cast<int>(kind), 99) * 100 +
           std::min(static_cast<int>(platform), 99);
}

std::string web_type_decode(int code) {
    int version = code / version_scale, kind = code % version_scale / 100, platform = code % 100;
    // A code may hold numbers that the name tables do not have, so both parts are checked before
    // they serve as an index.
    bool platform_known = platform > 0 && platform < std::ssize(platform_names);

    std::string browser = lang_get("Unknown Web Browser");
    if (kind == static_cast<int>(browser_kind::windows_client)) {
        browser = lang_stringf("Windows Client %s", lib_int_to_version(version).c_str());
        // The client is named alone when its platform is not known; any other browser gets
        // "Unknown System" instead.
        if (!platform_known) return browser;
    } else if (kind > 0 && kind < std::ssize(browser_names)) {
        browser = str_format("%s %s", browser_names[kind], to_txt_version(version).c_str());
    }
    return lang_stringf("%s on %s", browser.c_str(),
                        platform_known ? platform_names[platform] : lang_get("Unknown System"));
}

// Digit by digit, because 4.06 times 10,000 is not 40,600 in floating point.
int to_int_version(std::string_view text) {
    text = str_trim_left(text);
    size_t whole_digits = std::min(text.find_first_not_of("0123456789"), text.size());
    // Limited before it is scaled, so that a huge number in a request cannot overflow, even with
    // the decimals added below.
    int version = std::min(str_to_int(text.substr(0, whole_digits)), largest_version) * version_scale;
    if (!text.substr(whole_digits).starts_with('.')) return version;

    int weight = version_scale;
    // At most four decimals count, with weights 1000, 100, 10 and 1, and the first character that
    // is no digit ends them. "4.06" is 40,000 + 0 + 600.
    for (char digit : text.substr(whole_digits + 1, 4)) {
        if (!ascii_isdigit(digit)) break;
        version += (digit - '0') * (weight /= 10);
    }
    return version;
}

std::string to_txt_version(int version) {
    std::string text = str_format("%d.%02d", version / version_scale, version % version_scale / 100);
    // Takes off one zero at most: 55,000 gives "5.50" and then "5.5", and 50,000 gives "5.0".
    // Digits beyond the hundredths are cut off, not rounded.
    if (text.ends_with('0')) text.pop_back();
    return text;
}
