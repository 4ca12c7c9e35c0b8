// Whatever the other end may say to our mail server, our news server, our POP3 client and our client of the upstream
// news server, over real connections. The first byte chooses among them.
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <filesystem>

#include "base/lib_misc.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/tcplib.h"
#include "discussions/expire.h"
#include "discussions/group_index.h"
#include "fuzz/fuzz_site.h"
#include "mail_news/mailbox_pop.h"
#include "mail_news/nntp_server.h"
#include "mail_news/pull.h"
#include "mail_news/smtp_server.h"
#include "outbox/smtp_words.h"
#include "support/group_fixture.h"
#include "users/user_create.h"
#include "users/user_fields.h"
#include "users/users_file.h"
#include "web/lang.h"
#include "web/tpl.h"

namespace {

// Plays the other end of one loopback connection for each input whose first byte is a known
// letter. The servers are set up once, at the first input, with the ports kept here. After that an
// input is written, the replies are collected while the main loop runs, and the whole of what was
// sent is checked for stray line ends.
int smtp_port = 0, nntp_port = 0, peer_port = 0, peer_listener = -1;

void lay_out() {
    // Port 0 lets the system choose a free one. The socket is closed again because only the number
    // is wanted: it goes into the settings, and our servers listen there later. The peer's own
    // listener stays open.
    for (int* port : {&smtp_port, &nntp_port}) close(tcp_listen(*port, ""));
    peer_listener = tcp_listen(peer_port, "");
    const scratch_dir& dir = fuzz_site(str_format(
        "domain test.example\nlanguages English\nfts_enabled false\nsmtp_listen true\nsmtp_port %d\nnntp_listen true\n"
        "nntp_port %d\nnntp_must_auth false\nmax_daily_anonymous_nntp_posts_per_ip -1\npull_host 127.0.0.1:%d\n",
        smtp_port, nntp_port, peer_port));
    // Without an overwrite option copy throws on a file that exists, so the data tree must not
    // hold a parlevosvr.ini of its own.
    std::filesystem::copy(source_path("data"), dir.path(), std::filesystem::copy_options::recursive);
    std::filesystem::copy(dir / "user_fields.eg", dir / "user_fields.dat");
    using enum group_flag;
    write_groups(dir.path(), {test_group(1, "a A", {isgroup, isnntp, defaultpost}),
                              test_group(2, "up Up", {isgroup, isnntp, ispullonly})});
    set_host_id(1);
    lang_init();
    tpl_init();
    uinfo_hash_load();
    user_fields_read();
    require(user_create3("bob", "abcdefgh", false, false));
    group_init();
    expire_ini_reloaded();
    smtp_reload();
    nntp_ini_loaded();
    smtp_idle();
    nntp_idle();
}

// Aborts if our side has not called in time.
int take_call() {
    require(tcp_waitfor(peer_listener, 5000));
    return tcp_accept(peer_listener);
}

// For S and N we call the server; for the rest our own client calls us. F differs from P only in
// send_full_message. Other letters would be taken for P, so the caller filters them first.
int open_peer(char kind) {
    if (kind == 'S' || kind == 'N') return tcp_openx("127.0.0.1", kind == 'S' ? smtp_port : nntp_port, "");
    if (kind == 'U') {
        pull_start();
        pull_idle();
    } else {
        const check_email_account account{.send_full_message = kind == 'F',
                                          .host = "127.0.0.1:" + std::to_string(peer_port),
                                          .rules = "not (Subject: spam)",
                                          .seen = {"old"}};
        mailbox_check_begin(*chan_new(chan_class::always), {1, 1, account, false}, [](const mailbox_check&) {});
    }
    return take_call();
}

// No line that we send may hold a line end of its own: the other side would take the rest for a further one.
void require_whole_lines(std::string_view sent) {
    // Each neighbouring pair must be a full line end or have no part in one: "a\r\n" passes,
    // "a\nb" does not.
    for (size_t at = 0; at + 1 < sent.size(); at++) require((sent[at] == '\r') == (sent[at + 1] == '\n'));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    [[maybe_unused]] static const bool laid_out = (lay_out(), true);
    std::string_view text = fuzz_text(data, size);
    if (text.empty() || !str_contains("SNUPF", text.substr(0, 1))) return 0;
    const int peer = open_peer(text[0]);
    text.remove_prefix(1);

    std::string sent;
    static std::array<char, 65536> buffer;
    do {
        // A write may take only a part, or fail with a negative count; the remainder is tried
        // again in the next round.
        text.remove_prefix(std::max(tcp_write(peer, text), 0));
        for (int count; (count = tcp_read(peer, buffer)) > 0;) sent.append(buffer.data(), count);
    } while (chan_run(0));
    require_whole_lines(sent);

    const linger at_once{1, 0};  // or the ports would run out
    // With a linger time of zero, close resets the connection, which leaves no port in TIME_WAIT.
    setsockopt(peer, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    close(peer);
    while (chan_run(0)) continue;
    pull_free();
    chan_sweep();
    return 0;
}
