#include "hosts/hosts.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/tcplib.h"

namespace {

std::list<hosts> table;
std::unordered_map<int, hosts*> by_hid;

std::string hosts_file() {
    return file_root("hosts.dat");
}

std::string text_of(int hid, std::string hosts::*field) {
    const hosts* entry = hosts_find(hid);
    return entry ? entry->*field : "";
}

// What a browser or a desktop client is told to connect to.
const std::string& hosts_name(const hosts& entry) {
    return ini_true(setting::remote_use_ip) ? entry.ip : entry.name;
}

// A server's name and path are its own word (anybody's, while slaves may register themselves), and pages put links
// in as they are. So neither may end the attribute, nor begin the query.
std::string for_link(std::string_view address) {
    std::string safe;
    for (const char c : address) {
        const std::string_view byte(&c, 1);
        safe += str_contains("/:.-_~%", byte) ? std::string(byte) : lib_encode(byte);
    }
    return safe;
}

}  // namespace

std::string hosts_to_line(const hosts& entry) {
    return str_format("%d %s %s %d %s %s\n", entry.hid, entry.name.c_str(), entry.ip.c_str(), entry.port,
                      entry.program.c_str(), entry.match_ip.c_str());
}

std::optional<hosts> hosts_from_line(std::string_view line) {
    constexpr size_t fields = 6;
    std::vector<std::string> words = token_split(line, white_space, fields + 1);
    if (line.starts_with('#') || words.size() < fields - 1) return std::nullopt;
    words.resize(fields);
    return hosts{str_to_int(words[0]), words[1], words[2], str_to_int(words[3]), words[4], words[5]};
}

bool hosts_load() {
    line_reader lines(hosts_file());
    if (!lines.is_open()) imsg("Could not find hosts data file %s\n", hosts_file().c_str());
    std::vector<hosts> entries;
    while (const auto line = lines.next())
        if (auto entry = hosts_from_line(*line)) entries.push_back(std::move(*entry));
    if (entries.empty() || lines.failed()) return false;

    hosts_delete_all();
    for (hosts& entry : entries) hosts_set(std::move(entry));
    hosts_show();
    return true;
}

bool hosts_save() {
    std::string text = "# Do not modify this file - it is created and updated by " + kalto_program_name() + "\n";
    for (const hosts& entry : table) text += hosts_to_line(entry);
    return file_replace(hosts_file(), text, {.temp_path = file_root("hosts.tmp")});
}

void hosts_set(hosts entry) {
    hosts*& place = by_hid[entry.hid];
    if (!place) place = &table.emplace_front();
    *place = std::move(entry);
}

void hosts_delete_all() {
    by_hid.clear();
    table.clear();
}

void hosts_free() {
    hosts_delete_all();
}

void hosts_show() {
    if (!log_debug()) return;
    dmsg("Current hosts:\n");
    for (const hosts& entry : table)
        dmsg("  Host %d {%s} {%s} %d {%s} {%s}\n", entry.hid, entry.name.c_str(), entry.ip.c_str(), entry.port,
             entry.program.c_str(), entry.match_ip.c_str());
    dmsg("End of current hosts\n");
}

const std::list<hosts>& hosts_list() {
    return table;
}

const hosts* hosts_find(int hid) {
    const auto found = by_hid.find(hid);
    return found == by_hid.end() ? nullptr : found->second;
}

bool hosts_exists(int hid) {
    return hid == host_id() || hosts_find(hid);
}

int host_find_name(std::string_view name) {
    if (const int hid = lib_is_num(name); hid > 0 && hosts_exists(hid)) return hid;
    if (name == kalto_domain()) return host_id();
    const auto found = std::ranges::find(table, name, &hosts::name);
    return found == table.end() ? -1 : found->hid;
}

std::string hosts_getname(int hid) {
    return hid == host_id() ? kalto_domain() : text_of(hid, &hosts::name);
}

std::string hosts_getip(int hid) {
    return text_of(hid, &hosts::ip);
}

std::string hosts_getname_port(int hid) {
    const hosts* entry = hosts_find(hid);
    return entry ? entry->name + ":" + std::to_string(entry->port) : "";
}

std::string hosts_get_info(int hid) {
    return ini_true(setting::visual_debug) ? hosts_getname_port(hid) : hosts_getname(hid);
}

std::string hosts_get_match_ip(int hid) {
    return text_of(hid, &hosts::match_ip);
}

std::string hosts_domain(int hid) {
    return hid == host_id() ? kalto_domain() : hosts_getip(hid);
}

std::string hosts_get_data(int hid) {
    if (hid == host_id())
        return str_format("%d:%s:%d:%s", hid, kalto_domain().c_str(), kalto_port(), kalto_iprogram().c_str());
    const hosts* entry = hosts_find(hid);
    if (!entry) return "";
    return str_format("%d:%s:%d:%s", hid, hosts_name(*entry).c_str(), entry->port, entry->program.c_str());
}

std::string hosts_get(int hid) {
    if (hid == host_id()) return hosts_get_local();
    const hosts* entry = hosts_find(hid);
    return entry ? for_link(hosts_ref(false, hosts_name(*entry), entry->port) + entry->program) : "";
}

std::string hosts_get_full(int hid) {
    return hid == host_id() ? hosts_get_local_full() : hosts_get(hid);
}

std::string hosts_get_local() {
    return kalto_iprogram();
}

std::string hosts_get_local_full() {
    return hosts_get_local_full_append(hosts_get_local());
}

std::string hosts_get_local_full_append(std::string_view path) {
    return kalto_ref().append(path);
}

std::string hosts_ref(bool ssl, std::string_view name, int port) {
    const std::string address = std::string(ssl ? "https://" : "http://").append(name);
    return port == (ssl ? 443 : 80) ? address : address + ":" + std::to_string(port);
}

std::string hosts_self_ref(bool want_ssl) {
    const bool ssl = (want_ssl || kalto_port() <= 0) && kalto_ssl_port() > 0;
    return hosts_ref(ssl, kalto_domain(), ssl ? kalto_ssl_port() : kalto_port());
}

bool host_from_ip_ok(int hid, int socket, std::string& reason) {
    const auto is_ours = [&](const chan* each) { return tcp_is_other_end(socket, each->fd); };
    if (std::ranges::any_of(chan_getlist(), is_ours)) {
        reason = "This server is no other one";
        wmsg("Refused what this server has sent to itself as host %d\n", hid);
        return false;
    }
    // The table names us too, for those who connect to us. But no other address speaks for us.
    const bool is_us = hid == host_id();
    const std::string peer = tcp_remoteip(socket), ip = is_us ? "" : hosts_getip(hid),
                      match_ip = is_us ? "" : hosts_get_match_ip(hid);
    if (log_debug()) {
        dmsg("host %d ip is [%s]\n", hid, ip.c_str());
        dmsg("host %d match_ip is [%s]\n", hid, match_ip.c_str());
        dmsg("connection from [%s]\n", peer.c_str());
        dmsg("connection to [%s]\n", tcp_myip(socket).c_str());
    }
    if (peer == ip || peer == "127.0.0.1" || lib_match(match_ip, peer)) return true;

    const std::string expected = match_ip.empty() ? ip : ip + " or " + match_ip;
    reason =
        str_format("Invalid originating ip address %s for host %d (expected %s)", peer.c_str(), hid, expected.c_str());
    imsg("%s\n", reason.c_str());
    return false;
}
