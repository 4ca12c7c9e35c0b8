// kalto_version.cpp: the build texts. They stand alone because a file with __TIME__ in it is never taken from the
// compiler's cache.
#include "base/lang_get.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"

std::string kalto_build_info() {
    return str_format("%s %s Version %s (Built on %s at %s)", kalto_program_name().c_str(), PARLEVO_PLATFORM,
                      kalto_program_version(), __DATE__, __TIME__);
}

std::string kalto_server_info() {
    return lang_stringf("%s %s Server Version %s (%s)", kalto_program_name().c_str(), PARLEVO_PLATFORM,
                        kalto_program_version(), __DATE__);
}
