// reply.h: how a handler answers: the text of the reply, the standard answers, links, files and pushed messages.
//
// A handler only writes (hprint, tpl_show, cmd_ok) and sets what it wants in the head (cur.reply in request.h); the
// request's end sends both, once. Only files and pushed messages go to a connection at once.
#pragma once

#include <optional>
#include <string>
#include <string_view>

struct chan;

constexpr size_t reply_max_bytes = 9'500'000;
constexpr size_t reply_max_text = 4999;  // of a formatted answer, a link, a head

// ---- The text. A piece that does not fit is dropped whole, and the result is false.

bool hprint(std::string_view text);
[[gnu::format(printf, 1, 2)]] bool hprintf(const char* format, ...);
void cmd_plain(std::string_view text);  // as a reply that is plain text
size_t hprintf_bytes_left();
const std::string& cmd_get_hbuf();

// Until set_hprint_buffer_standard or the end of the request, output replaces the contents of this buffer, up to
// size - 2 bytes. Returns the length of the output so far in the buffer that was in use.
size_t set_hprint_buffer(std::string& buffer, size_t size);
int set_hprint_buffer_standard();  // the length of the caller's buffer; -1 when none was in use

// ---- The head

void hclear();  // begins the reply anew; its content type and the marks of a missing file stay
void h_set_cache(bool on);
void h_set_cache_expires(bool on);
void h_set_no_cache(bool on);
void cmd_set_admin_authenticate();
void cmd_set_tollmere_admin_authenticate();

// Sends the reply, unless the request has had one. A connection that has no room for all of it is closed.
void hsend(chan& c, std::string_view content_type);
void hsend(chan& c);  // as cur.reply.content

// ---- Standard answers: the page ok.htm, for a desktop client's failure not_ok.htm, or in administrator-command
// mode a line "+OK ..." or "-ERROR ...". The message is HTML: text from a request goes in through cmd_echo.

void cmd_ok(bool success, std::string_view message);
void cmd_ok2(bool success, std::string_view message);  // the same
[[gnu::format(printf, 2, 3)]] void cmd_okf(bool success, const char* format, ...);
void cmd_ok_lang(bool success, const char* phrase);  // these two translate
[[gnu::format(printf, 2, 3)]] void cmd_ok_langf(bool success, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void cmd_ok_close(bool success, const char* format,
                                                ...);                   // and closes a browser's window
[[gnu::format(printf, 1, 2)]] void cmd_error(const char* format, ...);  // error.htm
void cmd_close(chan& c);                                                // close.htm
void cmd_file_failed(std::string_view message);  // a failure that the desktop client will not save as the file
void cmd_hprint_success();                       // the first line of a desktop client's longer answer

std::string cmd_echo(std::string_view text);  // text from outside, made safe for a message to whoever asks now

// Guards: when they say no, they have answered.
[[nodiscard]] bool local_check();                           // the user's account is on this server
[[nodiscard]] bool cmd_attach_ok(const std::string& path);  // no file, or one within the setting max_file_size
bool cmd_file_size_ok(const std::string& path, std::string& message);  // the same test; only gives the reason
// What a page can send at most: in one file, for which max_tcp_data_size counts too, and in all files of a request.
int64_t cmd_max_file_bytes();
int64_t cmd_max_files_bytes();

// ---- Links to commands, with the session's token. The formatted part is appended as it is and begins with "&";
// the caller encodes what he puts into it (ref_encode).

void tpl_set_cmd(std::string_view variable, std::string_view command);
[[gnu::format(printf, 3, 4)]] void tpl_set_cmd(std::string_view variable, std::string_view command, const char* format,
                                               ...);
// To another server; false when that is unknown.
[[gnu::format(printf, 4, 5)]] bool tpl_set_cmd2(int hid, std::string_view variable, std::string_view command,
                                                const char* format, ...);
// A browser that saves the answer proposes that file name.
[[gnu::format(printf, 4, 5)]] void tpl_set_cmd_fname(std::string_view variable, std::string_view file_name,
                                                     std::string_view command, const char* format, ...);
std::string cmd_ref(std::string_view command);
[[gnu::format(printf, 2, 3)]] std::string cmd_ref(std::string_view command, const char* format, ...);
[[gnu::format(printf, 3, 4)]] std::string cmd_ref2(int hid, std::string_view command, const char* format, ...);
std::string user_href(int hid, int uid, std::string_view display);  // a whole <a> element, to the user's page

// A password as the path of a per-user download link carries it; the key is the user's name.
std::string cmd_url_encrypt_password(std::string_view key, std::string_view password);
std::string cmd_url_decrypt_password(std::string_view key, std::string_view scrambled);

// ---- Files

constexpr std::string_view download_type = "application/octet-stream";

// Sends the file as the request's reply, from the field "from_byte" on; 404 when it cannot be read.
// One that is larger than the setting max_file_size, and than 3,000,000 bytes, is refused.
void cmd_web_file(chan& c, const std::string& path, std::string_view content_type);
// The same for a file that a user has sent: what has been taken can be read, whatever its size.
void cmd_web_file2(chan& c, const std::string& path, std::string_view content_type, bool strip_signature);
// The type under which a browser may show a file that somebody has sent as that type. Nothing for one that could run
// scripts with the reader's session: that goes out as download_type.
std::optional<std::string_view> cmd_harmless_type(std::string_view senders_type);
void cmd_show_file(const std::string& path);  // writes a text file, under a heading, as a plain-text reply
bool cmd_do_send();                           // the reply's text goes into work/parlevo.reply

// ---- Messages pushed to a listening desktop client: built and sent within one call, apart from any request

[[gnu::format(printf, 1, 2)]] bool uprintf(const char* format, ...);
// Before a connection is made one for them, and kept open. False for a proxy's, which ends with its answer instead: it
// would give what is pushed to other visitors.
[[nodiscard]] bool cmd_keep_for_pushes(chan& c);
bool uprintf_send(chan& c);  // false when the peer must read first what he has; the text is gone either way

// ---- Refusals, written past the queue before the connection is closed

std::string cmd_html_response(std::string_view body, std::string_view content_type);  // head and body
void cmd_show_and_close(int socket, const std::string& page);                         // not for an SSL port
void cmd_show_and_socket_shutdown(chan& c, const std::string& page);

void cmd_full_free();  // at shutdown
