// form.h: the fields of the current request: its query, its body (URL-encoded or multipart), uploads and cookies.
//
// A name is looked up exactly, first among the body's fields and then in the query; the last field of a name wins.
// Names and values never hold a zero byte. A value that is returned by reference lasts until its field is set again
// or the request ends: a handler that parks its request reads the fields anew when it is resumed.
#pragma once

#include <cstdio>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "web/tpl_list.h"

struct chan;

constexpr size_t query_max_bytes = 10'000;
constexpr size_t form_max_field_bytes = 400'000;  // the longest article, URL-encoded, and enough more to refuse it
constexpr size_t form_max_fields = 10'000, form_max_uploads = 1000;  // of one body; far above any page or client

// ---- Reading fields

const std::string& form_find(std::string_view name);   // "" when there is none
const std::string* form_find2(std::string_view name);  // null when there is none
const std::string& query_find(std::string_view name);  // these two look only in the query
const std::string* query_find2(std::string_view name);
int form_find_int(std::string_view name);          // the number it begins with, else 0
bool form_def(std::string_view name);              // there, and not empty
bool form_value_specified(std::string_view name);  // there, even if empty
bool form_true(std::string_view name);             // holds "on", in any case
bool form_ticked(std::string_view name);           // a box as browser or client sends it: not "", "0" or "false"

std::vector<int> form_row_numbers();  // of a list: the N of every field c_i_N that is not empty, in rising order
const std::string& form_findi(std::string_view name, int n);   // the field name_n
bool form_truei(std::string_view name, int n);                 // likewise
const std::string& form_find_i(std::string_view name, int n);  // the body's field of name and n, with no "_"

size_t form_n();     // the number of fields in the body
size_t query_num();  // in the body and the query together

// For walking over all fields, with tpl_list_scan.
const tpl_list& form_vars();
const tpl_list& query_vars();

bool ispressed(std::string_view name);  // a button of that name, or an image button (name.x)
// Whether the request asks for that command, by its field "cmd" (given) or by a button. If so, it is the name under
// which a slow request is reported.
bool iseither(std::string_view cmd, std::string_view name);

// The value as it was sent, up to a blank, "," or ";"; the name in any case. "" also without a connection.
std::string cookie_find(const chan* c, std::string_view name);
std::string cookie_value(std::string_view cookie_header, std::string_view name);

// ---- Adding fields. One named tpl_set_NAME also sets the template's input variable NAME.

void form_add(std::string_view name, std::string_view value);
void query_set(std::string_view name, std::string_view value);

// ---- Uploads. The field X of a file holds its path; X_name and X_type hold what the sender said of it.
// The file may live in memory (open it with mem_fopen) and is removed when the request ends.

// The path in that field, if it is one of this request's attachments; else "". Never open form_find's value.
const std::string& form_find_attachment(std::string_view field);
bool attachment_valid(std::string_view path);
const std::string& attach_name(std::string_view field);  // may be empty, or a path on the sender's machine
std::string attach_type(std::string_view field);         // as sent, else guessed from the name
std::string attach_fname(size_t n);                      // where the request's upload n, from 0, is kept

// These present a stored file as if it had been uploaded. It is not removed.
void attach_set_fname(std::string_view field, std::string_view path);
void attach_set_name(std::string_view field, std::string_view name);
void attach_set_type(std::string_view field, std::string_view type);
bool attachment_is_stored(std::string_view path);  // whether it is such a file

// ---- Decoding. Each replaces what the one before it left.

void query_decode(std::string_view query);
void form_decode(const chan& c);  // the body of the connection's request
void form_decode_body(std::string_view content_type, std::string_view body);
void form_decode_mime(std::string_view content_type, std::string_view body);  // adds to the fields

// Decoding stops at either limit. Such a request must not be served: some of it is missing.
enum class form_excess { none, fields, uploads };
form_excess form_found_excess();
bool form_count_field();  // for the decoders; false when it is one too many
void form_note_excess(form_excess what);

void query_clear();
void form_clear();  // with the uploads
void attach_clear();
void form_and_query_clear();  // and the template's input variables
void query_free();
void form_free();

// ---- Listings, which show no password

void form_show();  // body and query, into the debug log
void query_show();
void cgi_show();  // in a row callback: rows of type ("Query" or "Form"), name and value, for the first 64 KB of fields

// ---- Writing multipart bodies

std::string cgi_create_mime_boundary(std::span<const std::string_view> blocks);  // occurs in none of them
const char* cgi_boundary_find(std::string_view data, std::string_view text);     // null when it does not occur
std::string cgi_mime_parameter(std::string_view name, std::string_view value, std::string_view boundary);
// Only the head of a file's part: the data and CR LF follow it.
std::string cgi_mime_file_parameter(std::string_view name, std::string_view file_name, std::string_view type,
                                    std::string_view boundary);

// ---- Text routines

void plustospace(std::string& text);
// Decodes every %XX, whatever the two characters are; a "%" with fewer behind it stays. The text ends at a zero byte.
void unescape_url(std::string& text);
char x2c(char high, char low);
std::string c2x(char byte);  // "%XX"
std::string_view getword(std::string_view& line,
                         char stop);  // takes the text up to the stop, and the stop, off the line
std::string makeword(std::string_view& line, char stop);
std::string fmakeword(FILE* file, char stop, int& bytes_left);
void convert_crlf(std::string& text);               // CR LF becomes LF
std::string_view get_quote(std::string_view text);  // a header parameter's value, quoted or not
