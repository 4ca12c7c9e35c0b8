// article_text.h: the stored text of an article on its way into a page. What is written here goes straight into the
// reply, from a callback, since a text may be longer than a template's value.
#pragma once

#include <string>
#include <string_view>

struct idx_item;

void article_set_head_vars(std::string_view text);  // h_NAME for each header, and h_date2

// The body and the attached files, for a browser or for the desktop client.
void article_write(int gid, const idx_item& item);
// For a text area: the body as it is, or quoted below a line that says who wrote it.
void article_write_for_editing(std::string_view text);
void article_write_quoted(std::string_view text);

std::string article_file_ref(int gid, int fid);  // fit to stand in an attribute
