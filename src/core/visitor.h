// visitor.h: where a visitor is. A proxy on this machine calls us for people elsewhere, and is believed whom it names.
#pragma once

#include <string>
#include <string_view>

// Behind a proxy on this machine, the address that it names (forwarded_for in head.h), and of an IPv6 one the network;
// otherwise the caller's own.
std::string visitor_address(const std::string& caller, std::string_view named);

std::string named_network(std::string_view named);  // whatever proxy names it; empty when that is no address
