#include "federation/hosts_rebuild.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "federation/master.h"
#include "federation/slaves.h"
#include "hosts/hosts.h"

namespace {

constexpr const char* data_file = "data.dns";
constexpr const char* running_marker = "now.dns";
constexpr const char* done_marker = "done.dns";
constexpr const char* abort_marker = "abort.dns";

using addresses = std::map<std::string, std::string>;  // by name; empty while it is not known

pid_t child = 0;    // 0 while no lookup is running
bool redo = false;  // the slaves have changed since it began

bool is_marked(const char* marker) {
    return lib_exists(file_work(marker));
}

void remove_markers() {
    for (const char* marker : {running_marker, done_marker, abort_marker}) unlink(file_work(marker).c_str());
}

// ---- data.dns

bool write_names(const addresses& names, bool looked_up) {
    std::string text;
    for (const auto& [name, address] : names)
        text += (looked_up && address.empty() ? "0 " : "1 ") + name + (address.empty() ? "" : " " + address) + "\r\n";
    return file_replace(file_work(data_file), text);
}

addresses read_results() {
    addresses results;
    for (line_reader lines(file_work(data_file)); const auto line = lines.next();) {
        const std::string name = get_word(*line, 1);
        if (name.empty()) continue;
        if (get_word(*line, 0) == "0") emsg("DNS lookup for [%s] failed\n", name.c_str());
        results[name] = get_word(*line, 2);
    }
    return results;
}

// ---- The child

std::string look_up(const std::string& name) {
    const addrinfo wanted = {.ai_family = AF_INET};
    addrinfo* found = nullptr;
    if (getaddrinfo(name.c_str(), nullptr, &wanted, &found) != 0) return "";
    const std::string address = inet_ntoa(reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr);
    freeaddrinfo(found);
    return address;
}

// It must not keep our connections open, nor write what we have buffered.
[[noreturn]] void run_lookup(addresses names) {
    closefrom(STDERR_FILENO + 1);
    std::signal(SIGTERM, SIG_DFL);
    for (auto& [name, address] : names)
        if (!is_marked(abort_marker)) address = look_up(name);
    if (!is_marked(abort_marker)) write_names(names, true);
    file_create(file_work(done_marker));
    unlink(file_work(running_marker).c_str());
    _exit(0);
}

void hosts_begin_dns_lookup() {
    imsg("hosts_begin_dns_lookup()\n");
    redo = child != 0;
    if (redo) {
        file_create(file_work(abort_marker));
        return imsg("Can't do dns lookup since it is still going from last time\n");
    }
    addresses names;
    for (const slaves& slave : slaves_list()) names[slave.host];
    if (!ini_def(setting::master_ip)) names[kalto_domain()];
    std::erase_if(names, [](const auto& each) { return each.first.empty() || isip(each.first); });
    if (names.empty() || !write_names(names, false)) return;

    remove_markers();
    file_create(file_work(running_marker));
    child = fork();
    if (child == 0) run_lookup(std::move(names));
    if (child > 0) return imsg("dns_lookup_spawn success\n");
    emsg("Failed to fork for dns lookup\n");
    imsg("dns_lookup_spawn failure\n");
    child = 0;
    remove_markers();
}

// ---- The table

void rebuild(const addresses& results) {
    imsg("hosts_update_from_slaves_now()\n");
    std::vector<hosts> table;
    const auto add = [&](hosts entry) {
        if (entry.ip.empty() && isip(entry.name)) entry.ip = entry.name;
        if (const auto found = results.find(entry.name); entry.ip.empty() && found != results.end())
            entry.ip = found->second;
        const hosts* old = hosts_find(entry.hid);
        if (entry.ip.empty() && old && old->name == entry.name) entry.ip = old->ip;
        if (!entry.ip.empty())
            table.push_back(std::move(entry));
        else if (old)
            table.push_back(*old);
    };
    for (const slaves& slave : slaves_list())
        add({slave.hid, slave.host, "", slave.port, slave.program, slave.match_ip});
    add({host_id(), kalto_domain(), ini_get(setting::master_ip), kalto_port_for_servers(), kalto_iprogram(), ""});

    const auto is_unchanged = [](const hosts& entry) {
        const hosts* old = hosts_find(entry.hid);
        return old && *old == entry;
    };
    if (table.size() == hosts_list().size() && std::ranges::all_of(table, is_unchanged)) return;

    imsg("Hosts have changed\n");
    hosts_delete_all();
    for (hosts& entry : table) {
        imsg("updating %d host to %s\n", entry.hid, entry.ip.c_str());
        hosts_set(std::move(entry));
    }
    hosts_save();
    hosts_show();
    master_for_each_link(master_tellhosts);
}

}  // namespace

void dns_init() {
    remove_markers();
}

void dns_free() {
    imsg("dns_free()\n");
    if (child == 0 || is_marked(done_marker)) return;
    pmsg("Stopping dns-lookup...\n");
    file_create(file_work(abort_marker));  // for one that was begun before we detached, and is no child any more
    spawn_kill(std::exchange(child, 0));
    pmsg("Stopped dns-lookup\n");
}

void hosts_reload_from_slaves() {
    imsg("hosts_reload_from_slaves()\n");
    if (kalto_isslave()) imsg("not reloading hosts from slaves since we are a slave ourself\n");
    if (!kalto_ismaster()) return;
    hosts_update_from_slaves_now();
    hosts_begin_dns_lookup();
}

void hosts_check_reload() {
    if (child == 0 || (!is_marked(done_marker) && spawn_pid_isalive(child))) return;
    imsg("The dns lookup is done\n");
    child = 0;
    remove_markers();
    if (!kalto_ismaster()) return;
    if (redo) return hosts_begin_dns_lookup();
    imsg("DNS Lookup complete\n");
    rebuild(read_results());
}

void hosts_update_from_slaves_now() {
    rebuild({});
}
