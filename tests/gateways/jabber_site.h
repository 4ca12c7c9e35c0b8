// jabber_site.h: our server as im.test, and the test as the gateway gw.test.
#pragma once

#include "gateways/gateway_site.h"
#include "gateways/jabber.h"
#include "gateways/jabber_messages.h"
#include "gateways/jabber_register.h"

inline const std::string stream_start = "<stream:stream xmlns:stream='http://etherx.jabber.org/streams' "
                                        "xmlns='jabber:server' xmlns:db='jabber:server:dialback'";
inline const std::string form_request =
    "<iq type='get' to='gw.test' from='bob@im.test' id='reg_req'><query xmlns='jabber:iq:register'/></iq>";
inline const std::string unregistration = "<iq type='set' id='unreg_request' to='gw.test' from='bob@im.test'>"
                                          "<query xmlns='jabber:iq:register'><remove/></query></iq>";
inline const std::string presence_start =
    "<presence from='bob@im.test' to='gw.test/registered' id='initial_state_send'";
inline const std::string available = presence_start + "/>", unavailable = presence_start + " type='unavailable'/>";

class jabber_site : public gateway_site {
protected:
    jabber_site() {
        configure("");
        start();
    }
    ~jabber_site() override { jabber_free_all(); }

    void configure(const std::string& settings, const char* subscribe_all = "1") {
        set(settings + str_format("\njabber_domain im.test\njabber_server_port %d\n"
                                  "jabber_gateway gw.test 127.0.0.1:%d @icq ICQ Number Password %s\n",
                                  port, gateway.port(), subscribe_all));
        jabber_ini_loaded();
    }

    static void start() {
        jabber_init();
        jabber_idle();
    }

    void wait(int seconds) {
        for (; seconds > 0; seconds--) {
            pass(1);
            jabber_idle();
        }
    }

    // ---- Dialback

    // Opens the gateway's stream; the id that it was given.
    std::string call() {
        theirs.emplace(connection::to(port)).send(stream_start + ">");
        return match_of(receive_until(*theirs, ">"), "^" + stream_start + " id='([0-9A-F]{50})'>$")
            .value_or("no header");
    }

    // Takes our server's call; the key that it shows.
    std::string answer_call() {
        EXPECT_EQ(receive_until(ours.emplace(accept_from(gateway)), ">"), stream_start + ">");
        ours->send(stream_start + " id='S1'>");
        const std::string result = receive_until(*ours, "</db:result>");
        return match_of(result, "<db:result to='gw.test' from='im.test'>([0-9A-F]{50})<").value_or("no key");
    }

    // Both streams, verified.
    void link() {
        const std::string id = call();
        theirs->send("<db:result from='gw.test' to='im.test'>K</db:result>");
        heard(*theirs);
        wait(1);
        answer_call();
        ours->send("<db:verify from='gw.test' to='im.test' id='" + id + "' type='valid'/>");
        EXPECT_EQ(receive_until(*theirs, "/>"), "<db:result to='gw.test' from='im.test' type='valid'/>");
        heard(*ours);
        ours->send("<db:result from='gw.test' to='im.test' type='valid'/>");
    }

    // All that our server has written on a stream so far. A question that is always answered marks the end.
    static std::string heard(connection& stream) {
        const std::string mark = "<db:verify to='' from='' id='' type='invalid'/>";
        stream.send("<db:verify/>");
        const std::string bytes = receive_until(stream, mark);
        return bytes.ends_with(mark) ? bytes.substr(0, bytes.size() - mark.size()) : bytes + "(closed)";
    }
    std::string sent() { return heard(*ours); }

    // Our server's answer to a stanza, which never comes on the gateway's own stream.
    std::string say(const std::string& stanzas) {
        theirs->send(stanzas);
        EXPECT_EQ(heard(*theirs), "");
        return sent();
    }

    // ---- bob's account

    static void enter_account(const std::string& fields = "12345|pw") {
        user_value_set(bob, "jabber_gateways", fields.empty() ? "" : "5||@icq||" + fields + "|");
    }

    std::string confirm_registration() { return say("<iq type='result' id='reg' from='gw.test' to='bob@im.test'/>"); }

    // What he sends once he is connected.
    std::string connect_bob() {
        link();
        enter_account();
        log_in(bob);
        EXPECT_EQ(sent(), form_request);
        return confirm_registration();
    }

    static transport_user& entry() { return *jabber_transport_find_user("bob", "gw.test"); }
    static std::string failure() { return jabber_transport_user_fail_login_msg(entry()); }
    std::string tu_dat() const { return read_file(dir / "work/tu.dat"); }

    const int port = free_port();
    listener gateway;
    std::optional<connection> theirs, ours;  // the streams, by who opened them
};
