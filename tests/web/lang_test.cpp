/*
 * Runs language files through loading, lookup, formatting and the choice of language and template
 * set. Most tests write the files into the scratch directory, load them with lang_init_do and then
 * query whichever language is current. Settings that affect parsing have to be in place before the
 * load, because changing them does not reparse a language. Language, template set and the user's
 * time offset are process-wide, so a test that moves one affects the calls after it.
 */
#include "web/lang.h"

#include <sys/stat.h>

#include "base/lib_time.h"
#include "lang_site.h"
#include "web/lang_date.h"
#include "web/lang_tools.h"
#include "web/lang_words.h"
#include "web/tpl_list.h"

namespace {

using Languages = lang_site;

// Going through a time stamp and back fills in the weekday, which the date texts print. The month
// counts from 1 here, unlike tm_mon.
tm at(int year, int month, int day, int hour = 0, int minute = 0, int second = 0) {
    return lib_localtime(lib_make_time2(year, month, day, hour, minute, second));
}

TEST_F(Languages, PhraseFileIsReadLineByLineAndEveryFaultIsNamed) {
    const std::string console = load_test_language("# comment\r\n"
                                                   "SW:Hello\r\n:Hallo\r\n"
                                                   ":orphan\n"
                                                   "S:Hello\n:second\n"
                                                   "S:forgotten\n"
                                                   "S:a\\n\\\"b\\\"\n            \n:x\\t\\\\\\q\\\n"
                                                   "S:gone\n:!\n"
                                                   "S:same\n:same\n"
                                                   "S:later\n:\n"
                                                   "##x\n"
                                                   "             \n"
                                                   "Ss:lower\n"
                                                   "S:last");
    EXPECT_STREQ(lang_get("Hello"), "Hallo");
    // Lookup is case-sensitive, and a phrase without an entry comes back as it was given.
    EXPECT_STREQ(lang_get("hello"), "hello");
    // Known escapes are resolved in both phrase and translation. An unknown one such as \q keeps
    // its backslash, and so does a backslash that ends the line.
    EXPECT_STREQ(lang_get("a\n\"b\""), "x\t\\\\q\\");
    // ":!" asks for an empty text, whereas a bare ":" means not yet translated and falls back to
    // the phrase.
    EXPECT_STREQ(lang_get("gone"), "");
    EXPECT_STREQ(lang_get("later"), "later");
    // A translation equal to its phrase is not stored, since the fallback gives the same text.
    EXPECT_EQ(xxlang_get_if_exists(1, "same"), nullptr);
    for (const char* report :
         {"line 4, translation text has no text to translate from - ignoring [orphan]",
          "line 6, translation text encountered a second time - ignoring [Hello]",
          "line 8, no translation found for [forgotten]", "line 17, invalid line (ignoring) [#x]",
          "line 18, invalid line", "line 19, invalid line (ignoring) [s:lower]", "5 errors found in"})
        EXPECT_TRUE(contains(console, report)) << report << "\n" << console;
    EXPECT_EQ(count_of(console, "WARNING"), 7) << console;
}

// Two guards are tested. With lang_errors on, loading drops a translation whose directives do not
// fit; lang_getf compares them again at lookup, whatever the setting. "%5s übrig" for "%5d left"
// passes the first but not the second, which would otherwise let printf read an int as a pointer.
// Dropping all directives, as "Dateien" does, is harmless because printf ignores surplus
// arguments.
TEST_F(Languages, ATranslationNeverMakesPrintfReadOtherArguments) {
    struct {
        std::string phrase, translation;
        bool passes_check, is_used_as_format;
    } cases[] = {
        {"%d of %s", "%d von %s", true, true},      {"%d of %s", "%s hat %d", false, false},
        {"%d of %s", "%d", false, false},           {"%d files", "Dateien", true, true},
        {"%d%% done", "%d%% fertig", true, true},   {"%5d left", "%5s übrig", true, false},
        {"100% sure", "100%n sicher", true, false}, {"%ld bytes", "%ls Bytes", true, false},
        {"plain", "%s%s%s", false, false},
    };
    for (const bool checking : {true, false}) {
        set(checking ? "lang_errors true" : "lang_errors false");
        for (const auto& each : cases) {
            SCOPED_TRACE(each.translation);
            load_test_language("S:" + each.phrase + "\n:" + each.translation);
            // With checking off, lang_get hands out even a mismatched translation, so its result
            // must not serve as a format.
            EXPECT_EQ(lang_get(each.phrase.c_str()), each.passes_check || !checking ? each.translation : each.phrase);
            EXPECT_EQ(lang_getf(each.phrase.c_str()), each.is_used_as_format ? each.translation : each.phrase);
        }
    }
}

// Two changes are reported but only one counts as an error. With lang_warnings off the console
// stays empty, although lang_errors is still on.
TEST_F(Languages, ChangedDirectivesAreReportedOnlyWithWarningsOn) {
    const char* phrases = "S:%d a\n:%s a\nS:%d b\n:b\n";
    set("lang_errors true\nlang_warnings true");
    const std::string console = load_test_language(phrases);
    EXPECT_TRUE(contains(console, "\"%d a\" to \"%s a\" changes the number or characters following % signs"))
        << console;
    EXPECT_TRUE(contains(console, "\"%d b\" to \"b\" removes all % signs."));
    EXPECT_TRUE(contains(console, "1 errors found"));
    set("lang_errors true\nlang_warnings false");
    EXPECT_EQ(load_test_language(phrases), "");
}

TEST_F(Languages, FormattingTranslatesFirstAndCutsBetweenCharacters) {
    load_test_language("S:Hi %s\n:Tag %s\n");
    EXPECT_EQ(lang_stringf("Hi %s", "Jo"), "Tag Jo");
    char buffer[20];
    lang_nsprintf(buffer, sizeof buffer - 1, "Hi %s", "Jo");
    EXPECT_STREQ(buffer, "Tag Jo");
    // The result is limited to 4999 bytes.
    EXPECT_EQ(lang_stringf("Hi %s", std::string(6000, 'x').c_str()).size(), 4999u);
    // 3 + 4995 bytes leave room for one more, but ü takes two in UTF-8. It is dropped whole, which
    // gives 4998 and not half a character.
    EXPECT_EQ(lang_stringf("Hi %sü", std::string(4995, 'x').c_str()).size(), 4998u);

    // This switch only bypasses the translations: the entry of language 1 is still there, as the
    // direct lookup shows.
    lang_set_english(true);
    EXPECT_EQ(lang_stringf("Hi %s", "Jo"), "Hi Jo");
    EXPECT_NE(xxlang_get_if_exists(1, "Hi %s"), nullptr);
    lang_set_english(false);
    lang_set_default();
    // The default language is current now, so "Tag %s" can match only through the translation of
    // another loaded language. Case counts here too.
    EXPECT_TRUE(lang_match_any("Tag %s", "Hi %s"));
    EXPECT_TRUE(lang_match_any("Hi %s", "Hi %s"));
    EXPECT_FALSE(lang_match_any("tag %s", "Hi %s"));
}

TEST_F(Languages, AreChosenByNameThenByThreeLetters) {
    // The empty name is skipped and blanks are trimmed, which gives English 0, Deutsch(German) 1,
    // Deutsch 2 and Xy 3.
    console_of([] { lang_init_do("English,, Deutsch(German) , Deutsch,Xy"); });
    // A whole name wins over three letters: "DEUTSCH" finds 2 although 1 begins alike, while
    // "deutlich" gets only as far as "deu" and takes the first, 1. "Xyz" does not find the shorter
    // "Xy".
    const std::pair<const char*, int> cases[] = {{"DEUTSCH", 2}, {"deutlich", 1}, {"xY", 3},
                                                 {"De", -1},     {"Xyz", -1},     {"", -1}};
    for (const auto& [name, number] : cases) {
        // Starting from 3 shows that a failed lang_set does not keep the old language but goes to
        // 0.
        lang_set_num(3);
        EXPECT_EQ(lang_set(name), number >= 0) << name;
        EXPECT_EQ(lang_current_num(), std::max(number, 0)) << name;
    }
    EXPECT_EQ(lang_match("ENGLISH"), "ENGLISH");
    EXPECT_EQ(lang_match("deu"), "Deutsch(German)");
    EXPECT_EQ(lang_match("French"), std::nullopt);
    // lang_get_num does not try three letters, unlike lang_match just above, and answers 0 when it
    // finds nothing.
    EXPECT_EQ(lang_get_num("deu"), 0);
    // Numbers outside the list are moved to its nearest end.
    EXPECT_EQ(lang_name(99), "Xy");
    EXPECT_EQ(lang_name(-1), "English");

    // Seventeen names are given and fifteen are kept.
    console_of([] { lang_init_do("a,b,c,d,e,f,g,h,i,j,k,l,m,n,o,p,q"); });
    EXPECT_EQ(lang_num_languages(), 15);
    EXPECT_TRUE(contains(console_of([] { lang_init_do(""); }), "defaulting to English"));
    EXPECT_EQ(lang_language_list(), std::vector<std::string>{"English"});
}

TEST_F(Languages, ScopesNestWhileRevertRemembersOneLevel) {
    set("tpl_sets Standard,Blue");
    console_of([] { lang_init_do("A,B,C"); });
    lang_set_num(1);
    lang_tpl_set_num(1);
    // 99 is brought down to the last language, C. Changing the language also puts the template set
    // back to the first, Standard.
    lang_set_num(99);
    EXPECT_EQ(lang_current() + lang_get_tpl_name(), "CStandard");
    {
        const lang_scope outer("A");
        std::string visited;
        // The callback answers true only for language 0, yet A, B and C are all visited: a true
        // answer decides the result without ending the walk. Afterwards the language of the scope
        // is current again.
        EXPECT_TRUE(lang_for_each2([&](int language) { return visited += lang_current(), language == 0; }));
        EXPECT_EQ(visited + lang_current(), "ABCA");
    }
    EXPECT_EQ(lang_current(), "C");
    // Neither the scope nor the walk has touched what lang_revert remembers, so it goes back to
    // before lang_set_num(99), template set included.
    lang_revert();
    EXPECT_EQ(lang_current() + lang_get_tpl_name(), "BBlue");

    {
        // On leaving, the scope wants language 1 and set Blue back, but by then only A is loaded
        // and tpl_sets is gone. The saved numbers must be fitted to the new lists.
        const lang_scope across_reload(0);
        set("");
        console_of([] { lang_init_do("A"); });
    }
    EXPECT_EQ(lang_current() + lang_get_tpl_name(), "AStandard");
}

TEST_F(Languages, EachTemplateSetHasItsOwnDefinitions) {
    write("tpl/std_define.txt", "look=plain\ntitle=||program_name||\n");
    write("tpl/Blue/define.txt", "look=blue\n");
    write("tpl/Test/Green/define.txt", "look=grün\n");
    set("tpl_sets Blue");
    // The second tpl_sets line replaces the first, so "Old" is unknown later on. These sets apply
    // to Test only; English keeps the site's setting, Blue.
    load_test_language("S:Parlevo\n:Plauder\n", "tpl_sets Old\ntpl_sets Standard,Blue,Green\n");
    // The set stays selected after the call. The lang_tpl_set below relies on that: it writes into
    // Green, the last one asked for.
    const auto value_in = [](const char* set, const char* name) {
        lang_set_tpl_name(set);
        const std::string* value = tpl_list_get(lang_tpl_std_vars(), name);
        return value ? *value : "(none)";
    };
    EXPECT_EQ(value_in("blue", "u_look"), "blue");
    EXPECT_EQ(value_in("Green", "u_look"), "grün");
    // Green defines no title of its own, so the one from std_define.txt applies. The program name
    // in it is then translated by the phrase "Parlevo".
    EXPECT_EQ(value_in("Green", "u_title"), "Plauder");
    lang_tpl_set("size", "5");
    EXPECT_EQ(value_in("Blue", "size"), "(none)");
    EXPECT_EQ(value_in("Green", "size"), "5");
    // As with languages, an unknown name fails and selects the first set.
    EXPECT_FALSE(lang_set_tpl_name("Old"));
    EXPECT_EQ(lang_get_tpl_name(), "Standard");
    EXPECT_EQ(lang_get_tpl_name_num(7), "Green");
    lang_set_default();
    EXPECT_EQ(lang_tpl_list(), std::vector<std::string>{"Blue"});
}

TEST_F(Languages, ClientFileGetsANewVersionOnlyWhenItsLinesChange) {
    load_test_language("SC:Hello\n:Hallo: a|b\nS:Bye\n:Tschüs\n");
    const std::string first = read("lang/Test.cl");
    // Only phrases marked C reach the client file, so Bye is absent. Colon and bar are written as
    // \c and \b there, since a bare colon separates phrase from translation.
    EXPECT_EQ(first.substr(first.find("xlt_name")), "xlt_name Test\nxlt_version 1\nxlt time_sep:\\c\nxlt time_am:am\n"
                                                    "xlt time_pm:pm\nxlt Hello:Hallo\\c a\\bb\n");
    // Each load is compared with the file the previous one left. The first row changes only a
    // server phrase, so version 1 stays; adding, altering or removing a client phrase, or another
    // time format, raises it by one.
    const std::tuple<const char*, const char*, int> loads[] = {
        {"C:Hello\n:Hallo: a|b\nS:Bye\n:Ade\n", "", 1}, {"C:Hello\n:Hallo\n", "", 2},
        {"C:Hello\n:Hallo\nC:Bye\n:Ade\n", "", 3},      {"C:Hello\n:Hallo\n", "", 4},
        {"C:Hello\n:Hallo\n", "time_format .", 5},
    };
    for (const auto& [phrases, data, version] : loads) {
        load_test_language(phrases, data);
        EXPECT_EQ(lang_current_client_version(), version);
    }
    const std::string last = read("lang/Test.cl");
    EXPECT_TRUE(last.ends_with("xlt_version 5\nxlt time_sep:.\nxlt time_24:true\nxlt Hello:Hallo\n")) << last;

    ASSERT_EQ(mkdir(path("lang/Test.clnew").c_str(), 0700), 0);  // so that it cannot be written
    EXPECT_TRUE(contains(load_test_language("C:Hello\n:Moin\n"), "Can't write to"));
    EXPECT_EQ(read("lang/Test.cl"), last);
    // Version 0 goes with the failed write. The old file is left whole, and the new translation is
    // still in use on the server.
    EXPECT_EQ(lang_current_client_version(), 0);
    EXPECT_STREQ(lang_get("Hello"), "Moin");
}

TEST_F(Languages, LicenceIsTheLanguagesOwnTheOriginalOrBlank) {
    // Creates the work directory, where blank.txt has to go.
    write("work/keep", "");
    set("show_client_license_agreement true");
    load_test_language("");
    EXPECT_EQ(lang_current_cl_license_file(), path("lang/original/English.license"));
    write("lang/Test.license", "terms");
    // The choice is made at each call, so a licence written after loading is found without a
    // reload.
    EXPECT_EQ(lang_current_cl_license_file(), path("lang/Test.license"));
    set("show_client_license_agreement false");
    EXPECT_EQ(lang_current_cl_license_file(), path("work/blank.txt"));
    EXPECT_TRUE(file_exists(path("work/blank.txt")));
}

TEST_F(Languages, DatesAndTimesFollowTheLanguage) {
    set("timezone_add false\ntime_show_seconds false");
    load_test_language("S:Mar\n:März\n",
                       "date_format w., d. m y\r\nweekdays So Mo Di\nmonths Jänner F M\ntime_format .");
    // The one-letter "M" is not taken as a month name, so March falls back to the English "Mar",
    // which the phrase file turns into "März". The zone text is dropped because timezone_add is
    // false.
    EXPECT_EQ(lang_datetime_string(at(2002, 3, 5, 9, 5), " +0100"), "Di., 5. März 2002 09.05");
    // Saturday and April lie beyond the names given in the data file, so the English ones are
    // used.
    EXPECT_EQ(lang_date_string(at(2002, 4, 6), true), "Sat., 6. Apr 2002");
    EXPECT_EQ(lang_month_name(0) + lang_month_name(13), "JännerDec");
    // With a weekday or month out of range, the letter of the format stays in place.
    // lang_month_name differs: it moves 13 to December.
    EXPECT_EQ(lang_date_string({.tm_mday = 1, .tm_mon = 12, .tm_year = 100, .tm_wday = -1}, true), "w., 1. m 2000");

    lang_set_default();
    EXPECT_EQ(lang_date_string(at(2002, 3, 5), false), "Mar 5 2002");
    // The hour after midnight and the hour after noon are both written as 12.
    EXPECT_EQ(lang_time_string(at(2002, 3, 5, 0, 5)), "12:05 am");
    EXPECT_EQ(lang_time_string(at(2002, 3, 5, 12, 0)), "12:00 pm");
    EXPECT_EQ(lang_covert_datetime("5 Mar 2002 13:07:09"), "Tue, Mar 5 2002 1:07 pm");
    set("timezone_add true\ntime_show_seconds true");
    EXPECT_EQ(lang_datetime_string(at(2002, 3, 5, 13, 7, 9), " +0100"), "Tue, Mar 5 2002 1:07:09 pm +0100");
}

TEST_F(Languages, NeighbouringDaysHaveNames) {
    // Days are counted only within one year, here across a leap day. Dates in different years give
    // 10 or -10 however close they are, as December 31 and January 1 show.
    EXPECT_EQ(lib_day_dif(at(2004, 2, 28), at(2004, 3, 1)), 2);
    EXPECT_EQ(lib_day_dif(at(2003, 3, 1), at(2003, 2, 28)), -1);
    EXPECT_EQ(lib_day_dif(at(2003, 3, 1), at(2004, 3, 1)), 10);
    EXPECT_EQ(lib_day_dif(at(2004, 1, 1), at(2003, 12, 31)), -10);

    load_test_language("S:Today\n:Heute\n");
    // The year must be the real one, and mid-June keeps all compared days inside it, since
    // neighbours are not recognised across New Year.
    const tm now = lib_localtime(time_now());
    const int year = now.tm_year + 1900;
    lib_set_time_offset(lib_make_time2(year, 6, 15, 12, 0, 0) - time_now());  // the user's today, far from midnight
    EXPECT_EQ(lang_date_string_short(at(year, 6, 15)), "Heute");
    EXPECT_EQ(lang_date_string_short(at(year, 6, 14)), "Yesterday");
    EXPECT_EQ(lang_date_string_short(at(year, 6, 16)), "Tomorrow");
    EXPECT_EQ(lang_date_string_short(at(year, 6, 17)), "Jun 17 " + std::to_string(year));
    // The offset outlives the test and would shift the dates of later ones in this process.
    lib_set_time_offset(0);
}

TEST(WordRules, ReplaceWholeWordsOutsideVariables) {
    word_rules rules;
    // The first four rules are accepted; the rest lack a word, a replacement or a closing quote.
    // With "Blue" and the one good setting below that makes the six expected.
    for (const char* rule : {"friends contacts", "keep keep", "\"chat room\" the lounge", "&File &Datei", "lonely",
                             "empty ", " x", "\"open x"})
        replace_word_add(rules, rule, false);
    // The flag makes a rule case-sensitive, so "blue" is left alone further down.
    replace_word_add(rules, "Blue Azure", true);
    // Both sides need quotes and text, with no blanks around the arrow.
    for (const char* value : {"x \"group\"->\"forum\" y", "\"\"->\"x\"", "\"a\" -> \"b\"", "\"a\"->\"b"})
        replace_word_add_setting(rules, value);
    EXPECT_EQ(rules.size(), 6u);
    // A capital first letter is carried over, but not full capitals: FRIENDS becomes Contacts. An
    // underscore or a leading & makes it a different word. Bars are paired from the left, so in
    // the fourth case the last pair opens a variable that nothing closes, and the word after it
    // stays.
    const std::pair<const char*, const char*> cases[] = {
        {"Your friends", "Your contacts"},
        {"Friends, FRIENDS", "Contacts, Contacts"},
        {"myfriends friendship &friends friends_of_all no_friends",
         "myfriends friendship &friends friends_of_all no_friends"},
        {"||friends|| friends||a||friends|| friends", "||friends|| contacts||a||contacts|| friends"},
        {"Blue blue KEEP", "Azure blue KEEP"},
        {"Chat room/group &file", "The lounge/forum &Datei"},
    };
    for (const auto& [text, replaced] : cases) EXPECT_EQ(replace_word_check(rules, text), replaced);
}

// "group of" replaced by itself shields that phrase from the later "group" rule, so the order of
// the settings matters.
TEST_F(Languages, AHelpPageUsesTheSitesWords) {
    set("english_replace_words \"friends\"->\"contacts\"\nenglish_replace_words \"group of\"->\"group of\"\n"
        "english_replace_words \"group\"->\"forum\"");
    EXPECT_EQ(site_words("<a href=\"friends.htm\">Friends</a> in a group; ||friends|| friends_of_all log/group.log"),
              "<a href=\"friends.htm\">Contacts</a> in a forum; ||friends|| friends_of_all log/group.log");
    // A piece of a page may begin or end inside a tag. Text before a lone ">" or after a lone "<"
    // counts as markup and stays.
    EXPECT_EQ(site_words("friends\">A group of friends <friends"), "friends\">A group of contacts <friends");
}

TEST_F(Languages, WordRulesReachOnlyLaterTranslationsOfTheirOwnLanguage) {
    set("english_replace_words \"friends\"->\"contacts\"");
    // replace_word affects only lines below it, so "a room" keeps its room. The next phrase gets
    // both this rule and the site's setting.
    write("lang/English.txt", "S:a room\n:a room\nreplace_word room hall\nS:friends room\n:friends room\n");
    write("lang/Other.txt", "S:x\n:friends room\n");
    console_of([] { lang_init_do("English,Other"); });
    EXPECT_STREQ(lang_get("a room"), "a room");
    EXPECT_STREQ(lang_get("friends room"), "contacts hall");
    EXPECT_EQ(xxlang_get(1, "x"), "friends room");
}

TEST_F(Languages, TheTestToolPassesWhatWeShipAndFindsAFault) {
    set("lang_errors true\nlang_warnings true");
    write("lang/Bad.txt", "nonsense\n");
    EXPECT_TRUE(contains(console_of([] { EXPECT_FALSE(lang_test_all()); }), "1 errors found in lang/Bad.txt"));
    // Testing a language leaves no client file behind, unlike loading it.
    EXPECT_FALSE(file_exists(path("lang/Bad.cl")));

    // From here "lang/" means the shipped data. The next fixture's SetUp changes into its own
    // directory again.
    ASSERT_EQ(chdir(source_path("data").c_str()), 0);
    const std::string console = console_of([] { EXPECT_TRUE(lang_test_all()); });
    for (const std::string name : {"English", "Español(Spanish)", "Deutsch(German)"})
        EXPECT_TRUE(contains(console, "No errors found in lang/" + name + ".txt")) << console;
    EXPECT_FALSE(contains(console, "WARNING") || contains(console, "Blank")) << console;
}

}  // namespace
