// content_type.h: what kind of file a name tells of, for browsers and mail programs.
#pragma once

#include <string_view>

const char* lib_content_type(std::string_view file_name);  // "application/octet-stream" when unknown
