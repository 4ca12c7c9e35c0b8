// mime_parameter.h: what follows the type in the headers Content-Type and Content-Disposition, such as charset=utf-8.
#pragma once

#include <string>
#include <string_view>

// The parameter of that name, in all forms that mailers write: a word, a quoted text, or a coded one in one or more
// pieces (name*0*=utf-8''%C3%9C; name*1=...), which comes out in UTF-8. "" when the header has none.
std::string mime_parameter(std::string_view header, std::string_view name);
