/*
 * Checks how a sound's name is found, listed and packed for each language. The fixture sets up a
 * site with two languages and three sounds, and calls lang_init_do() before sounds_init(). Each
 * sound file holds its own name, so its content tells which file a translated name led to.
 */
#include "web/sounds.h"

#include <unistd.h>

#include <gtest/gtest.h>

#include "admin/unpile.h"
#include "shell/shell.h"
#include "support/data_dir.h"
#include "web/lang.h"

namespace {

class Sounds : public testing::Test {
protected:
    void SetUp() override {
        write_file(site / "lang/English.txt", "");
        write_file(site / "lang/Test.txt",
                   "S:Bell.wav\n:Glocke.wav\nS:Default.wav\n:Standard.wav\nS:Horn.wav\n:Bell.wav\n");
        lang_init_do("English,Test");
        for (const char* name : {"Horn.wav", "Default.wav", "Bell.wav", "notes.txt"}) write_file(file(name), name);
        sounds_init();
    }
    std::string file(const std::string& name) const { return site / ("sounds/" + name); }

    const data_dir site;
};

}  // namespace

// In Test, "Bell.wav" is the translation of Horn.wav, so it means another file than in English.
// "Glocke.wav" is found from English too, and unknown names or paths with ".." give the default.
TEST_F(Sounds, ANameIsLookedForInTheCurrentLanguageFirst) {
    const struct {
        int language;
        const char *name, *file;
    } cases[] = {
        {0, "sounds/bell.WAV", "Bell.wav"},        {1, "sounds/Bell.wav", "Horn.wav"}, {0, "Glocke.wav", "Bell.wav"},
        {0, "sounds/unknown.wav", "Default.wav"},  {0, "sounds/Test.dat", "Test.dat"}, {0, "users.dat", "users.dat"},
        {0, "sounds/../users.dat", "Default.wav"},
    };
    for (const auto& c : cases) {
        lang_set_num(c.language);
        EXPECT_EQ(sound_real_name(c.name), file(c.file)) << c.name;
    }
}

// The names stand in the order of their files: Bell, Default, Horn. Later 102 sounds are there,
// but the list ends at 99, and its first entry replaces the deleted default.
TEST_F(Sounds, TheListAndItsDefaultFollowTheDirectoryAtEachRebuild) {
    lang_set_num(1);
    EXPECT_TRUE(std::ranges::equal(sounds_options(), std::array{"Glocke.wav", "Standard.wav", "Bell.wav"}));
    EXPECT_EQ(sounds_default(), "Standard.wav");

    unlink(file("Default.wav").c_str());
    for (int i = 0; i < 100; i++) write_file(file("x" + std::to_string(i) + ".wav"), "x");
    sounds_init();
    EXPECT_EQ(sounds_default(), "Glocke.wav");
    EXPECT_EQ(sounds_options().size(), 99u);

    sounds_free();
    EXPECT_EQ(sounds_default(), "");
    EXPECT_EQ(sound_real_name("Bell.wav"), file("Default.wav"));
}

TEST_F(Sounds, EachLanguageGetsAPileUnderItsOwnNames) {
    ASSERT_TRUE(sounds_build());
    ASSERT_TRUE(unpile(file("Test.dat"), site / "out/"));
    EXPECT_EQ(read_file(site / "out/Glocke.wav"), "Bell.wav");
    EXPECT_EQ(read_file(site / "out/Bell.wav"), "Horn.wav");
    EXPECT_TRUE(file_exists(file("English.dat")));
}
