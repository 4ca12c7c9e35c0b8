// Long work that is done in turns, inside the test's own process.
#include "web/turns.h"

#include <gtest/gtest.h>

#include "core/chan_share.h"

TEST(Turns, GoRoundTheAddressesHoweverManyJobsOneHas) {
    std::string done;
    const auto begin = [&](uint32_t address, char name, int jobs) {
        // Jobs begun while this charge lives belong to its address.
        const chan_charge charge(chan_caller_at(address));
        while (jobs-- > 0)
            turns_begin([&done, name, steps = 3](const turn&) mutable {
                done += name;
                return --steps > 0;
            });
    };
    begin(1, 'a', 3);
    begin(2, 'b', 1);
    EXPECT_EQ(done, "aaab") << "the first turn is at once";
    while (turns_continue()) continue;
    // After "aaab" each job has two steps left, six for a and two for b: "abab" while both have
    // work, then "aaaa".
    EXPECT_EQ(done, "aaabababaaaa") << "then each address has its own";
}
