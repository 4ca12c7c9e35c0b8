#include "web/charset.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <memory>

#include "base/lib_text.h"

namespace {

// The names that are in use, as browsers know them, by the converter that reads them; often that of a larger set, which
// senders have in mind. The name comes from a stranger and makes iconv load a converter, so no others are let in.
struct charset_names {
    const char* converter;
    std::string_view names;  // in lower case, between blanks
};

constexpr charset_names known_charsets[] = {
    {"UTF-8", " utf-8 utf8 unicode-1-1-utf-8 unicode11utf8 unicode20utf8 x-unicode20utf8 "},
    {"CP1252",
     " windows-1252 cp1252 x-cp1252 iso-8859-1 iso8859-1 iso88591 iso_8859-1 iso_8859-1:1987 iso-ir-100 latin1 l1 "
     "csisolatin1 cp819 ibm819 "},
    {"ISO-8859-2", " iso-8859-2 iso8859-2 iso88592 iso_8859-2 iso_8859-2:1987 iso-ir-101 latin2 l2 csisolatin2 "},
    {"ISO-8859-3", " iso-8859-3 iso8859-3 iso88593 iso_8859-3 iso_8859-3:1988 iso-ir-109 latin3 l3 csisolatin3 "},
    {"ISO-8859-4", " iso-8859-4 iso8859-4 iso88594 iso_8859-4 iso_8859-4:1988 iso-ir-110 latin4 l4 csisolatin4 "},
    {"ISO-8859-5", " iso-8859-5 iso8859-5 iso88595 iso_8859-5 iso_8859-5:1988 iso-ir-144 cyrillic csisolatincyrillic "},
    {"ISO-8859-6",
     " iso-8859-6 iso8859-6 iso88596 iso_8859-6 iso_8859-6:1987 iso-8859-6-e iso-8859-6-i csiso88596e csiso88596i "
     "iso-ir-127 arabic csisolatinarabic asmo-708 ecma-114 "},
    {"ISO-8859-7",
     " iso-8859-7 iso8859-7 iso88597 iso_8859-7 iso_8859-7:1987 iso-ir-126 greek greek8 csisolatingreek ecma-118 "
     "elot_928 sun_eu_greek "},
    {"ISO-8859-8",
     " iso-8859-8 iso8859-8 iso88598 iso_8859-8 iso_8859-8:1988 iso-8859-8-e iso-8859-8-i csiso88598e csiso88598i "
     "iso-ir-138 hebrew csisolatinhebrew visual logical "},
    {"CP1254",
     " windows-1254 cp1254 x-cp1254 iso-8859-9 iso8859-9 iso88599 iso_8859-9 iso_8859-9:1989 iso-ir-148 latin5 l5 "
     "csisolatin5 "},
    {"ISO-8859-10", " iso-8859-10 iso8859-10 iso885910 iso-ir-157 latin6 l6 csisolatin6 "},
    {"CP874", " windows-874 cp874 dos-874 tis-620 iso-8859-11 iso8859-11 iso885911 "},
    {"ISO-8859-13", " iso-8859-13 iso8859-13 iso885913 "},
    {"ISO-8859-14", " iso-8859-14 iso8859-14 iso885914 "},
    {"ISO-8859-15", " iso-8859-15 iso8859-15 iso885915 iso_8859-15 l9 csisolatin9 "},
    {"ISO-8859-16", " iso-8859-16 "},
    {"CP1250", " windows-1250 cp1250 x-cp1250 "},
    {"CP1251", " windows-1251 cp1251 x-cp1251 "},
    {"CP1253", " windows-1253 cp1253 x-cp1253 "},
    {"CP1255", " windows-1255 cp1255 x-cp1255 "},
    {"CP1256", " windows-1256 cp1256 x-cp1256 "},
    {"CP1257", " windows-1257 cp1257 x-cp1257 "},
    {"CP1258", " windows-1258 cp1258 x-cp1258 "},
    {"IBM866", " ibm866 cp866 csibm866 866 "},
    {"KOI8-R", " koi8-r koi8_r koi8 koi cskoi8r "},
    {"KOI8-U", " koi8-u koi8-ru "},
    {"MACINTOSH", " macintosh mac x-mac-roman csmacintosh "},
    {"MAC-UK", " x-mac-cyrillic x-mac-ukrainian "},
    {"GB18030", " gb18030 gbk x-gbk gb2312 gb_2312 gb_2312-80 csgb2312 csiso58gb231280 iso-ir-58 chinese "},
    {"BIG5-HKSCS", " big5 big5-hkscs cn-big5 csbig5 x-x-big5 "},
    {"EUC-JP-MS", " euc-jp x-euc-jp cseucpkdfmtjapanese "},
    {"ISO-2022-JP-3", " iso-2022-jp csiso2022jp "},
    {"CP932", " shift_jis shift-jis sjis x-sjis csshiftjis ms_kanji ms932 cp932 windows-31j "},
    {"CP949",
     " euc-kr cseuckr ks_c_5601-1987 ks_c_5601-1989 ksc_5601 ksc5601 csksc56011987 iso-ir-149 korean windows-949 "
     "cp949 "},
    {"ISO-2022-KR", " iso-2022-kr csiso2022kr "},
    {"ISO-2022-CN-EXT", " iso-2022-cn iso-2022-cn-ext "},
    {"UTF-16", " utf-16 utf-16le unicode unicodefeff csunicode ucs-2 iso-10646-ucs-2 "},
    {"UTF-16BE", " utf-16be unicodefffe "},
};
// Senders put any text under these.
constexpr std::string_view names_for_ascii = " us-ascii ascii ansi_x3.4-1968 ";

// They stay open: opening one takes longer than most texts, and a header may name another set for each letter.
// Null when there is none of that name.
iconv_t open_converter(const char* name) {
    struct closer {
        void operator()(iconv_t converter) const { iconv_close(converter); }
    };
    static std::map<std::string_view, std::unique_ptr<void, closer>> converters;
    std::unique_ptr<void, closer>& converter = converters[name];
    if (!converter) {
        const iconv_t opened = iconv_open("UTF-8", name);
        if (opened != reinterpret_cast<iconv_t>(-1)) converter.reset(opened);
    }
    return converter.get();
}

// Leaves the converter as it was.
std::string convert(iconv_t converter, std::string_view text) {
    constexpr std::string_view replacement_character = "\uFFFD";
    std::string converted;
    char* in = const_cast<char*>(text.data());
    size_t in_left = text.size();
    for (bool done = false; !done;) {
        char buffer[4096];
        char* out = buffer;
        size_t out_left = sizeof buffer;
        done = in_left == 0;  // one more call, without input, gives the letter that it may hold back, and resets it
        const bool stuck =
            iconv(converter, done ? nullptr : &in, &in_left, &out, &out_left) == size_t(-1) && errno != E2BIG;
        converted.append(buffer, out);
        if (stuck && in_left > 0) {
            converted += replacement_character;
            in++;
            in_left--;
        }
    }
    return converted;
}

}  // namespace

std::optional<std::string> mime_to_utf8(std::string_view text, std::string_view charset) {
    const std::string name = " " + str_lower(str_trim(charset)) + " ";
    if (name.size() < 3 || name.find(' ', 1) != name.size() - 1) return std::nullopt;
    if (str_contains(names_for_ascii, name)) return mime_guess_utf8(text);
    const auto known =
        std::ranges::find_if(known_charsets, [&](const charset_names& each) { return str_contains(each.names, name); });
    if (known == std::end(known_charsets)) return std::nullopt;
    const char* converter_name = known->converter;
    // The converter of UTF-16 would read all later texts in the order that this mark names.
    if (std::string_view(converter_name) == "UTF-16" && text.starts_with("\xFE\xFF")) {
        converter_name = "UTF-16BE";
        text.remove_prefix(2);
    }
    const iconv_t converter = open_converter(converter_name);
    if (!converter) return std::nullopt;
    return convert(converter, text);
}

std::string mime_guess_utf8(std::string_view text) {
    const bool is_ascii = std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; });
    if (is_ascii || mime_to_utf8(text, "utf-8") == text) return std::string(text);
    return mime_to_utf8(text, "windows-1252").value_or(std::string(text));
}

std::string utf8_of(uint32_t code_point) {
    if (code_point > 0x10FFFF || (code_point >= 0xD800 && code_point <= 0xDFFF)) code_point = 0xFFFD;
    const int followers = code_point < 0x80 ? 0 : code_point < 0x800 ? 1 : code_point < 0x10000 ? 2 : 3;
    constexpr uint32_t lead_bits[] = {0, 0xC0, 0xE0, 0xF0};
    std::string bytes(1, char(lead_bits[followers] | code_point >> 6 * followers));
    for (int i = followers - 1; i >= 0; i--) bytes += char(0x80 | (code_point >> 6 * i & 63));
    return bytes;
}
