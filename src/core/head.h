// head.h: the head of an HTTP request, and what it tells of the browser and system that sent it.
// The framing (web.h) parses it into the channel; the web layer reads it. Also the packed client type, the one
// number in which user records keep what a user last came with.
#pragma once

#include <string>
#include <string_view>

// Both are stored in the packed client type.
enum class browser_kind { unknown = 0, windows_client = 1, netscape = 2, internet_explorer = 3, opera = 4 };
enum class client_platform {
    unknown = 0,
    windows_nt = 1,
    windows_95 = 2,
    windows_98 = 3,
    windows_me = 4,
    windows_2000 = 5,
    windows = 6,
    unix_like = 7,
    mac = 8,
    windows_xp = 9,
};

struct head {
    bool post = false;
    bool head_only = false;  // the method HEAD: the reply to a GET is wanted, without its body
    // Without the leading "/" and the query, %XX decoded (never decode it again), at most 199 characters.
    // Empty when it held ".." or a control character. Only files/u_... stays encoded: it names no file, and the
    // scrambled password in it may hold "/", "+" and "..".
    std::string path;
    std::string query;  // as sent

    int content_length = 0;  // never negative
    bool has_length = false;
    bool chunked = false;  // the body tells its length itself (chunked.h)
    // What it says of the body's length can be read in two ways. A proxy in front may read it in the other one, and
    // take a part of one visitor's body for the next visitor's request.
    bool unclear_length = false;
    bool keep_alive = false;
    bool through_proxy = false;  // which may send the requests of many people over one connection
    // For whom the nearest proxy sends it: an address, of which 23 bytes are kept, or "unknown". Empty without a proxy.
    std::string forwarded_for;
    bool no_cache = false;
    std::string content_type;  // at most 199 characters
    std::string cookie;
    std::string authorization;
    std::string origin, referer, fetch_site;  // where a browser says that the request comes from
    std::string host_name;                    // at most 99 characters
    int host_port = 0;
    int header_count = 0;  // the request line counts

    // From the user agent
    browser_kind browser = browser_kind::unknown;
    int browser_major = 0;    // the number after "mozilla/"
    int browser_version = 0;  // times 10,000
    client_platform platform = client_platform::unknown;
    bool is_msie = false, is_msie4 = false, is_netscape4 = false, is_mozilla5 = false, is_opera = false;
    bool is_linux = false, is_mac = false, is_unix = false;
    bool contype = false;  // the user agent begins with "contype": a plug-in that only asks for the type
};

head head_parse(std::string_view text);                 // reads up to the first empty line
void head_line(head& h, std::string_view line);         // one request or header line, without its line end
void ref_set(head& h, std::string_view target);         // what follows the method in the request line
void head_user_agent(head& h, std::string_view agent);  // in any case

// A browser sends whatever the page that it shows tells it to, and any site can have made that page.
bool head_is_from_browser(const head& h);

// The platform that the desktop client's "system_info" text names.
client_platform web_parse_client_platform(std::string_view system_info);

// version * 10,000 + kind * 100 + platform; never 0. The version is a browser_version or the desktop client's.
int web_type_encode(browser_kind kind, int version, client_platform platform);
std::string web_type_decode(int code);  // "Opera 7.5 on Mac", in the current language

int to_int_version(std::string_view text);  // "5.55" is 55500
std::string to_txt_version(int version);    // one or two decimals
