/*
 * Follows a phrase through the language tools: it is found in sources and templates, collected by
 * lang_build into phrase files, prepared for a machine translator and repaired afterwards, then
 * merged into existing translations by lang_upgrade. The early tests call single steps on text in
 * memory, while the middle ones run whole builds and upgrades in the scratch directory. The last
 * two start the real program and the phrases script, so they also cover exit status and the files
 * left on disk.
 */
#include "web/lang_tools.h"

#include <sys/stat.h>

#include "base/emsg.h"
#include "core/kalto.h"
#include "lang_site.h"
#include "support/test_server.h"
#include "web/lang_machine.h"
#include "web/lang_phrases.h"

namespace {

using LanguageTools = lang_site;

// Brackets show where one phrase ends, so order, joined literals and unwanted duplicates are all
// visible in a comparison.
std::string listed(const phrase_list& list) {
    std::string text;
    for (const build_phrase& phrase : list.phrases) text += "[" + phrase.text + "]";
    return text;
}

TEST_F(LanguageTools, FindTheLiteralsOfTranslatingCallsHoweverTheyAreLaidOut) {
    // Adjacent literals are joined even across a comment, and both arms of a conditional count. A
    // nested translating call is found, but other nested literals, as in size("no"), are not taken
    // for the format. Phrases appear in phrase-file spelling: \x41 and \101 become A, while a raw
    // a\b gets a doubled backslash. Empty texts and "time_am" are left out, and "day" is listed
    // once although it is used twice.
    const std::pair<const char*, const char*> cases[] = {
        {R"(f(lang_get("a"), xlang_get("no"), lang_oget("no"), lang_get(name), g("no"));)", "[a]"},
        {"lang_stringf(\n    \"a %s \"  // why\n    \"b\", \"no\", lang_get(\"c\"));", "[a %s b][c]"},
        {R"(lang_nsprintf(buffer, size("no"), "%d", n); cmd_ok_lang(names["no"]);)", "[%d]"},
        {R"(lang_get(n == 1 ? "day" : "days"); lang_mark("100%"); lang_mark("day");)", "[day][days][100%]"},
        {"// lang_get(\"no\")\n/* a\nlang_get(\"no\") */ lang_get(\"a\");", "[a]"},
        {R"-(f("http://x/*", '"', 1'000, "lang_get(\"no\")"); lang_get("a");)-", "[a]"},
        {R"-(f(R"x(" lang_get("no") )")x"); lang_get(R"(a\b)");)-", R"([a\\b])"},
        {R"(lang_get("\"a\"\r\n\\ \' \x41\101\b");)", "[\\\"a\\\"\\r\\n\\\\ ' AA\b]"},
        {R"(lang_get(""); lang_get("time_am"); lang_get("cut)", "[cut]"},
    };
    for (const auto& [code, phrases] : cases) {
        phrase_list list;
        // The lambda gets its own copy of code; before C++20 a structured binding could not be
        // captured.
        EXPECT_EQ(console_of([&, code = code] { lang_scan_source(list, "x.cpp", code, phrase_use::server); }), "");
        EXPECT_EQ(listed(list), phrases) << code;
    }
}

TEST_F(LanguageTools, FindMarkedPhrasesAndWarnOfWhatLooksWrong) {
    phrase_list list;
    const std::string console = console_of([&] {
        lang_scan_source(list, "x.cpp", "\nlang_getf(\"say \\\"hi\\\"\");", phrase_use::server);
        // A single # hides its line but ## does not. A backslash at the line end joins "e" and
        // "f", and an unclosed phrase runs to the end of its line. The last phrase contains a %
        // right after a variable and must not be reported.
        lang_scan_template(
            list, "x.htm",
            "$$a$$$$b\t||c||$$ $$say \"hi\"$$\r\n# $$no$$\n##$$d$$\n$$e\\\nf$$\n$$open\n$$||percent_used||%$$",
            phrase_use::web);
    });
    EXPECT_EQ(listed(list), R"([say \"hi\"][a][b\t||c||][d][ef][open][||percent_used||%])");
    // The same phrase from source and template is one entry carrying the letters of both uses.
    EXPECT_EQ(list.phrases[0].letters, "SW");
    EXPECT_TRUE(contains(console, "Error parsing x.cpp line 2: Wrong format type phrase [lang_getf(")) << console;
    EXPECT_TRUE(contains(console, "Error parsing x.htm line 6: No matching phrase terminator [$$open]"));
    EXPECT_EQ(count_of(console, "Error parsing"), 2);
}

TEST(LanguageVariants, ChangeLettersButNoMarkup) {
    // Variables, tags, directives and escapes must survive, or the changed phrase would no longer
    // work in place of the original.
    EXPECT_EQ(lang_translate("Hello ||name|| <b>here</b> %d items\\n", lang_variant::uppercase),
              "HELLO ||name|| <b>HERE</b> %d ITEMS\\n");
    // Only ASCII letters are doubled; ü and the lone % at the end pass through.
    EXPECT_EQ(lang_translate("Hi %1.1f%% ü %", lang_variant::doubled), "HHii %1.1f%% ü %");
    EXPECT_EQ(lang_translate("amNZ", lang_variant::rot13), "nzAM");
    EXPECT_EQ(lang_translate("Send 2", lang_variant::xxx), "XXXX 2");
    EXPECT_EQ(lang_is_mod("Japanese.txt"), 6);
    EXPECT_EQ(lang_is_mod("Dansk(Danish).txt"), 0);
}

TEST(MachineTranslation, WhatATranslatorWouldDamageIsHiddenAndPutBack) {
    // Variables become numbered markers so that they can be put back after the translator reorders
    // them; marker 3 has no variable and stays. Letter case of markers and tags may change on the
    // way. The & of "&File" is dropped for good, while a lone & is kept. Tag attributes, quote
    // escapes and the number of trailing blanks are taken from the original phrase.
    const struct {
        const char *phrase, *on_page, *translated, *repaired;
    } cases[] = {
        {"||a|| has %d in ||b||", "XXXXX1VVVVV has XXXdXXX in XXXXX2VVVVV",
         "XXXXX2VVVVV: xxxDxxx, XXXXX1VVVVV XXXXX3VVVVV", "||b||: %d, ||a|| XXXXX3VVVVV"},
        {"&File & %s\\n", "File & XXXsXXX<brx>\r\n", "Datei & XXXsXXX<BRX>", "Datei & %s\\n"},
        {"<a href=x>\\\"Go\\\"</a>  ", "<a>\"Go\"</a>  ", "<A>\"Los&quot;</a><a> ", "<a href=x>\\\"Los\\\"</a><a>  "},
        {"a || b", "a || b", "&auml; &#252;&#8364; &lt;&#0;", "ä ü€ <&#0;"},
    };
    // Named entities are looked up in this table, while numeric ones are computed: &#252; is ü.
    // &#0; stays as text, because a zero byte would end a C string.
    const html_code codes[] = {{"&auml;", "ä"}};
    for (const auto& each : cases) {
        EXPECT_EQ(lang_to_html_encode(each.phrase), each.on_page);
        EXPECT_EQ(lang_recording_from_repair(each.phrase, each.translated, codes), each.repaired);
    }
}

TEST_F(LanguageTools, TheBuildCollectsFromEveryKindOfFile) {
    write("src/web/cmd.cpp", R"(lang_get("Late"); lang_get("Everywhere");)");
    write("src/web/deep/page.cpp", R"(lang_get("Early");)");
    write("src/web/table.h", R"(lang_mark("Header");)");
    write("cl/Main.cpp", R"(lang_record("Everywhere");)");
    write("cl/TipsSource.txt", "A tip\r\n\r\n");
    // In this mail text the # does not hide the phrase, as it would in a template.
    write("email/email_password_new.txt", "# $$Mail$$");
    write("tpl/Blue/std_define.txt", "x=$$Everywhere$$");
    write("tplzk/ok.htm", "$$Everywhere$$");
    write("help/a.htm", "$$Everywhere$$");
    write("help/cache/a.htm", "$$Generated$$");
    // Names and help texts are collected, but neither defaults nor lines starting with #.
    write("user_fields.eg", "#x_name Comment\ncity_name Town\ncity_help Where you live\ncity_default Nowhere\n");
    write("group_categories.dat", "5 Movies\n");
    write("sounds/Ping.wav", "");
    write("client_license.txt", "terms");
    // Creates the lang directory, which receives the copy of client_license.txt checked at the
    // end.
    write("lang/keep", "");
    console_of([] { EXPECT_EQ(lang_build(0, true, 0), 0); });

    const std::string english = read("lang_out/English.txt");
    // One entry gathers a letter for each kind of file that uses the phrase. Early comes before
    // Late although it was found in a deeper directory.
    EXPECT_TRUE(contains(english, "once.\n\n\n\nS:Early\n:Early\n\nS:Late\n:Late\n\nSCHWD:Everywhere\n")) << english;
    // "Power Users" and "Rainy Day" stand in none of the files written here; the build adds them
    // itself.
    for (const char* line : {"S:Header", "C:A tip", "S:Mail", "S:Town", "S:Where you live", "S:Movies", "S:Ping.wav",
                             "S:Power Users", "C:Rainy Day", "# There are 1 client template phrases."})
        EXPECT_TRUE(contains(english, "\n" + std::string(line) + "\n")) << line;
    for (const char* unwanted : {"Generated", "Comment", "Nowhere"}) EXPECT_FALSE(contains(english, unwanted));
    EXPECT_TRUE(contains(read("lang_out/Blank.txt"), "\nS:Early\n:\n\n"));
    EXPECT_TRUE(contains(read("lang_out/original/English.txt"), "\nS:Early\n:Early\n"));
    EXPECT_FALSE(file_exists(path("lang_out/Dutch.txt")));
    EXPECT_EQ(read("lang/English.license"), "terms");
}

TEST_F(LanguageTools, OnlyNewPhrasesGoToTheTranslatorAndComeBackInOrder) {
    constexpr int dutch = 10;
    write("src/a.cpp", R"(lang_get("Old\n"); lang_get("Gone");)");
    console_of([] { lang_build(0, true, 0); });
    // Phrases in this copy of the first build count as known, so the next build offers only what
    // b.cpp adds.
    write("lang/EnglishPrevious.txt", read("lang_out/English.txt"));
    write("lang/Dutch.txt", "S:Old\\n\n:Oud\\n\nS:Gone\n:!\n");
    write("src/b.cpp", R"(lang_getf("First of %d new ones"); lang_get("?"); lang_get("Second new one");)");
    console_of([] { lang_build(70, true, 0); });
    // With a limit of 70 the two new phrases land on separate pages. "?" is on neither, as it has
    // nothing to translate, and later stands for itself.
    EXPECT_EQ(read("lang_out/pages/page1.htm"),
              "<html><body>\r\n<p>\r\nFirst of XXXdXXX new ones\r\n<p>\r\n</body></html>\r\n");
    EXPECT_TRUE(contains(read("lang_out/pages/page2.htm"), "<p>\r\nSecond new one\r\n<p>"));
    EXPECT_FALSE(file_exists(path("lang_out/pages/page3.htm")));

    const auto build_dutch = [](int status) {
        return console_of([=] { EXPECT_EQ(lang_build(0, false, dutch), status); });
    };
    write("html_codes.txt", "&eacute;  é\n");
    // Phrases are told apart by the <p> lines alone, so the translator may change the tag's case
    // and wrap a sentence. The wrapped lines are joined with one blank.
    write("lang_temp/Dutch1.out", "<html>\r\n<P>\r\nEerste van \r\n  XXXdXXX\r\n<p>\r\n</html>");
    EXPECT_TRUE(contains(build_dutch(1), "no translation for [Dutch] [Second new one]\n"));
    // The numbered files are read one after the other as a single list, so this one supplies the
    // missing second phrase.
    write("lang_temp/Dutch2.out", "<p>\nTwe&eacute;de\n<p>\n");
    EXPECT_TRUE(contains(build_dutch(0), "OK: Did a complete machine translation for [Dutch]"));
    // Existing translations are kept, including the deliberately empty ":!", and new ones are
    // matched to phrases purely by position.
    EXPECT_TRUE(contains(read("lang_out/Dutch.txt"), "S:Old\\n\n:Oud\\n\n\nS:Gone\n:!\n\nS:First of %d new ones\n"
                                                     ":Eerste van %d\n\nS:?\n:?\n\nS:Second new one\n:Tweéde\n"));
    write("lang_temp/Dutch3.out", "<p>\nTe veel\n<p>\n");
    // Because position is all that links them, a surplus translation makes the build fail.
    EXPECT_TRUE(contains(build_dutch(1), "ERROR: Got too many machine translations for [Dutch]"));
}

TEST_F(LanguageTools, AnUpgradeAddsAndMergesButKeepsEveryTranslation) {
    imsg_set_install(true);  // as the command line does
    // "Twice" is listed twice on purpose: one is matched with the old entry, the other is
    // appended.
    write("new.txt", "# a: b\nSC:Yes\n:Yes\nW:Colour\n:Color\nS:Twice\nS:Twice\nH:New %s\n:Newer %s\n");
    const std::string old = "# mine\r\nWS:Yes\r\n:Ja\r\nW:Colour\r\n:\r\nS:Twice\r\n:Twice\r\nS:Gone\r\n:Weg";
    // Letters are merged (SC and WS give SCW) and line ends unified, but every old translation
    // stays, even for "Gone", which the new list lacks, and for the empty "Colour".
    const std::string kept = "# mine\nSCW:Yes\n:Ja\nW:Colour\n:\nS:Twice\n:Twice\nS:Gone\n:Weg\n"
                             "# The following phrases are new to Parlevo " +
                             std::string(kalto_program_version()) + "\n\nS:Twice\n:Twice\n\nH:New %s\n:Newer %s\n\n";
    write("lang/My.txt", old);
    write("lang/Blank.txt", "");
    write("lang/UPPERCASE.txt", "");
    std::string console = console_of([] { EXPECT_TRUE(lang_upgrade("new.txt", "lang/*.txt", false)); });
    EXPECT_EQ(read("lang/My.txt"), kept);
    EXPECT_TRUE(contains(console, "Appended 2 new entries to lang/My.txt\nThere are still 2 un-translated")) << console;
    // The file's name decides what new entries get: nothing in Blank, capitals in UPPERCASE with
    // %s left intact.
    EXPECT_TRUE(read("lang/Blank.txt").ends_with("H:New %s\n:\n\n"));
    EXPECT_TRUE(read("lang/UPPERCASE.txt").ends_with("H:New %s\n:NEWER %s\n\n"));

    // The last argument lets empty translations be filled from the new file; "Ja" is not touched.
    console = console_of([] { lang_upgrade("new.txt", "lang/My.txt", true); });
    EXPECT_TRUE(contains(read("lang/My.txt"), ":Ja\nW:Colour\n:Color\n"));
    EXPECT_TRUE(contains(console, "Replaced 1 un-translated entries")) << console;

    write("lang/My.txt", old);
    ASSERT_EQ(mkdir(path("lang/My.txt.new").c_str(), 0700), 0);  // so that it cannot be written
    console = console_of([] {
        // The new text goes to a separate file first, so a failed write leaves the old one
        // unchanged.
        EXPECT_FALSE(lang_upgrade("new.txt", "lang/My.txt", false));
        EXPECT_FALSE(lang_upgrade("missing.txt", "lang/My.txt", false));
    });
    EXPECT_TRUE(contains(console, "Can't upgrade lang/My.txt (can't write to lang/My.txt.new)")) << console;
    EXPECT_EQ(read("lang/My.txt"), old);
}

TEST(LanguageCommands, UpgradingTwiceAppendsOnce) {
    const test_server site;
    const std::string old = "S:Hello\n:Hallo\n";
    site.write("lang/My.txt", old);
    site.write("new.txt", "S:Hello\n:Hello\nS:Bye\n:Bye\n");
    const std::vector<std::string> upgrade = {"-lang_upgrade", site.path("lang/My.txt"), site.path("new.txt")};
    const std::string upgraded =
        old + "# The following phrases are new to Parlevo " + kalto_program_version() + "\n\nS:Bye\n:Bye\n\n";

    EXPECT_EQ(site.tool(upgrade).status, 0);
    EXPECT_EQ(site.read("lang/My.txt"), upgraded);
    // The text from before the upgrade is kept beside the file.
    EXPECT_EQ(site.read("lang/My.txt.old"), old);
    // The second run finds every phrase present, so not even the heading is added again.
    EXPECT_TRUE(contains(site.tool(upgrade).output, "Appended 0 new entries"));
    EXPECT_EQ(site.tool({"-lang_upgrade", site.path("lang/My.txt"), site.path("missing.txt")}).status, 1);
    EXPECT_EQ(site.read("lang/My.txt"), upgraded);
}

TEST(LanguageCommands, ThePhrasesScriptFollowsTheSourcesAndKeepsTranslations) {
    const scratch_dir tree;
    write_file(tree / "src/a.cpp", R"(lang_get("Kept: a\\b"); lang_get("New");)");
    write_file(tree / "data/lang/My.dat", "");
    write_file(tree / "data/lang/My.txt", "replace_word a b\nW:Gone\n:Weg\nW:Kept: a\\\\b\n:Bleibt: a\\\\b\n");
    // Run from a copy inside the tree, the script works on the tree's own src and data.
    write_file(tree / "tools/phrases.sh", read_file(source_path("tools/phrases.sh")));
    const std::vector<std::string> command = {"/bin/sh", tree / "tools/phrases.sh", program_path("parlevosvr")};

    const run_result result = run(command);
    ASSERT_EQ(result.status, 0) << result.output;
    const std::string mine = read_file(tree / "data/lang/My.txt");
    // "Kept" now has the letter of its present use, S instead of W. Unlike lang_upgrade, the
    // script drops phrases no source uses, and it keeps the replace_word line at the top.
    EXPECT_TRUE(contains(mine, "\nreplace_word a b\n\nS:Kept: a\\\\b\n:Bleibt: a\\\\b\n\nS:New\n:\n")) << mine;
    EXPECT_FALSE(contains(mine, "Gone"));
    EXPECT_TRUE(contains(read_file(tree / "data/lang/English.txt"), "S:New\n:New\n"));
    EXPECT_TRUE(contains(result.output, "My: New\n") && !contains(result.output, "My: Kept")) << result.output;
    // A second run with unchanged sources must not alter the file.
    run(command);
    EXPECT_EQ(read_file(tree / "data/lang/My.txt"), mine);
}

}  // namespace
