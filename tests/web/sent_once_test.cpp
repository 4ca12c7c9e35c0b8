// The marks by which a request that is tried again is known.
#include "web/sent_once.h"

#include "web/form.h"
#include "web/request.h"
#include "web/request_site.h"

using SentOnce = request_site;

TEST_F(SentOnce, TheOldestMarksOfOneWhoSendsMuchAndOfAllAreForgottenFirst) {
    chan& c = open_chan();
    const auto send = [](int uid, int count) {
        for (int n = 1; n <= count; n++) sent_remember({1, uid, n}, [](chan&) {});
    };
    const auto is_known = [&](int uid, int number) {
        cur.user.hid = 1;
        cur.user.uid = uid;
        form_clear();
        form_add("mark", std::to_string(number));
        return sent_already(c, nullptr);
    };
    send(1, 1);
    send(2, 101);
    EXPECT_TRUE(is_known(1, 1) && !is_known(2, 1) && is_known(2, 2) && is_known(2, 101));
    for (int uid = 3; uid <= 102; uid++) send(uid, 100);
    EXPECT_TRUE(!is_known(1, 1) && !is_known(2, 101) && is_known(3, 1) && is_known(102, 100));
}
