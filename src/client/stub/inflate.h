// inflate.h: undoes the compression of RFC 1951, from memory to memory.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

// False unless the input is sound and gives exactly `out_size` bytes.
bool inflate_all(const uint8_t* in, size_t in_size, uint8_t* out, size_t out_size);
