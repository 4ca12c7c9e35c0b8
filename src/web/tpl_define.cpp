// The definition files std_define.txt and define.txt, and the substitutions in their values.
#include <optional>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "web/tpl_engine.h"

namespace {

constexpr size_t max_result_length = 4995;

// What stands at the start of a text and is to be replaced.
struct substitution {
    size_t length;
    std::string_view value;
};

// Copies the text, with whatever `found_at` finds replaced, up to the first piece that does not fit.
template <typename Finder>
std::string substituted(std::string_view text, Finder found_at) {
    std::string result;
    while (!text.empty() && result.size() <= max_result_length) {
        const std::optional<substitution> found = found_at(text);
        if (found && result.size() + found->value.size() > max_result_length) break;
        result += found ? found->value : text.substr(0, 1);
        text.remove_prefix(found ? found->length : 1);
    }
    return stringwidth(result, max_result_length);
}

// Takes `open`, some text and `close` off the front of `rest`, and gives that text.
std::optional<std::string_view> take_between(std::string_view& rest, std::string_view open, std::string_view close) {
    const size_t end = rest.starts_with(open) ? rest.find(close, open.size()) : rest.npos;
    if (end == rest.npos) return {};
    const std::string_view between = rest.substr(open.size(), end - open.size());
    rest.remove_prefix(end + close.size());
    return between;
}

// A definition is the same for every visitor, so no password gets into one.
std::string_view public_setting(std::string_view name) {
    return tpl_setting_is_secret(name) ? std::string_view() : ini_get_by_name(name);
}

std::optional<substitution> reference_at(std::string_view text, const tpl_list& list) {
    std::string_view rest = text, value;
    if (const auto tested = take_between(rest, "||ifdef||ini_", "||")) {
        const auto branch = take_between(rest, "", "||endif||");
        if (!branch)
            value = text.substr(0, text.size() - rest.size());  // it stays as it is written
        else if (!public_setting(*tested).empty())
            value = *branch;
    } else if (const auto setting_name = take_between(rest, "||ini_", "||")) {
        value = public_setting(*setting_name);
    } else if (const auto name = take_between(rest, "||u_", "||")) {
        if (const std::string* defined = tpl_list_get(list, "u_" + std::string(*name))) value = *defined;
    } else {
        return {};
    }
    return substitution{text.size() - rest.size(), value};
}

void read_definition(std::string_view line, tpl_list& list) {
    if (line.starts_with('#')) return;
    const text_halves parts = str_cut(line, str_contains(line, "=") ? '=' : ' ');
    const std::string_view name = str_trim_right(parts.before, " \t");
    if (!parts.found || name.empty()) return;

    const std::string variable = "u_" + std::string(name);
    const std::string value = tpl_do_replace2(
        tpl_do_replace(str_trim_right(parts.after, "\r\n"), "||program_name||", kalto_program_name()), list);
    imsg("assigning custom template variable [%s]=[%s]\n", variable.c_str(), tpl_shown_value(name, value).c_str());
    tpl_list_set(list, variable, value);
}

}  // namespace

void tpl_init_file(const std::string& path, tpl_list& list) {
    for (line_reader lines(path); const auto line = lines.next();) read_definition(*line, list);
}

std::string tpl_do_replace(std::string_view text, std::string_view find, std::string_view replacement) {
    return substituted(text, [&](std::string_view rest) -> std::optional<substitution> {
        if (find.empty() || !rest.starts_with(find)) return {};
        return substitution{find.size(), replacement};
    });
}

std::string tpl_do_replace2(std::string_view text, const tpl_list& list) {
    return substituted(text, [&](std::string_view rest) { return reference_at(rest, list); });
}
