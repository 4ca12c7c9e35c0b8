#include "admin/install_ini.h"

#include <algorithm>
#include <set>

#include "admin/ini_writer.h"
#include "base/lib_file.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tollmere.h"
#include "gateways/jabber_transports.h"

namespace {

// Web applications that may stand beside us.
constexpr const char* auto_login_products[] = {"webmail", "Tollmere", "Brindle", "calendar", "webfiles", "webnews"};

std::string install_ini_add_auto_login() {
    std::string lines;
    for (int n = 1; const char* product : auto_login_products) {
        str_appendf(lines, "auto_login %d http://$(server)/cgi-bin/%s.cgi $(parlevo_path)/../%s%s\n", n, product,
                    product, n == 1 ? " show=passwd.tpl" : "");
        n++;
    }
    return lines + '\n';
}

std::string install_ini_add_jabber_gateways() {
    std::string lines;
    for (int n = 0; *install_jabber_gateway_default(n); n++)
        str_appendf(lines, "jabber_gateway %s\n", install_jabber_gateway_default(n));
    return lines;
}

std::string install_ini_english_replace_words() {
    std::string lines;
    for (const auto& [which, values] : install_default_english_replace_words())
        for (const std::string& value : values) str_appendf(lines, "%s %s\n", ini_row_of(which).name, value.c_str());
    return lines;
}

std::string repeatable_lines(const ini_row& row) {
    switch (row.index) {
    case setting::auto_login: return install_ini_add_auto_login();
    case setting::jabber_gateway: return install_ini_add_jabber_gateways();
    case setting::english_replace_words: return install_ini_english_replace_words();
    default: return str_format("# %s %s\n\n", row.name, row.example);
    }
}

std::string single_value_lines(const ini_row& row, const std::string& value) {
    std::string lines = str_format("#%s\n\n%s %s\n\n", row.help, row.name, value.c_str());
    if (*row.example) str_appendf(lines, "#Example:\n#%s %s\n\n", row.name, row.example);
    return lines;
}

// Beside the companion mail server, its name and its logins are ours.
std::string first_value(const install_run& run, const ini_row& row) {
    if (row.index == setting::path) return run.dest;
    if (row.index == setting::authent_process && install_mail_server_checks_logins()) return "Tollmere";
    if (row.index == setting::show_ads && install_mail_server_checks_logins()) return "false";
    if (row.index == setting::admin_from && !run.admin_from.empty()) return run.admin_from;
    if (row.index != setting::domain) return row.default_value;
    for (const char* theirs : {"x_g_primary_domain_url", "x_g_primary_domain_name"})
        if (std::string name = tollmere_get_setting(theirs); !name.empty()) return name;
    return run.domain;
}

}  // namespace

bool install_mail_server_checks_logins() {
    return !tollmere_get_setting("g_authent_process").empty();
}

void install_ini(install_run& run) {
    std::string text = "# " + kalto_program_name() + " Configuration Settings\n\n";
    for (const ini_row& row : ini_table()) {
        if (row.type == ini_type::heading)
            str_appendf(text, "# %s :\n\n", row.name);
        else if (row.type == ini_type::repeatable)
            text += str_format("#%s\n", row.help) + repeatable_lines(row);
        else
            text += single_value_lines(row, first_value(run, row));
    }
    run.check(file_replace(ini_file(), text, {.mode = 0600}), "writing " + ini_file());
}

void install_upgrade_ini(install_run& run) {
    std::optional<std::string> text = lib_file_read(ini_file());
    if (!run.check(text.has_value(), "reading " + ini_file())) return;
    std::set<std::string> first_words;
    for (const std::string& line : line_split(*text)) first_words.insert(get_word(line, 0));

    // Whoever has commented these out does not want them back.
    for (const setting which : {setting::auto_login, setting::jabber_gateway}) {
        const ini_row& row = ini_row_of(which);
        const auto names_it = [&](const std::string& word) { return equal_nocase(str_trim_left(word, "#"), row.name); };
        if (std::ranges::none_of(first_words, names_it))
            *text += str_format("\n#%s\n", row.help) + repeatable_lines(row);
    }
    str_appendf(*text, "\n# Settings appended for version %s:\n\n", kalto_program_version());
    for (const ini_row& row : ini_table())
        if (row.type != ini_type::heading && row.type != ini_type::repeatable && !first_words.contains(row.name))
            *text += single_value_lines(row, row.default_value);
    run.check(file_replace(ini_file(), *text, {.sync = true}), "writing " + ini_file());
}
