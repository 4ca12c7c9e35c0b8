#include "shell/site_vars.h"

#include <algorithm>

#include "account/cmd_user.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "client/cmd_client.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/tcp_ssl.h"
#include "discussions/group_texts.h"
#include "hosts/hosts.h"
#include "messages/umsg_forward.h"
#include "users/popauth.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/tpl.h"
#include "web/tpl_tables.h"

namespace {

// ---- Colours: the first block of css/parlevo.css

struct style_variable {
    setting from;
    std::string_view name;
};

constexpr style_variable colors[] = {
    {setting::web_background_color, "--page"},
    {setting::web_text_color, "--text"},
    {setting::web_section_header_background_color, "--heading"},
    {setting::web_odd_table_line_background_color, "--stripe"},
    {setting::web_list_background_color, "--accent"},
    {setting::web_list_text_color, "--on-accent"},
    {setting::web_list_background_color2, "--accent-soft"},
    {setting::web_list_text_color2, "--on-soft"},
    {setting::web_list_background_color3, "--sheet"},
    {setting::web_list_text_color3, "--link"},
    {setting::web_important_text_color, "--idle"},
    {setting::web_important_text_color2, "--alert"},
    {setting::web_login_page_heading_background_color, "--brand"},
    {setting::web_login_page_heading_text_color, "--on-brand"},
};

// Whether the site has a value of its own there, and one that cannot break out of a style sheet.
bool is_sites_choice(setting which) {
    constexpr std::string_view marks = "#.-_/";
    const std::string& value = ini_get(which);
    if (value.empty() || value == ini_get_default(which)) return false;
    if (std::ranges::all_of(value, [&](char c) { return ascii_isalnum(c) || marks.find(c) != marks.npos; }))
        return true;
    wmsg("The setting %s is ignored: it may hold only letters, digits and #.-_/\n", ini_row_of(which).name);
    return false;
}

std::string site_colors() {
    std::string rules;
    for (const style_variable& color : colors)
        if (is_sites_choice(color.from)) rules.append(color.name).append(":" + ini_get(color.from) + ";");
    if (is_sites_choice(setting::web_background_image))
        rules += "--page-image:url(/img/" + ini_get(setting::web_background_image) + ");";
    return rules;
}

// ---- The installation

std::string brand_image_checksum() {
    const std::string_view image = ini_get(setting::brand_image);
    if (image.empty()) return "";
    return std::to_string(lib_checksum(file_root(image.substr(image.starts_with('/') ? 1 : 0))));
}

void set_features() {
    const bool pulls = ini_def(setting::pull_host), serves_news = ini_true(setting::nntp_listen);
    const bool receives = kalto_accepts_email_instant_messages(), sends = kalto_users_can_send_email();
    const std::pair<std::string_view, bool> features[] = {
        {"ismaster", kalto_ismaster()},
        {"isslave", kalto_isslave()},
        {"local_only", !kalto_ismaster() && !kalto_isslave()},
        {"slave_auto_register", !kalto_isslave() && ini_true(setting::slave_auto_register)},
        {"is_unix_server", true},
        {"has_ssl", true},
        {"testing", ini_true(setting::testing)},
        {"debug", ini_true(setting::visual_debug)},
        {"can_pull", pulls},
        {"can_nntp_listen", serves_news},
        {"can_usenet", pulls || serves_news},
        {"server_accepts_email", kalto_accepts_email()},
        {"can_receive_from_email", receives},
        {"can_send_to_email", sends},
        {"can_send_or_receive_email", receives || sends},
        {"can_send_to_phones", user_phone_gateways_exist()},
        {"external_auth", auth_is_external()},
        {"internal_auth", !auth_using()},
        {"users_can_create_accounts", cmd_users_can_create_accounts()},
        {"guest_logins",
         ini_get_int(setting::guest_logins) >= 1 && !ini_true(setting::guest_logins_for_online_support_only)},
    };
    for (const auto& [name, on] : features) tpl_standard_set_on(name, on);
}

void set_addresses() {
    const std::string program = hosts_get_local();
    for (const char* name : {"program", "kalto_program", "action"}) tpl_standard_set(name, program);
    tpl_standard_set("program_action", kalto_iprogram());
    tpl_standard_set("js_ref2", program + "?cmd_get_js2=");
    tpl_standard_set("full_local_server_ref", hosts_get_local_full());
    tpl_standard_set("host", ini_get(setting::domain));
    tpl_standard_set("pop_host", ini_get(setting::auth_pop_host));
    tpl_standard_set("nntp_base_ref", nntp_base_ref());
    if (kalto_port() > 0) {
        tpl_standard_set("listen_port", std::to_string(kalto_port()));
        tpl_standard_set("self_http_ref", hosts_self_ref(false));
    }
    if (kalto_ssl_port() > 0) {
        tpl_standard_set("ssl_listen_port", std::to_string(kalto_ssl_port()));
        tpl_standard_set("self_https_ref", hosts_self_ref(true));
        tpl_standard_set("openssl_version", kalto_ssl_version());
    }
}

void cmd_set_fixed_vars() {
    set_features();
    set_addresses();
    tpl_standard_set("program_version", kalto_program_version());
    tpl_standard_set("path_sep", "/");
    tpl_standard_set("exe_extension", "");
    tpl_standard_set("brand_image_checksum", brand_image_checksum());
    tpl_standard_set("site_colors", site_colors());
}

const tpl_variable_source fixed_vars{cmd_set_fixed_vars};

}  // namespace

void set_language_vars(const tpl_setter& set) {
    set("current_language", lang_current());
    set("language_tag", lang_current_tag());
    set("server_info", kalto_server_info());
    set("program_name", kalto_program_name());
    set("win_program_name", kalto_win_program_name());
    set("local_name", kalto_local_name());
    set("brand_text", lang_oget(ini_get(setting::brand_text)));
    set("to_do", lang_get("To Do"));

    set("max_file_size", lib_bytes_string(cmd_max_file_bytes()));
    set("user_quota", ini_def(setting::user_quota) ? lib_bytes_string(ini_get_bytes64(setting::user_quota)) : "");
    set("i_min_expire", lib_time_approx(ini_get_time(setting::min_expire)));
    cmd_set_winclient_download_info(set);

    const std::string directory = lang_current() + "/" + lang_get_tpl_name();
    set("current_template", lang_get_tpl_name());
    set("cur_tpl_dir", directory);
    set("cur_img_dir", "/img/" + directory);
    set("cur_help_dir", "/help/" + directory);
}
