#include "web/routes.h"

#include <algorithm>
#include <vector>

#include "base/lib_text.h"

namespace {

// The longest prefix first. Tables are handed over while the program starts, in any order; hence made on first use.
std::vector<route>& all_routes() {
    static std::vector<route> routes;
    return routes;
}

bool fits(const route& row, std::string_view path) {
    if (!row.prefix.ends_with('#')) return path.starts_with(row.prefix);
    const size_t digit = row.prefix.size() - 1;
    return path.size() > digit && ascii_isdigit(path[digit]) && path.starts_with(row.prefix.substr(0, digit));
}

}  // namespace

route_table::route_table(std::initializer_list<route> rows) {
    std::vector<route>& routes = all_routes();
    routes.insert(routes.end(), rows);
    std::ranges::sort(routes, std::greater(), [](const route& row) { return row.prefix.size(); });
}

const route* route_of(std::string_view path) {
    const std::vector<route>& routes = all_routes();
    const auto found = std::ranges::find_if(routes, [&](const route& row) { return fits(row, path); });
    return found == routes.end() ? nullptr : &*found;
}
