#include "web/content_type.h"

#include <gtest/gtest.h>

TEST(ContentType, IsThatOfTheLastRowThatApplies) {
    const char* unknown = "application/octet-stream";
    const std::pair<const char*, const char*> cases[] = {
        {"photo.JPG", "image/JPEG"},
        {"page.htm.txt", "text/html"},
        {"page.html", "text/html"},
        {"main.c", "text/plain"},
        {"a.b.c", unknown},
        {"notes.txt.js", "text/plain"},
        {"script.jsp", unknown},
        {"js/chat.js", "text/javascript"},
        {"css/parlevo.css", "text/css"},
        {"my.document.png", "image/png"},
        {"logo.svg", "image/svg+xml"},
        {"logo.svg.gz", unknown},
        {"favicon.ico", "image/x-icon"},
        {"Default.wav", "audio/x-wav"},
        {"README", unknown},
    };
    for (const auto& [name, type] : cases) EXPECT_STREQ(lib_content_type(name), type) << name;
}
