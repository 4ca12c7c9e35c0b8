/*
 * Derives a MIME type from a file's name alone, without looking at its contents. lib_content_type
 * lowers the name and goes through the whole table, asking applies about each row. A later match
 * replaces an earlier one, so the order of the rows is part of the result, and a name that fits
 * none stays "application/octet-stream".
 */
#include "web/content_type.h"

#include "base/emsg.h"
#include "base/lib_text.h"

namespace {

constexpr const char* unknown_type = "application/octet-stream";

enum class place {
    from_first_dot,  // the extension is all that follows the first "." of the name
    anywhere,
    end,
};

// The extension includes its dot and must be written in lower case, because names are lowered
// before they are compared.
struct content_type_row {
    std::string_view extension;
    place where;
    const char* type;
};

// The last row that applies wins: "page.htm.txt" is HTML.
constexpr content_type_row content_types[] = {
    {".h", place::from_first_dot, "text/plain"},
    {".c", place::from_first_dot, "text/plain"},
    {".log", place::anywhere, "text/plain"},
    {".ini", place::anywhere, "text/plain"},
    {".conf", place::anywhere, "text/plain"},
    {".cpp", place::anywhere, "text/plain"},
    {".pas", place::anywhere, "text/plain"},
    {".js", place::anywhere, unknown_type},
    {".js", place::end, "text/javascript"},
    {".jpg", place::anywhere, "image/JPEG"},
    {".jpeg", place::anywhere, "image/JPEG"},
    {".bmp", place::anywhere, "image/x-xbitmap"},
    {".gif", place::anywhere, "image/GIF"},
    {".exe", place::anywhere, unknown_type},
    {".doc", place::anywhere, unknown_type},
    {".zip", place::anywhere, "application/x-zip-compressed"},
    {".xls", place::anywhere, unknown_type},
    {".mpg", place::anywhere, "video/mpeg"},
    {".mpeg", place::anywhere, "video/mpeg"},
    {".txt", place::anywhere, "text/plain"},
    {".htm", place::anywhere, "text/html"},
    {".wav", place::anywhere, "audio/x-wav"},
    {".css", place::end, "text/css"},
    {".png", place::end, "image/png"},
    {".svg", place::end, "image/svg+xml"},
    {".ico", place::end, "image/x-icon"},
};

bool applies(const content_type_row& row, std::string_view name) {
    switch (row.where) {
    // "a.h" fits ".h", but "a.b.h" does not, since all of ".b.h" is compared.
    case place::from_first_dot: return name.substr(lib_first_pos_in(name, ".")) == row.extension;
    // "data.json" contains ".js" and so fits the first ".js" row, but not the second, which wants
    // it at the end; it stays "application/octet-stream".
    case place::anywhere: return str_contains(name, row.extension);
    case place::end: return name.ends_with(row.extension);
    }
    // The switch returns for each declared place; this satisfies the function's return type for
    // any other value.
    return false;
}

}  // namespace

const char* lib_content_type(std::string_view file_name) {
    const std::string name = str_lower(file_name);
    dmsg("lib_content_type(%s)\n", name.c_str());
    const char* type = unknown_type;
    for (const content_type_row& row : content_types)
        if (applies(row, name)) type = row.type;
    return type;
}
