#include "gateways/jabber_names.h"

#include <algorithm>
#include <climits>
#include <clocale>
#include <cwchar>
#include <cwctype>

#include "base/lib_text.h"

namespace {

// Where the rule is more than the character's own small letter.
constexpr struct {
    wchar_t character;
    std::string_view folded;
} special[] = {
    {L'ß', "ss"}, {L'ẞ', "ss"}, {L'ς', "σ"}, {L'İ', "i\u0307"}, {L'µ', "μ"}, {L'ſ', "s"},
};

// Character rules that do not depend on how the server was started.
class unicode_scope {
public:
    unicode_scope() : before_(uselocale(rules())) {}
    ~unicode_scope() { uselocale(before_); }
    unicode_scope(const unicode_scope&) = delete;
    unicode_scope& operator=(const unicode_scope&) = delete;

private:
    static locale_t rules() {
        static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        return unicode;  // null, where a system lacks it, changes nothing
    }
    locale_t before_;
};

std::string folded(wchar_t character) {
    for (const auto& each : special)
        if (each.character == character) return std::string(each.folded);
    char bytes[MB_LEN_MAX];
    std::mbstate_t state{};
    const size_t length = std::wcrtomb(bytes, wchar_t(std::towlower(wint_t(character))), &state);
    return {bytes, length <= sizeof bytes ? length : 0};
}

bool is_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](unsigned char byte) { return byte < 128; });
}

}  // namespace

std::string jabber_fold(std::string_view name) {
    if (is_ascii(name)) return str_lower(name);
    const unicode_scope unicode;
    std::string text;
    while (!name.empty()) {
        wchar_t character = 0;
        std::mbstate_t state{};
        const size_t length = std::mbrtowc(&character, name.data(), name.size(), &state);
        const bool is_character = length > 0 && length <= name.size();
        text += is_character ? folded(character) : std::string(1, name[0]);
        name.remove_prefix(is_character ? length : 1);
    }
    return text;
}
