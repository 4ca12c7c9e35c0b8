// The compressor beside zlib, both at level 6, on a text, a program and random bytes.
// Fails when ours gives over 1 % more bytes; the aim is also to be no slower.
#include "client/deflate.h"

#include <random>

#include "client/zlib_peer.h"
#include "compare.h"
#include "support/scratch.h"

int main() {
    std::string text, noise(2'000'000, '\0');
    for (const char* name :
         {"docs/formats.md", "docs/manual/settings.md", "docs/pages.md", "data/lang/Deutsch(German).txt"})
        text += read_file(source_path(name));
    std::ranges::generate(noise, std::mt19937());
    const std::pair<const char*, std::string> inputs[] = {
        {"text", text}, {"program", read_file(program_path("parlevosvr")).substr(0, 4'000'000)}, {"random", noise}};

    for (const auto& [name, input] : inputs) {
        std::string ours, theirs;
        const auto [our_us, their_us] = side_by_side(
            1, [&](int) { ours = mzip_deflate(input, 6).bytes; }, [&](int) { theirs = zlib_deflate(input, 6); });
        const double size_ratio = double(ours.size()) / theirs.size();
        printf("%-8s %8zu bytes   ours %8zu at %5.1f MB/s   zlib %8zu at %5.1f MB/s   size x %.4f   time x %.2f%s\n",
               name, input.size(), ours.size(), input.size() / our_us, theirs.size(), input.size() / their_us,
               size_ratio, our_us / their_us, our_us > their_us ? "  SLOWER" : "");
        require(!input.empty() && zlib_inflate(ours, input.size()) == input, "zlib reads it back");
        require(size_ratio <= 1.01, "the size is within 1 %");
    }
}
