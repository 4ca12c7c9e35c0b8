// pull_queue.h: the articles that wait to be posted to the upstream news server, in work/pull.que (docs/formats.md).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct idx_item;

// Completes the stored text of an item with its news headers and its files, and queues it. When too much is waiting the
// files become links, and then it is not queued, which its author is told.
bool pull_article(int gid, const idx_item& item, std::string_view text);
bool pull_file(std::string_view article);  // a finished one; all of it is queued, or nothing

// ---- For the client

std::string pull_queue_path();
// Where the first unsent article begins. When there is none, the queue's files are removed.
std::optional<int64_t> pull_getone();
void pull_write_upto(int64_t offset);  // what lies before has been handled
