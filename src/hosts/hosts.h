// hosts.h: the other servers of this installation, by host id: where they are, how a page links to them, and from
// which addresses they may speak. Owns the hosts table and hosts.dat (docs/formats.md). A master makes the table
// from its slaves and sends it to them (federation/). Our own id need not be in it: the settings answer for us.
#pragma once

#include <list>
#include <optional>
#include <string>
#include <string_view>

// No text of it holds a blank.
struct hosts {
    int hid = 0;
    std::string name;
    std::string ip;  // to connect to: dotted, or a name
    int port = 0;
    std::string program;   // the URL path of its pages
    std::string match_ip;  // further addresses that it may speak from, as patterns of lib_match

    bool operator==(const hosts&) const = default;
};

// ---- The table

bool hosts_load();  // false, and the table stays, when hosts.dat is missing or holds no entry
bool hosts_save();
void hosts_set(hosts entry);  // replaces the entry of that id, or goes to the front; saves nothing
void hosts_delete_all();      // hosts.dat stays until the next save
void hosts_free();
void hosts_show();  // to the debug log

const std::list<hosts>& hosts_list();
const hosts* hosts_find(int hid);           // good until the table changes
bool hosts_exists(int hid);                 // we, or one in the table
int host_find_name(std::string_view name);  // by name, or by its id in digits; -1 when there is none

// An entry in hosts.dat and on the link to a slave.
std::string hosts_to_line(const hosts& entry);
std::optional<hosts> hosts_from_line(std::string_view line);

// ---- Facts about one server. Each is "" for an id that is not in the table.

std::string hosts_getname(int hid);  // ours too: the domain
std::string hosts_getip(int hid);
std::string hosts_getname_port(int hid);  // "name:port"
std::string hosts_get_info(int hid);      // the name, with the port while visual_debug is on
std::string hosts_get_match_ip(int hid);
std::string hosts_domain(int hid);    // its address; ours too: the domain
std::string hosts_get_data(int hid);  // "hid:name:port:path" for the desktop client; ours too

// ---- Links. One to another server may stand in a page as it is.

std::string hosts_get(int hid);       // "http://name:port/parlevo"; only the path for us; "" when it is unknown
std::string hosts_get_full(int hid);  // the same, but a whole URL for us too
std::string hosts_get_local();        // our path
std::string hosts_get_local_full();
std::string hosts_get_local_full_append(std::string_view path);    // our whole URL of that path
std::string hosts_ref(bool ssl, std::string_view name, int port);  // "https://name:port", without a usual port
std::string hosts_self_ref(bool want_ssl);  // ours; with SSL or without only if we have a port for it

// Whether the peer of the socket may speak for that server. This machine always may, also for us, but not this very
// process: what it sends to itself somebody else has made it send.
bool host_from_ip_ok(int hid, int socket, std::string& reason);
