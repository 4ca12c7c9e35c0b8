#include "core/visitor.h"

#include <algorithm>
#include <vector>

#include "base/lib_text.h"
#include "core/tcplib.h"

// A proxy elsewhere cannot be told from somebody who names a new address each time.
std::string visitor_address(const std::string& caller, std::string_view named) {
    const std::string network = caller.starts_with("127.") ? named_network(named) : "";
    return network.empty() ? caller : network;
}

// Of an IPv6 one only the network, since each has addresses without end. It comes in its short form, and may have lost
// its end.
std::string named_network(std::string_view named) {
    constexpr std::string_view ipv4_within = "::ffff:";
    constexpr size_t network_groups = 4;
    if (named.starts_with(ipv4_within)) named.remove_prefix(ipv4_within.size());
    if (isip(named)) return std::string(named);
    const bool is_ipv6 =
        std::ranges::count(named, ':') > 1 && named.find_first_not_of("0123456789abcdef:") == named.npos;
    if (!is_ipv6) return "";
    std::vector<std::string> groups = token_split(named.substr(0, named.find("::")), ":");
    groups.resize(std::min(groups.size(), network_groups));
    return str_join(groups, ":") + "::";
}
