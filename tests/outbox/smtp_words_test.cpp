/*
 * Checks which subjects count as a wish to leave, which headers mark loops and programs, and how
 * the footer is written and recognised. The tests work through shared state: settings and
 * languages are loaded first, and smtp_reload then takes them over, so it has to follow each
 * change and precede the questions. The last test frees its languages itself, as there is no
 * fixture to do it.
 */
#include "outbox/smtp_words.h"

#include <gtest/gtest.h>

#include "support/data_dir.h"
#include "web/lang.h"

TEST(SmtpWords, OnlyTheWordItselfUnsubscribes) {
    const data_dir dir;
    smtp_reload();
    for (const char* text : {"unsubscribe", "Re: REMOVE", "re:remove"}) EXPECT_TRUE(smtp_is_remove_line(text)) << text;
    for (const char* text : {"Fwd: remove", " remove", "re:  remove", "remove please", "re:", ""})
        EXPECT_FALSE(smtp_is_remove_line(text)) << text;

    std::string words;
    // Of these 60 words the first 50 count, so w50 works and w51 does not. A list in the settings
    // replaces the usual words, so "remove" no longer works.
    for (int n = 1; n <= 60; n++) words += "w" + std::to_string(n) + ",";
    dir.load("unsubscribe_words " + words);
    smtp_reload();
    EXPECT_TRUE(smtp_is_remove_line("w50"));
    EXPECT_FALSE(smtp_is_remove_line("w51") || smtp_is_remove_line("remove"));
}

TEST(SmtpWords, HeadersGiveAwayLoopsAndPrograms) {
    const data_dir dir;
    smtp_reload();
    const struct {
        const char *name, *value;
        smtp_header_flags flags;
    } cases[] = {
        {"x-parlevo-count", "2", {.loop_count = 2}},
        {"X-Autoresponse-Mode", "on", {.auto_responder = true}},
        {"Auto-submitted", "auto-replied (vacation)", {.auto_responder = true}},
        {"Auto-Submitted", "auto-generated", {}},
        {"Subject", "autoresponse", {}},
        {"Return-Path", "<>", {.empty_return_address = true}},
        {"Reply-To", "", {.empty_return_address = true}},
        {"From", "<a@x>", {}},
        {"To", "", {}},
    };
    for (const auto& [name, value, expected] : cases) {
        // Fresh flags for each header, so that one set by an earlier case cannot pass for the
        // result of this one.
        smtp_header_flags flags;
        smtp_post_header_check(flags, name, value);
        EXPECT_EQ(flags.loop_count, expected.loop_count) << name;
        EXPECT_EQ(flags.auto_responder, expected.auto_responder) << name;
        EXPECT_EQ(flags.empty_return_address, expected.empty_return_address) << name;
    }
}

TEST(SmtpWords, TheFooterIsKnownAgainInEveryLanguageWhileThereIsOne) {
    const data_dir dir("smtp_listen true\n");
    const std::string dashes(17, '-');
    const std::string english = "To unsubscribe from this discussion, reply to this email with the subject ";
    write_file(dir / "lang/Test.txt",
               "S:\\n" + dashes + "\\n" + english + "%s\\n\n:\\n" + dashes + "\\nAbmelden mit %s\\n\n");
    for (const char* name : {"English.txt", "English.dat", "Test.dat"}) write_file(dir / "lang/" + name, "");
    lang_init_do("English,Test");
    smtp_reload();

    EXPECT_EQ(smtp_send_footer(), "\n" + dashes + "\n" + english + "remove\n");
    // One quote mark before the line is allowed, with or without a blank after it, but not two.
    EXPECT_TRUE(is_smtp_footer_line1("> " + dashes));
    EXPECT_FALSE(is_smtp_footer_line1("> > " + dashes));
    EXPECT_TRUE(is_smtp_footer_line2(english + "remove") && is_smtp_footer_line2(">Abmelden mit remove"));
    EXPECT_FALSE(is_smtp_footer_line2(dashes));
    EXPECT_EQ(lang_current(), "English");

    // Each of the three settings is enough to switch the footer off. The empty line is tried as
    // well, because an empty footer must not match it.
    for (const char* settings : {"smtp_listen false", "smtp_listen true\nmember_email_footer false",
                                 "smtp_listen true\nunsubscribe_words ,"}) {
        dir.load(settings);
        smtp_reload();
        EXPECT_EQ(smtp_send_footer(), "") << settings;
        for (const std::string& line : {dashes, english + "remove", std::string()})
            EXPECT_FALSE(is_smtp_footer_line1(line) || is_smtp_footer_line2(line)) << settings;
    }
    lang_free();
}
