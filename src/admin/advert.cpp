#include "admin/advert.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/ini.h"

namespace {

constexpr size_t max_adverts = 1000;
constexpr std::string_view blanks = " \t";

std::vector<advert> adverts;

bool suits_client(const advert& ad) {
    return !ad_is_elsewhere(ad) && !ad_is_page(ad);
}

template <typename Value, typename Member>
advert* find_by(const Value& value, Member member) {
    const auto found = std::ranges::find(adverts, value, member);
    return found == adverts.end() ? nullptr : &*found;
}

const advert* count(advert* ad, int advert::*counter) {
    if (!ad) return nullptr;
    ad->*counter += ad->*counter < INT32_MAX;
    ad_flush();
    return ad;
}

// ---- The files

std::optional<advert> parse_advert(std::string_view line) {
    if (line.starts_with('#')) return {};
    const auto word = [&line] { return std::string(token_next(line, blanks).value_or("")); };
    advert ad{.id = str_to_int(word()),
              .image = word(),
              .width = str_to_int(word()),
              .height = str_to_int(word()),
              .weight = std::max(str_to_int(word()), 0),
              .link = word(),
              .message = std::string(line)};
    if (ad.message.empty()) return {};
    ad.checksum = ad_is_elsewhere(ad) ? -1 : lib_checksum(file_ad(ad.image));
    return ad;
}

void read_usage() {
    for (line_reader lines(file_ad("usage.txt")); const auto line = lines.next();) {
        const std::vector<std::string> words = token_split(*line, blanks);
        if (words.size() < 4 || words[0].starts_with('#') || words[0] == "Total") continue;
        if (advert* ad = find_by(str_to_int(words[0]), &advert::id)) {
            ad->shows = str_to_int(words[2]);
            ad->clicks = str_to_int(words[3]);
        }
    }
}

std::string usage_line(const std::string& id, const std::string& name, long long shows, long long clicks) {
    const double percent = shows == 0 ? 100 : double(clicks) * 100 / double(shows);
    return str_format("%-5s %-25.25s %-10lld %-10lld %1.4f%%\n", id.c_str(), name.c_str(), shows, clicks, percent);
}

}  // namespace

void ad_init() {
    if (!ini_true(setting::show_ads)) return;
    for (line_reader lines(file_ad("ads.txt")); const auto line = lines.next();)
        if (std::optional<advert> ad = adverts.size() < max_adverts ? parse_advert(*line) : std::nullopt)
            adverts.push_back(std::move(*ad));
    read_usage();
    imsg("Read the following ads:\n");
    for (const advert& ad : adverts)
        imsg("[%d] [%s] [%s] [%d] [%d]\n", ad.id, ad.image.c_str(), ad.link.c_str(), ad.shows, ad.clicks);
}

void ad_reload() {
    ad_flush();
    ad_free();
    ad_init();
}

void ad_free() {
    adverts.clear();
}

void ad_flush() {
    if (adverts.empty()) return;
    dmsg("ad_flush()\n");
    std::string text =
        str_format("%-5s %-25.25s %-10s %-10s %s\n", "#ID", "Advert Name", "ShowCount", "ClickCount", "Percent");
    long long shows = 0, clicks = 0;
    for (const advert& ad : adverts) {
        text += usage_line(std::to_string(ad.id), ad.image, ad.shows, ad.clicks);
        shows += ad.shows;
        clicks += ad.clicks;
    }
    // The counts stay in memory, so after a failure the next flush brings the file up to date.
    (void)file_replace(file_ad("usage.txt"), text + usage_line("", "Total", shows, clicks));
}

std::string file_ad(std::string_view name) {
    return file_root("ads/" + std::string(name));
}

bool ad_is_elsewhere(const advert& ad) {
    return lib_stri_begins_with(ad.image, "http://") || lib_stri_begins_with(ad.image, "https://");
}

bool ad_is_page(const advert& ad) {
    return !ad_is_elsewhere(ad) && str_contains(ad.image, ".htm");
}

std::string ad_image(const advert& ad) {
    return ad_is_elsewhere(ad) ? ad.image : "/ads/" + ad.image;
}

const advert* ad_choose_random(bool client) {
    const auto weight_of = [client](const advert& ad) { return !client || suits_client(ad) ? ad.weight : 0; };
    int64_t total = 0;
    for (const advert& ad : adverts) total += weight_of(ad);
    if (total == 0) return client && !adverts.empty() && suits_client(adverts[0]) ? &adverts[0] : nullptr;

    int64_t draw = (int64_t(lib_rand()) << 31 | lib_rand()) % total;
    return &*std::ranges::find_if(adverts, [&](const advert& ad) { return (draw -= weight_of(ad)) < 0; });
}

const advert* ad_do_show(int id) {
    return count(find_by(id, &advert::id), &advert::shows);
}

const advert* ad_do_click(int id) {
    return count(find_by(id, &advert::id), &advert::clicks);
}

const advert* ad_show_file_name(std::string_view image) {
    return count(find_by(image, &advert::image), &advert::shows);
}
