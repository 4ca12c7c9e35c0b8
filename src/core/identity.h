// identity.h: what the server knows about itself, worked out from the settings: where it lives, how the world
// reaches it, what it is called and what it can do.
#pragma once

#include <netinet/in.h>

#include <string>
#include <string_view>

const std::string& kalto_path();  // the installation and data directory; "." when none is set
const std::string& kalto_domain();
const std::string& lib_host_name();         // the same
bool is_host_alone(std::string_view text);  // no http:// before it and no port behind, which would spoil our links
int kalto_port();  // the ports that others are told, which behind a proxy are not those we listen on
int kalto_ssl_port();
int kalto_port_for_servers();  // they speak plain HTTP, and so go past a proxy that encrypts
std::string kalto_ref();       // "http://example.org:8132"

// The address of our domain; empty or all zero when it has none. The first call after kalto_forget_ip blocks for
// the lookup.
const std::string& kalto_ip();
const sockaddr_in& kalto_addr();
void kalto_forget_ip();  // after every load of the settings

// Names follow the current language, and so does the URL path that is made from them.
const std::string& kalto_iprogram_name();        // the setting as it stands
std::string kalto_program_name();                // for display; it holds nothing that a file name or a page minds
std::string lib_program_name();                  // the same
std::string kalto_win_program_name();            // the same
std::string kalto_win_program_base_file_name();  // also without blanks and punctuation
constexpr const char* kalto_win_program_package_names() {
    return "Parlevo*.zip";
}
std::string kalto_iprogram();       // the URL path of the web interface: "/parlevo"
std::string kalto_local_name();     // the word for this server's own users
std::string kalto_support_email();  // whom a crash report is for
std::string kalto_email_from();     // the sender of the mails that the server writes itself
std::string lib_remove_chars(std::string_view text, std::string_view characters);

bool kalto_can_send_email();
bool kalto_allow_outgoing_discussion_email();
bool kalto_users_can_send_email();
bool kalto_accepts_email();
bool kalto_accepts_email_instant_messages();

constexpr int version_24c() {
    return 2403;
}  // clients from this version on get the newer reply formats
constexpr int kalto_warning_time_difference() {
    return 6000;
}  // milliseconds from which a command counts as slow
constexpr bool kalto_fast_version() {
    return true;
}

// The hooks of a service manager. Here the server is an ordinary daemon, which leaves them nothing to do.
constexpr void svc_init() {}
constexpr void svc_add() {}
constexpr bool svc_start() {
    return true;
}
constexpr bool svc_stop() {
    return true;
}
constexpr bool svc_del() {
    return true;
}
constexpr void svc_exiting() {}
constexpr void svc_exit() {}
