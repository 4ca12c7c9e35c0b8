// tpl_site.h: an installation in which the template tests write their pages and have them shown.
#pragma once

#include "base/lib_path.h"
#include "lang_site.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/tpl_path.h"

class tpl_site : public lang_site {
protected:
    // As a settings reload does it.
    void load(const std::string& settings) {
        set(settings + "\nlanguages English");
        tpl_cache_clear();
        lang_init();
    }

    // Each source becomes a file of its own name, so that the cache cannot answer with an earlier one.
    std::string page_of(std::string_view source) {
        const std::string name = "page" + std::to_string(++pages_) + ".htm";
        write(std::string(file_tpl_tree()) + "/" + name, source);
        return name;
    }
    std::string show(std::string_view source) { return tpl_show_text(page_of(source)); }

    // What the console said while the source was shown.
    std::string errors_of(std::string_view source) {
        return console_of([&] { show(source); });
    }

    struct page_case {
        std::string source, shown;
    };
    void expect_shown(const std::vector<page_case>& cases) {
        for (const page_case& each : cases) EXPECT_EQ(show(each.source), each.shown) << each.source;
    }

    // A callback with one row for each value, which the row has as "name".
    static tpl_callback rows_of(std::vector<std::string> values) {
        return [values] {
            for (const std::string& value : values) {
                tpl_set("name", value);
                tpl_show_cb();
            }
        };
    }

private:
    int pages_ = 0;
};
