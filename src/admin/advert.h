// advert.h: the banner adverts that ads/ads.txt lists: choosing one by weight, and counting its shows and clicks in
// ads/usage.txt (both in docs/formats.md). Owns the table; a pointer into it lasts until the next reload.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

struct advert {
    int id = 0;
    std::string image;  // a file in ads/, which may be a page, or the address of a picture elsewhere
    int width = 0, height = 0;
    int weight = 0;
    std::string link, message;
    int32_t checksum = 0;  // of the file; -1 for an address
    int shows = 0, clicks = 0;
};

void ad_init();  // loads nothing while the setting show_ads is off
void ad_reload();
void ad_free();
void ad_flush();  // writes the counts

std::string file_ad(std::string_view name);
bool ad_is_page(const advert& ad);
bool ad_is_elsewhere(const advert& ad);  // a picture that browsers fetch from another server
std::string ad_image(const advert& ad);  // as a page names it

// Each is null when there is no such advert.
const advert* ad_choose_random(bool client);  // the desktop client takes only pictures that it can get from us
// These three count, and flush.
const advert* ad_do_show(int id);
const advert* ad_do_click(int id);
const advert* ad_show_file_name(std::string_view image);
