/*
 * Checks which file a template's name leads to. file_tpl3() prefers language and set together,
 * then the language, then the set, and else gives the plain path even if no such file exists.
 * Pages go before help, and help before the desktop client.
 */
#include "web/tpl_path.h"

#include <gtest/gtest.h>

#include "support/data_dir.h"

TEST(Paths, TheMostSpecialTemplateWins) {
    data_dir dir;
    EXPECT_EQ(file_tpl3(dir / "tpl", "t.htm", "German", "blue"), dir / "tpl/t.htm");
    for (const char* name : {"tpl/blue/t.htm", "tpl/German/t.htm", "tpl/German/blue/t.htm"}) {
        write_file(dir / name, "");
        EXPECT_EQ(file_tpl3(dir / "tpl", "t.htm", "German", "blue"), dir / name);
    }
    EXPECT_EQ(file_tpl3(dir / "tpl", "t.htm", "German", ""), dir / "tpl/German/t.htm");
    EXPECT_EQ(file_tpl3(dir / "tpl", "t.htm", "", "blue"), dir / "tpl/blue/t.htm");

    file_set_zelvik_client(true);
    EXPECT_EQ(file_tpl("t.htm"), dir / "tplzk/t.htm");
    file_set_is_help(true);
    EXPECT_EQ(file_tpl("t.htm"), dir / "help/t.htm");
    file_set_is_pages(true);
    EXPECT_EQ(file_tpl("t.htm"), dir / "pages/t.htm");
}
