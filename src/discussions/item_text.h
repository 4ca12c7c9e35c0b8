// item_text.h: the texts of items, in bucket files beside the index (i_<bucket>.itm), and their header lines.
// A text is header lines, an empty line and the body, with LF line ends. It may have any length that was accepted.
// A plain chat line has no text: all of it is in its record.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "discussions/item_record.h"

// Nothing, with the reason in item_err, when there is no such live item or its text cannot be read.
std::optional<std::string> item_get(int gid, int n);
std::optional<std::string> item_get_item(int gid, const idx_item& item);

std::string_view item_body(std::string_view text);  // what follows the first empty line; "" without one
int item_num_lines(std::string_view text);          // of the body
std::string item_to_lf(std::string_view text);      // as it is stored: no CR, no zero byte, and a final LF

// The first header of that name, in any case and with or without its colon; the value has no leading blanks.
std::optional<std::string> item_text_header(std::string_view text, std::string_view name);
std::optional<std::string> item_get_header(int gid, int n, std::string_view name);

struct item_header {
    std::string name, value;  // the name without its colon
};
// The item's header lines, each ended by CR LF, with these values in place of those of the same names.
std::optional<std::string> item_get_headers_and_replace(int gid, int n, std::span<const item_header> replacements);

constexpr size_t item_message_id_max = 100;  // of a longer one the record has only the beginning
// Sets from, subject, message_id and date (now, when the text has none), and reply_to when there is a "Reply:".
void item_readhead(std::string_view text, idx_item& item);

void item_close();  // the files; the next use opens them again

// ---- For the store itself

// Writes the entry of a text that item_to_lf gave: over the item's old one when it fits, else at the end of the file.
// Sets the item's offset and length; the record is not written.
[[nodiscard]] bool item_write_data(int gid, idx_item& item, std::string_view text);
int item_entry_length(std::string_view text);  // what the record's length is for such a text
void item_delete_texts(int gid, int bucket);   // the file, with what it adds to the disk use
