/*
 * Decodes a chunked body, keeping its place in the caller's state, so that a call may stop where
 * the input ends and the next goes on from there. Each turn of the loop first moves chunk data, if
 * that is due, and then takes one whole line: a size, the line end after data, or a trailer line.
 * Size 0 leads to the trailer, whose empty line completes the body.
 */
#include "core/chunked.h"

#include <algorithm>
#include <charconv>
#include <optional>

namespace {

constexpr size_t longest_line = 4999;
constexpr int most_trailer_lines = 100;

// "1a" or "1a;extension", with its line end.
std::optional<size_t> chunk_size(std::string_view line) {
    size_t size = 0;
    const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), size, 16);
    // The line ends in "\r\n", so `end` points at a character of it. "1a;x" gives 26, while "0x1a"
    // stops at the x and is refused.
    const bool ends_well = std::string_view("\r; \t").find(*end) != std::string_view::npos;
    return error == std::errc() && ends_well ? std::optional(size) : std::nullopt;
}

}  // namespace

chunked_result chunked_read(chunked_body& state, byte_queue& input, std::string& body, size_t most_bytes) {
    using part = chunked_body::part;
    while (true) {
        if (state.next == part::data) {
            const std::string_view piece = input.view().substr(0, state.chunk_left);
            if (piece.size() > most_bytes - std::min(most_bytes, body.size())) return chunked_result::too_large;
            body += piece;
            state.chunk_left -= piece.size();
            input.drop(piece.size());
            if (state.chunk_left > 0) return chunked_result::incomplete;
            state.next = part::data_end;
        }

        const size_t length = input.length_through("\r\n");
        if (length > longest_line || (length == 0 && input.size() > longest_line)) return chunked_result::malformed;
        if (length == 0) return chunked_result::incomplete;
        if (state.next == part::size) {
            const std::optional<size_t> size = chunk_size(input.view().substr(0, length));
            if (!size) return chunked_result::malformed;
            if (*size > most_bytes) return chunked_result::too_large;
            state.chunk_left = *size;
            state.next = *size > 0 ? part::data : part::trailer;
        } else if (state.next == part::data_end) {
            if (length != 2) return chunked_result::malformed;
            state.next = part::size;
        } else if (length > 2 && ++state.trailer_lines > most_trailer_lines) {
            return chunked_result::malformed;
        }
        // The size line "0\r\n" has length 3 and so cannot pass for the empty line that ends the
        // trailer.
        const bool complete = state.next == part::trailer && length == 2;
        input.drop(length);
        if (complete) return chunked_result::complete;
    }
}
