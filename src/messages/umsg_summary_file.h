// umsg_summary_file.h: a summary on the disk (docs/formats.md), and getting one where the file is of no use.
// For the store's own files only.
#pragma once

#include "messages/umsg_summary.h"

enum class summary_file {
    whole,
    missing,
    damaged,     // the summary holds the numbers that were left
    unreadable,  // it may be whole for all we know
};

summary_file umsg_read_summary(int uid, umsg_summary& summary);
[[nodiscard]] bool umsg_write_summary(int uid, const umsg_summary& summary);
// Leaves the file only its numbers, so that it is read as damaged until it is written again. Needs no free space.
void umsg_cut_summary(int uid);

// Brings a summary that may be behind, by any amount, up to what the buckets hold.
void umsg_summary_catch_up(int uid, umsg_summary& summary);

// Moves the messages of msg.dat into buckets and saves the summary. What was left half done is taken up again.
bool umsg_has_old_format(int uid);
[[nodiscard]] bool umsg_convert_format(int uid);
