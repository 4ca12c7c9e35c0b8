/*
 * Scans res.dat from the top on each lookup, keeping nothing between calls, and puts the manual
 * address it is given into a help text.
 */
#include "admin/branding.h"

#include "base/dlib.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"

namespace {

constexpr std::string_view built_in_manual = "docs/manual/";
constexpr const char *no_file = "none", *no_value = "noaddress";

}  // namespace

std::string resell_get(const std::string& file, std::string_view name) {
    line_reader lines(file);
    if (!lines.is_open()) return no_file;
    while (const auto line = lines.next()) {
        const text_halves parts = str_cut(lib_chop_eol(*line), ':');
        // The first line with the name wins; a later one with the same name is never reached.
        if (parts.before == name) return parts.after.empty() ? no_value : std::string(parts.after);
    }
    return "";
}

std::string resell(std::string_view name) {
    return resell_get(file_root("res.dat"), name);
}

std::string register_manual_site() {
    return resell("manual_site");
}

std::string manual_replace(std::string_view help, std::string_view manual_site) {
    std::string text(help);
    const size_t at = text.find(built_in_manual);
    // The two words that resell_get returns for a missing file or value are no addresses, so they
    // leave the help as it is.
    if (at == text.npos || manual_site.empty() || manual_site == no_file || manual_site == no_value) return text;
    // What follows the built-in path stays: "docs/manual/a.htm" with "m/" becomes "m/a.htm", so
    // the value must bring its own closing slash.
    return text.replace(at, built_in_manual.size(), manual_site);
}
