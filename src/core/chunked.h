// chunked.h: the body of a message that tells its length only piece by piece ("Transfer-Encoding: chunked"), as a proxy
// passes one on that it has not gathered first.
#pragma once

#include "core/byte_queue.h"

enum class chunked_result { incomplete, complete, too_large, malformed };

struct chunked_body {
    enum class part { size, data, data_end, trailer } next = part::size;
    size_t chunk_left = 0;
    int trailer_lines = 0;
};

// Moves what has come of the body, without its framing, from the input to `body`. When the body is complete, the input
// begins with what follows it.
chunked_result chunked_read(chunked_body& state, byte_queue& input, std::string& body, size_t most_bytes);
