/*
 * Checks the console prompts by pointing stdin at a file of typed lines, which successive
 * questions use up until type() is called again.
 */
#include <gtest/gtest.h>

#include "admin/install_prompt.h"
#include "support/scratch.h"

namespace {

class Prompt : public testing::Test {
protected:
    void type(const std::string& text) {
        write_file(dir / "typed", text);
        ASSERT_TRUE(freopen((dir / "typed").c_str(), "r", stdin));
    }

    scratch_dir dir;
};

}  // namespace

TEST_F(Prompt, TakesTheAnswerOrTheDefaultAndHelpsOnRequest) {
    // Only 99 of the 150 letters are kept, and the rest of their line must not answer the next
    // question. The last prompt meets the end of input and gives its default.
    type("?\n" + std::string(150, 'a') + "\n\"?\"\n\n\n");
    testing::internal::CaptureStdout();
    EXPECT_EQ(prompt("here", "Where", ""), std::string(99, 'a'));
    EXPECT_EQ(prompt("", "Who", "Your name."), "");
    EXPECT_EQ(prompt({}, "Sure", ""), "yes");
    EXPECT_EQ(prompt("end", "At the", ""), "end");
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Where [here]?Sorry - there is no additional help available for this question.\nWhere [here]?"
              "Who []?\nYour name.\nWho []?SureAt the [end]?");

    type("x\n");
    // A prompt that returned would reach abort(), so x has to end the process inside it.
    EXPECT_EXIT((prompt("a", "Go on", ""), abort()), testing::ExitedWithCode(0), "");
}

TEST_F(Prompt, YesOrNo) {
    // The strict question skips Yep, x and ok until it reads a yes or no; the lenient one takes ok
    // as no.
    const struct {
        const char* typed;
        bool default_yes, lenient, strict;
    } cases[] = {
        {"\nYES\n", true, true, true},  {"\nno\n", false, false, false}, {"Yep\nx\nNo\nyes\n", false, true, false},
        {"ok\nyes", true, false, true}, {"", true, true, false},
    };
    for (const auto& each : cases) {
        type(each.typed);
        EXPECT_EQ(prompt_yes_no("Q", each.default_yes, ""), each.lenient) << each.typed;
        type(each.typed);
        EXPECT_EQ(prompt_yes("Q"), each.strict) << each.typed;
    }
}
