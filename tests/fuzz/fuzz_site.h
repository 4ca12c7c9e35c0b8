// fuzz_site.h: an installation in a scratch directory, for targets that need settings and a place for files.
#pragma once

#include <cstdint>
#include <cstdlib>

#include "base/lib_path.h"
#include "core/ini.h"
#include "support/scratch.h"
#include "web/tpl_list.h"

inline void require(bool holds) {
    if (!holds) abort();
}

inline std::string_view fuzz_text(const uint8_t* data, size_t size) {
    return {reinterpret_cast<const char*>(data), size};
}

// Made at the first call.
inline const scratch_dir& fuzz_site(const std::string& settings = "") {
    static const scratch_dir dir;
    if (file_exists(dir / "parlevosvr.ini")) return dir;
    write_file(dir / "parlevosvr.ini", settings + "\npath " + dir.path() + "\n");
    ini_setini(dir / "parlevosvr.ini");
    require(ini_load());
    lib_init();
    return dir;
}

inline void require_no_zero_byte(const tpl_list& fields) {
    tpl_list_each(fields,
                  [](const tpl_entry& field) { require((field.name + field.value).find('\0') == field.name.npos); });
}
