#include <csignal>

#include <gtest/gtest.h>

int main(int argc, char** argv) {
    std::signal(SIGPIPE, SIG_IGN);  // a peer that hangs up is a result to look at, not the end of the test
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
