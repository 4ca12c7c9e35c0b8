#include <gtest/gtest.h>

#include "support/process.h"

TEST(Parlevodns, AnswersEveryQuestionInOrderAndEndsWithItsInput) {
    // The names need no name server; those that the hosts file gives take longer than the numbers.
    std::string questions = "2 no..name\r\nnonsense\n3 ::1\n4 \n", expected = "2 \n3 \n4 \n";
    for (int i = 5; i < 45; i++) {
        std::string number = std::to_string(i);
        questions += number + (i % 2 ? " localhost\n" : " 10.0.0." + number + "\n");
        expected += number + (i % 2 ? " 127.0.0.1\n" : " 10.0.0." + number + "\n");
    }
    run_result result = run({program_path("parlevodns")}, questions);
    EXPECT_EQ(result.output, expected);
    EXPECT_EQ(result.status, 0);
}

TEST(Parlevodns, StopsWhenToldTo) {
    for (const char* order : {"exit\n", "3 quit\n"})
        EXPECT_EQ(run({program_path("parlevodns")}, "2 10.0.0.1\n" + std::string(order) + "4 10.0.0.2\n").output,
                  "2 10.0.0.1\n");
}
