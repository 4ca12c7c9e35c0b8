// The template language. Every test runs with the page cache and without it.
#include "tpl_site.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/tpl_path.h"

namespace {

// The parameter says whether the page cache is on. Tests change settings through reload() and not
// load(), since load() alone would drop the tpl_cache line and with it the difference between the
// two runs.
class Templates : public tpl_site, public testing::WithParamInterface<bool> {
protected:
    void SetUp() override {
        tpl_site::SetUp();
        reload("");
        // These three stand for the cases that conditions tell apart: "0" counts as defined, but
        // an empty value does not.
        tpl_set("a", "1");
        tpl_set("zero", "0");
        tpl_set("empty", "");
    }

    void reload(const std::string& settings) {
        load(settings + (GetParam() ? "\ntpl_cache true" : "\ntpl_cache false"));
    }
};

INSTANTIATE_TEST_SUITE_P(Cache, Templates, testing::Bool(), [](const auto& run) { return run.param ? "On" : "Off"; });

// A value is put in as it is and not read again, so the bars and dollars in "bars" come out
// unchanged. A reference must close on the line where it began, and a value of 70000 characters is
// cut to 59999.
TEST_P(Templates, LinesAndReferences) {
    tpl_set("bars", "||a||$$x$$");
    tpl_set("long", std::string(70000, 'v'));
    // With "||a||" behind it the line has 4992 characters, and the reference stays plain text. Two
    // such lines joined by backslashes come out whole, and the reference on the third is filled
    // in, so the limit is for a line of the file, not for the joined one.
    const std::string almost_a_line(4987, 'x');
    expect_shown({
        {"#gone\n##kept\n #kept\n#\na#b", "#kept\n #kept\na#b"},
        {"A\\\nB\\\r\n#gone\nC\\ \nD\\", "ABC\\ \nD\\"},
        {"one\r\ntwo\n", "one\r\ntwo\n"},
        {"||a||,||unknown||,||a||||a||,||||.", "1,,11,."},
        {"if (a || b || c) ||a||", "if (a || b || c) 1"},
        {"x ||a\nb|| y $$z\n", "x ||a\nb|| y $$z\n"},
        {"||bars||", "||a||$$x$$"},
        {"||begin||||ending||||end_date||.", "."},
        {"||long||", std::string(59999, 'v')},
        {almost_a_line + "||a||", almost_a_line + "||a||"},
        {almost_a_line + "\\\n" + almost_a_line + "\\\n||a||", almost_a_line + almost_a_line + "1"},
    });
}

// In a branch that is not taken nothing is carried out: the define leaves a at 1, the include is
// not tried, and begin_line opens no block. The last case finds the variable of 100 letters by a
// name of 150, so a long name counts by its beginning alone.
TEST_P(Templates, Conditions) {
    tpl_set(std::string(100, 'n'), "set");
    expect_shown({
        {"||ifdef||zero||yes||else||no||endif||", "yes"},
        {"||ifdef||empty||yes||else||no||endif||", "no"},
        {"||ifndef||unknown||yes||endif||||ifndef||a||no||endif||", "yes"},
        {"||ifeq||a||1||yes||endif||||ifeq||a||1 ||no||endif||||ifeq||empty||||yes||endif||", "yesyes"},
        {"||ifneq||a||1||no||else||yes||endif||", "yes"},
        {"||ifdef||a||||a||||endif||\n", "1\n"},
        {"||ifdef||empty||1||elseifdef||unknown||2||elseifdef||a||3||elseifdef||zero||4||else||5||endif||", "3"},
        {"||ifdef||a||1||elseifndef||empty||2||else||3||endif||", "1"},
        {"||ifdef||empty||1||elseifndef||a||2||elseifndef||empty||3||endif||", "3"},
        {"||ifdef||empty||\n||ifdef||a||1||else||2||endif||\n3\n||else||4||ifdef||a||5||endif||||endif||6", "456"},
        {"||ifdef||empty||||define||a||2||||include||missing.htm||||begin_line||||endif||||a||", "1"},
        {"||ifdef||a||start||else||end||endif|| ||ifdef||empty||start||else||end||endif||", "start end"},
        {"||ifdef||" + std::string(150, 'n') + "||yes||endif||", "yes"},
    });

    // The directives of each level stand on lines of their own, so no line grows too long, and the
    // backslashes keep the line ends out of the result.
    std::string deep = "inside";
    for (int i = 0; i < 2000; i++) deep = "||ifdef||a||\\\n" + deep + "\\\n||endif||";
    EXPECT_EQ(show(deep), "inside");
}

TEST_P(Templates, MistakesAreReportedWithTheirPlaceAndThePageGoesOn) {
    const struct {
        std::string source, shown, error;
    } cases[] = {
        {"1||ifdef||a\n2", "12", "||ifdef|| faulty syntax in "},
        {"1||ifneq||a||b\n2", "12", "||ifneq|| faulty syntax in "},
        {"1||define||x||||\n2", "12", "||define|| faulty syntax in "},
        {"#\n\\\n1||include||x\n2", "12", ".htm line 3"},
        {"||ifdef||empty||||elseifdef||a\n1||endif||2", "2", "||elseifdef|| faulty syntax in "},
        {"||ifdef||empty||||ifdef||a\n||endif||hidden||endif||2", "2", "||ifdef|| faulty syntax in "},
        {"1||else||lost ||a||||ifdef||a||2||endif||", "12", "||else|| no matching if in "},
        {"1||endif||lost||define||x||2||||x||", "12", "||endif|| - no matching if in "},
        {"1||elseifndef||a||lost\n2", "12", "||elseifndef|| no matching if in "},
        {"1||ifdef||empty||2", "1", "Unterminated if statement at end of " + path("tpl/page")},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(show(each.source), each.shown) << each.source;
        // errors_of() shows the source a second time, as a new page, so the report does not depend
        // on what show() left behind.
        const std::string errors = errors_of(each.source);
        EXPECT_TRUE(contains(errors, each.error)) << each.source << "\n" << errors;
    }
    // In a hidden branch a faulty include is not reported, unlike a faulty condition, which has to
    // be read there for the nesting.
    EXPECT_EQ(errors_of("||ifdef||empty||||include||x\n||endif||"), "");
}

// Definitions pass in both directions between a page and what it includes, and end with the page:
// afterwards a is "1" again and outer is empty. A condition or a row block may open in the
// included file and close in the one that includes it.
TEST_P(Templates, IncludesShareTheStateOfThePage) {
    write("tpl/defines.htm", "||define||a||inner||||outer||");
    write("tpl/opens.htm", "||ifdef||empty||");
    write("tpl/begins.htm", "||begin_line||<");
    write("tpl/named.htm", "||tpl_name||");
    write("tpl/again.htm", "x||include||again.htm||y");
    expect_shown({
        {"||define||outer||o||||include||defines.htm||,||a||", "o,inner"},
        {"||a||||outer||", "1"},
        {"||include||opens.htm||hidden||else||shown||endif||", "shown"},
        {"||include||named.htm||", path("tpl/named.htm")},
        {"a||include||no.htm||b", "aUnable to read (no.htm) (No such file or directory)b"},
    });
    tpl_set_callback(rows_of({"1", "2"}));
    EXPECT_EQ(show("||include||begins.htm||||name||>||end_line||"), "<1><2>");

    // The page includes itself. Fifty levels write their "x", the next include is refused and
    // reported, and each level then goes on to its "y".
    const std::string errors =
        console_of([] { EXPECT_EQ(tpl_show_text("again.htm"), std::string(50, 'x') + std::string(50, 'y')); });
    EXPECT_TRUE(contains(errors, "To many nested tpl includes (maximum of 50) in " + path("tpl/again.htm line 1")));

    reload("tpl_names true");
    write("tpl/outer.htm", "1||include||defines.htm||2");
    const std::string outer = '"' + path("tpl/outer.htm") + "\"-->\r\n",
                      inner = '"' + path("tpl/defines.htm") + "\"-->\r\n";
    EXPECT_EQ(tpl_show_text("outer.htm"),
              "<!--Start of " + outer + "1<!--Start of " + inner + "<!--End of " + inner + "2<!--End of " + outer);
}

// The end of a block decides whose rows it gets: end_line those of p, q, r, end_sub those of x, y,
// and end_msg none. An unknown end such as end_what drops the text so far and leaves the block
// open. An inner block counts from 1 and then gives the outer cb_id back; after the last row cb_id
// is 0, but name keeps its last value.
TEST_P(Templates, RowBlocks) {
    const page_case cases[] = {
        {"[||begin_line||||cb_id||||name||||ifdef||is_odd||o||else||e||endif||,||end_line||]", "[1po,2qe,3ro,]"},
        {"||begin_line||||begin_line||||cb_id||||name||||end_sub||:||cb_id|| ||end_line||||cb_id||||is_even||",
         "1x2y:1 1x2y:2 1x2y:3 0true"},
        {"||begin_line||\\\n#gone\n##||name||\n||end_sub||", "#x\n#y\n"},
        {"||begin_line||||last||||define||last||-||||name||||end_sub||||last||", "x-y-"},
        {"a||begin_line||row||end_line3||b||begin_line||row||end_msg||c", "abc"},
        {"a||begin_line||row||end_group_moderators_12||b", "ab"},
        {"||begin_line||dropped||end_what||||name||||end_sub||", "xy"},
        {"a||begin_line||never ended", "a"},
        {"||show_item||||name||||begin_line||row||end_line||", "r"},
        {"||command_prepare_groups||||name||||begin_line||row||end_line||", "r"},
        {"x||command_prepare_groups||||begin_line||.||end_line||", "x..."},
        {"||begin_line||.||end_line||ended||name||ending", "...endedrending"},
        {"||begin_line||||show_item||.||end_line||", "..."},
    };
    for (const page_case& each : cases) {
        // The callbacks are used up by each page, so they are set again for each case.
        tpl_set_callback(rows_of({"p", "q", "r"}));
        tpl_set_callback_sub(rows_of({"x", "y"}));
        tpl_set_callback_msg(rows_of({}));
        EXPECT_EQ(show(each.source), each.shown) << each.source;
    }
    EXPECT_EQ(show("||begin_line||row||end_sub||"), "") << "a callback lasts for one page";

    // cb_id stands after the inner block, so this proves that its number is restored at each
    // depth. One level gives "12", two give "121122".
    std::string deep, shown;
    for (int depth = 0; depth < 11; depth++) {
        deep = "||begin_line||" + deep + "||cb_id||||end_line||";
        shown = shown + "1" + shown + "2";
    }
    tpl_set_callback(rows_of({"", ""}));
    EXPECT_EQ(show(deep), shown);
}

// Each callback has one row that holds its own kind. All are set before the one page is shown, so
// if two were mixed up, their words would change places.
TEST_P(Templates, EachKindOfBlockHasItsOwnCallback) {
    const std::pair<std::string, void (*)(tpl_callback)> kinds[] = {
        {"line", tpl_set_callback},          {"sub", tpl_set_callback_sub}, {"msg", tpl_set_callback_msg},
        {"ignore", tpl_set_callback_ignore}, {"line1", tpl_set_callback1},  {"line2", tpl_set_callback2},
        {"line3", tpl_set_callback3},        {"line4", tpl_set_callback4},  {"line5", tpl_set_callback5},
        {"line6", tpl_set_callback6},        {"line7", tpl_set_callback7},  {"line8", tpl_set_callback8},
    };
    std::string source, shown;
    for (const auto& [kind, set_callback] : kinds) {
        set_callback(rows_of({kind}));
        source += "||begin_line||||name|| ||end_" + kind + "||";
        shown += kind + " ";
    }
    EXPECT_EQ(show(source), shown);
}

// The page being shown must outlive the clearing of the cache, as its rows and the text behind
// them are still to come. tpl_show_sub() sees the definition of mine and writes "<m>", while
// tpl_show_text() starts without it and gives "<>".
TEST_P(Templates, ACallbackMayShowOtherFilesAndEvenEmptyTheCache) {
    write("tpl/banner.htm", "<||mine||>");
    tpl_set_callback([] {
        tpl_show_sub("banner.htm");
        tpl_set("name", tpl_show_text("banner.htm"));
        tpl_cache_clear();
        tpl_show_cb();
    });
    EXPECT_EQ(show("||define||mine||m||||ifdef||a||||begin_line||||name||||mine||||end_line||||endif||."), "<m><>m.");
}

// The phrase is looked up as written, with "||a||" in it. With the variable filled in first it
// would be "Hello 1", which has no translation. A "$$Home$$" that comes from a value is not
// translated.
TEST_P(Templates, PhrasesAreTranslatedBeforeTheirVariablesAreFilledIn) {
    write("lang/English.txt", "");
    write("lang/Test.txt", "W:Hello ||a||\n:||zero|| Hallo ||a||\nW:Home\n:Heim\n");
    write("tpl/std_define.txt", "home=<$$Home$$>\n");
    write("tpl/p.htm", "$$Hello ||a||$$, $$Other$$, ||u_home||, ||typed||");
    reload("languages English,Test");
    tpl_set("typed", "$$Home$$");
    const std::string english = "Hello 1, Other, <Home>, $$Home$$", translated = "0 Hallo 1, Other, <Heim>, $$Home$$";

    EXPECT_EQ(tpl_show_text("p.htm"), english);
    lang_set("Test");
    lang_set_english(true);
    EXPECT_EQ(tpl_show_text("p.htm"), english);
    lang_set_english(false);
    EXPECT_EQ(tpl_show_text("p.htm"), translated) << "an old client's page must not be served to others";
}

// Each file holds the name of its own folder, so the output tells which one was read. Client mode,
// help and pages each take their own tree, although the set Blue is still chosen.
TEST_P(Templates, EachTreeAndTemplateSetHasItsOwnFiles) {
    for (const char* tree : {"tpl", "tpl/Blue", "tplzk", "pages", "help"}) write(std::string(tree) + "/p.htm", tree);
    reload("languages English\ntpl_sets Standard,Blue");
    EXPECT_EQ(tpl_show_text("p.htm"), "tpl");
    lang_set_tpl_name("Blue");
    EXPECT_EQ(tpl_show_text("p.htm"), "tpl/Blue");
    cmd_set_client_mode(true);
    EXPECT_EQ(tpl_show_text("p.htm"), "tplzk");
    file_set_is_help(true);
    EXPECT_EQ(tpl_show_text("p.htm"), "help");
    file_set_is_help(false);
    file_set_is_pages(true);
    EXPECT_EQ(tpl_show_text("p.htm"), "pages");
}

// In values ':' becomes "\c", '|' becomes "\b", and backslashes and line ends are escaped too, so
// that a value cannot look like the end of a field. The page's own colon and line end stay. The
// 70000 colons would make 140000 characters, but the output stops at 120000.
TEST_P(Templates, TheDesktopClientGetsValuesAsRecordFields) {
    reload("tpl_names true");
    cmd_set_client_mode(true);
    tpl_set("text", "a:b|c\\\r\n<");
    tpl_set("long", std::string(70000, ':'));
    EXPECT_EQ(show("x:||text||\r\n"), "x:a\\cb\\bc\\\\\\r\\n<\r\n");
    EXPECT_EQ(show("||long||").size(), 120000);
}

// Text and values become separate statements, with quotes and line ends escaped for the script.
// The second source does not end the mode, and the third shows that it ends with the page.
TEST_P(Templates, ScriptModeWritesWholeStatements) {
    tpl_set("long", std::string(6000, 'v'));
    expect_shown({
        {"a||document_writeln_begin||say \"||a||\"\n||document_writeln_end||b",
         "adocument.write(\"say \\\"\");\ndocument.write(\"1\");\ndocument.write(\"\\\"\\n\");\nb"},
        {"||document_writeln_begin||||long||", "document.write(\"" + std::string(6000, 'v') + "\");\n"},
        {"off again", "off again"},
    });
}

// tpl_show2() follows the override and tpl_show() does not. The name with ".." is ignored, which
// gives the first "own"; then come "other", the "own" of tpl_show(), and one more after
// tpl_clear() has removed the override.
TEST_P(Templates, ARequestMayNameAnotherPageButNotLeaveTheTree) {
    write("tpl/own.htm", "own ");
    write("tpl/other.htm", "other ");
    write("secret.txt", "secret");
    tpl_set_override("../secret.txt");
    tpl_show2("own.htm");
    tpl_set_override("other.htm");
    tpl_show2("own.htm");
    tpl_show("own.htm");
    tpl_clear();
    tpl_show2("own.htm");
    EXPECT_EQ(cmd_get_hbuf(), "own other own own ");

    EXPECT_EQ(tpl_show_text("<img>"), "Unable to read (&lt;img&gt;) (No such file or directory)");
}

// The release's copy is used for new.htm, which the site does not have, but the include within it
// is looked up afresh and finds the site's own kept.htm first.
TEST_P(Templates, APageThatTheSiteLacksIsTheReleases) {
    write("tpl/Original/kept.htm", "the release's");
    write("tpl/Original/new.htm", "new, with ||include||kept.htm||");
    write("tpl/kept.htm", "the site's");
    EXPECT_EQ(tpl_show_text("new.htm"), "new, with the site's");
}

// A failed read is not remembered, so the page shows as soon as it is written, even with the cache
// on.
TEST_P(Templates, AChangedFileIsSeenAtOnceOnlyWithoutTheCache) {
    EXPECT_TRUE(tpl_show_text("p.htm").starts_with("Unable to read"));
    write("tpl/p.htm", "old||ifdef||later||||include||i.htm||||endif||");
    write("tpl/i.htm", "old");
    write("help/p.htm", "old");
    EXPECT_EQ(tpl_show_text("p.htm"), "old");
    EXPECT_EQ(tpl_show_text("./p.htm"), "old");

    write("tpl/p.htm", "new||include||i.htm||");
    write("tpl/i.htm", "new");
    tpl_set_on("later", true);
    // The include was in a branch not taken when the page was first shown, yet the cache gives its
    // old text: included files are read together with the page.
    EXPECT_EQ(tpl_show_text("p.htm"), GetParam() ? "oldold" : "newnew");
    EXPECT_TRUE(tpl_show_text("./p.htm").starts_with("new")) << "endless spellings of a name must not fill the cache";
    reload("");
    EXPECT_EQ(tpl_show_text("p.htm"), "newnew");

    // Help pages are read from the file each time, whether the cache is on or off.
    file_set_is_help(true);
    EXPECT_EQ(tpl_show_text("p.htm"), "old");
    write("help/p.htm", "new");
    EXPECT_EQ(tpl_show_text("p.htm"), "new");
}

// A request's values go before those of the site, and must be gone after the reset. The password
// shows for root alone, so a cached page must not hold it, nor the branch that was taken for the
// first reader.
TEST_P(Templates, NothingOfOneRequestStaysInThePage) {
    write("tpl/std_define.txt", "title=site\n");
    write("tpl/p.htm", "||host|| ||html_encode_host|| ||u_title|| [||ini_smtp_pass||] "
                       "||ifdef||ini_smtp_listen||mail||elseifdef||who||||who|| at ||host||||endif||");
    reload("smtp_pass sesame\nsmtp_listen false");
    tpl_standard_set("host", "<ours>");

    cur.user.isroot = true;
    for (const char* name : {"host", "u_title", "who"}) tpl_set(name, "set");
    EXPECT_EQ(tpl_show_text("p.htm"), "set set set [sesame] set at set");
    cmd_request_reset();
    EXPECT_EQ(tpl_show_text("p.htm"), "<ours> &lt;ours&gt; site [] ");
}

using TemplateCache = tpl_site;

// The listing shows a page as it is kept: what is the same for everybody is already put in, and
// what depends on the request stays a directive. In the third case ini_domain is set, so its
// branch goes and the elseifndef on who becomes the first ifndef. An include is put in once, but
// the include of itself within it remains. The password stays a variable although this request is
// root's.
TEST_F(TemplateCache, TheListingDecidesWhatIsTheSameForEverybody) {
    write("tpl/std_define.txt", "title=$$Site$$\n");
    write("tpl/i.htm", "#gone\nincluded||include||i.htm||");
    load("smtp_listen true\nsmtp_pass sesame\ndomain a.example");
    cur.user.isroot = true;
    const std::string kept = "||ifeq||who||x||A||elseifdef||ini_domain||B||else||||who||||endif||||define||x||1||"
                             "||begin_line||||ini_smtp_pass||||u_head_tags||||u_none||||end_sub||";
    const page_case cases[] = {
        {"||ifdef||ini_smtp_listen||A||else||B||endif||", "A"},
        {"||ifndef||u_title||||ifdef||who||A||else||B||endif||||else||C||endif||", "C"},
        {"||ifndef||ini_domain||A||elseifndef||who||B||else||C||endif||", "||ifndef||who||B||else||C||endif||"},
        {"$$At$$ ||ini_domain|| ||u_title|| ||include||i.htm||", "At a.example Site included||include||i.htm||"},
        {kept, kept},
    };
    std::string listing;
    const auto collect = [&listing](std::string_view text) { listing += text; };
    for (const page_case& each : cases) {
        const std::string name = page_of(each.source);
        listing.clear();
        EXPECT_TRUE(tpl_cache_show_to(name, collect));
        EXPECT_EQ(listing, "Cache for " + name + ":\r\n" + each.shown + "[End]\n");
    }
    listing.clear();
    EXPECT_FALSE(tpl_cache_show_to("no.htm", collect));
    EXPECT_EQ(listing, "Unable to read (no.htm) (No such file or directory)");
}

}  // namespace
