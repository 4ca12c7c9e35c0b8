// item_rating.h: the stars that items are given, and what their local authors' records count of posts and stars.
// Who may rate, and what he gave before (member_get_rating), is for the caller to ask.
#pragma once

#include "discussions/item_record.h"

// The average, from 1 to 5; -1 while it has fewer ratings than the setting min_ratings_before_average.
double item_get_rating(const idx_item& item);

// Stars outside 1 to 5 count as the nearest. False when the item is not live or cannot be written.
bool item_add_rating(int gid, int n, int stars);
bool item_del_rating(int gid, int n, int stars);

// ---- For the store itself
// Counts a new item for its author. One whose posts were rated often enough starts with his average.
void item_count_for_author(int gid, const idx_item& item);
void item_uncount_for_author(const idx_item& item);  // a deleted one, with its stars
