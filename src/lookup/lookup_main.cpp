// parlevodns: looks host names up for the server, which must never wait for a resolver (core/dns2.h).
//
// Reads lines "<number> <name>" and answers each with "<number> <IPv4 address>", the address empty when there is
// none. Names are resolved side by side, so that slow ones do not add up, but the answers keep the order of the
// questions. It ends with its input, or at a line "exit" or "quit".
#include <arpa/inet.h>
#include <netdb.h>

#include <cstdio>
#include <iostream>
#include <string>
#include <thread>

namespace {

std::string address_of(const std::string& name) {
    addrinfo wanted{.ai_family = AF_INET}, *found = nullptr;
    if (getaddrinfo(name.c_str(), nullptr, &wanted, &found) != 0) return "";
    char text[INET_ADDRSTRLEN] = "";
    inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr, text, sizeof text);
    freeaddrinfo(found);
    return text;
}

// Each question has a thread, which speaks only when that of the question before has ended.
void answer(const std::string& number, const std::string& name, std::thread previous) {
    std::string address = address_of(name);
    if (previous.joinable()) previous.join();
    printf("%s %s\n", number.c_str(), address.c_str());
    fflush(stdout);
}

}  // namespace

int main() {
    std::cin.tie(nullptr);  // only the answering threads touch the output
    std::thread newest;
    for (std::string line; std::getline(std::cin, line);) {
        if (line.ends_with('\r')) line.pop_back();
        size_t blank = line.find(' ');
        std::string name = blank == line.npos ? line : line.substr(blank + 1);
        if (name == "exit" || name == "quit") break;
        if (blank != line.npos) newest = std::thread(answer, line.substr(0, blank), name, std::move(newest));
    }
    if (newest.joinable()) newest.join();
}
