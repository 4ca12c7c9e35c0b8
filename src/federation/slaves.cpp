#include "federation/slaves.h"

#include <algorithm>
#include <set>
#include <unordered_map>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/vars.h"
#include "discussions/group.h"
#include "federation/hosts_rebuild.h"
#include "federation/link_groups.h"
#include "federation/master.h"
#include "users/user_table.h"

namespace {

constexpr mode_t table_mode = 0600;  // it holds the passwords
constexpr size_t longest_value = 200;
constexpr int password_length = 10;

std::vector<slaves> table;
std::unordered_map<int, size_t> places;  // in the table, by host id

std::string table_file() {
    return file_root("slaves.dat");
}

std::string resend_file() {
    return file_root("slaves_resend.dat");
}

void install(std::vector<slaves> entries) {
    table = std::move(entries);
    places.clear();
    for (size_t place = 0; place < table.size(); place++) places[table[place].hid] = place;
}

slaves* find_even_if_ignored(int hid) {
    const auto found = places.find(hid);
    return found == places.end() ? nullptr : &table[found->second];
}

slaves* slaves_find2(std::vector<slaves>& list, int hid) {
    const auto found = std::ranges::find(list, hid, &slaves::hid);
    return found == list.end() ? nullptr : &*found;
}

// ---- slaves.dat

// A block's lines after its "hid", in the order in which they are written. Each is a text or a number.
constexpr struct keyword_row {
    const char* keyword;
    std::string slaves::*text;
    int slaves::*number;
} keywords[] = {
    {"host", &slaves::host, nullptr},
    {"password", &slaves::password, nullptr},
    {"port", nullptr, &slaves::port},
    {"program", &slaves::program, nullptr},
    {"max_groups", nullptr, &slaves::max_groups},
    {"match_ip", &slaves::match_ip, nullptr},
};

std::string slave_write_file(const slaves& entry) {
    std::string block = str_format("hid %d\n", entry.hid);
    for (const keyword_row& row : keywords)
        str_appendf(block, "%s %s\n", row.keyword,
                    (row.text ? entry.*row.text : std::to_string(entry.*row.number)).c_str());
    return block;
}

bool hid_is_usable(int hid) {
    if (hid > slave_max_hid)
        emsg("Slave host id %d to high - maximum allowed is %d\n", hid, slave_max_hid);
    else if (hid < 1)
        emsg("Slave host id %d too low - minimum allowed is 1\n", hid);
    else if (hid == host_id())
        emsg("slave hid (%d) can't be same as master server hid (%d)\n", hid, host_id());
    else
        return true;
    return false;
}

// Null for a block that is refused.
slaves* begin_block(std::vector<slaves>& list, int hid) {
    if (slaves_find2(list, hid)) {
        emsg("duplicate hid %d in %s\n", hid, table_file().c_str());
        return nullptr;
    }
    return hid_is_usable(hid) ? &list.emplace_back(slaves{.hid = hid}) : nullptr;
}

void take_value(slaves& entry, const std::string& keyword, const std::string& value) {
    const auto row =
        std::ranges::find_if(keywords, [&](const auto& each) { return equal_nocase(each.keyword, keyword); });
    if (row == std::end(keywords))  // it may be a misspelt "password"
        emsg("Unknown slave setting in %s (%s ...) \n", table_file().c_str(), keyword.c_str());
    else if (row->text)
        entry.*row->text = value;
    else
        entry.*row->number = str_to_int(value);
}

// Calls `visit` for every line that has two words and is no comment.
void for_each_pair(line_reader& lines, const std::function<void(const std::string&, const std::string&)>& visit) {
    while (const auto line = lines.next())
        if (const auto words = token_split(*line, white_space); words.size() >= 2 && !words[0].starts_with('#'))
            visit(words[0], words[1]);
}

std::string first_word(std::string_view text) {
    const auto end = std::ranges::find_if(text, [](unsigned char byte) { return byte <= ' ' || byte == 127; });
    return stringwidth({text.begin(), end}, longest_value);
}

// The first line of that key gets the value, or such a line is added. Comments are dropped.
bool set_starting_line(const std::string& path, const std::string& key, const std::string& value) {
    imsg("set_starting_line(%s,%s,%s)\n", path.c_str(), key.c_str(), value.c_str());
    const std::string new_line = key + " " + value + "\n";
    std::string text;
    bool replaced = false;
    line_reader lines(path);
    while (const auto line = lines.next()) {
        if (line->starts_with('#')) continue;
        const bool is_it = !replaced && get_word(*line, 0) == key;
        text += is_it ? new_line : std::string(*line) + "\n";
        replaced |= is_it;
    }
    return !lines.failed() && file_replace(path, replaced ? text : text + new_line);
}

}  // namespace

// ---- The table

std::vector<slaves> slaves_load2() {
    std::vector<slaves> list;
    line_reader lines(table_file());
    if (!lines.is_open()) imsg("Could not find slaves data file %s\n", table_file().c_str());
    slaves* current = nullptr;
    for_each_pair(lines, [&](const std::string& keyword, const std::string& value) {
        if (equal_nocase(keyword, "hid"))
            current = begin_block(list, str_to_int(value));
        else if (current)
            take_value(*current, keyword, value);
    });

    line_reader marks(resend_file());
    for_each_pair(marks, [&](const std::string& hid, const std::string& flag) {
        if (slaves* entry = slaves_find2(list, str_to_int(hid))) entry->resend = str_to_int(flag) != 0;
    });

    // So the watch of the links still finds the loss of one, and still ends the time of grace.
    for (slaves& entry : list) {
        const slaves* known = find_even_if_ignored(entry.hid);
        entry.connected = known && known->connected;
        entry.last_contact = known ? known->last_contact : 0;
    }
    return list;
}

void slaves_load() {
    imsg("slaves_load()\n");
    install(slaves_load2());
    if (slaves_is_ignoring())
        emsg("%s can not be both a master and a slave - Assuming we are a slave (i.e. we will use the master setting "
             "in %s and ignore the slaves specified in slaves.dat\n",
             kalto_program_name().c_str(), "parlevosvr.ini");
    master_drop_strangers();
    slaves_check_max_groups();
}

void slaves_free() {
    install({});
}

bool slaves_is_ignoring() {
    return !table.empty() && ini_def(setting::master);
}

bool slaves_exist() {
    return !slaves_list().empty();
}

std::span<slaves> slaves_list() {
    return slaves_is_ignoring() ? std::span<slaves>() : table;
}

slaves* slaves_find(int hid) {
    return slaves_is_ignoring() ? nullptr : find_even_if_ignored(hid);
}

bool slaves_valid(int hid, std::string_view password) {
    const slaves* entry = slaves_find(hid);
    return entry && secret_equal(password, entry->password);
}

// ---- Changing it

bool slave_set(slaves entry) {
    entry.password = str_trim(entry.password);
    if (first_word(entry.password) != entry.password) return false;  // the slave would send the whole one
    entry.match_ip = str_join(token_split(entry.match_ip, " ,"), ",");
    for (const keyword_row& row : keywords)
        if (row.text) entry.*row.text = first_word(str_trim(entry.*row.text));
    if (!hid_is_usable(entry.hid) || entry.host.empty()) return false;
    // One that never had a password keeps working, but a new one gets in only with it.
    const slaves* known = find_even_if_ignored(entry.hid);
    if (entry.password.empty() && (!known || !known->password.empty())) return false;
    if (entry.program.empty()) entry.program = slave_default_program;
    if (entry.port <= 0) entry.port = slave_default_port;

    if (places.try_emplace(entry.hid, table.size()).second) table.push_back({.hid = entry.hid});
    slaves& stored = *find_even_if_ignored(entry.hid);
    entry.connected = stored.connected;
    entry.resend = stored.resend;
    entry.last_contact = stored.last_contact;
    stored = std::move(entry);
    return true;
}

// Comments and empty lines stay where they are, and each block stays where its "hid" was.
bool slaves_save() {
    std::string text;
    std::set<int> written;
    line_reader lines(table_file());
    while (const auto line = lines.next()) {
        if (line->empty() || line->starts_with('#')) text.append(*line) += '\n';
        if (!equal_nocase(get_word(*line, 0), "hid")) continue;
        const slaves* entry = find_even_if_ignored(str_to_int(get_word(*line, 1)));
        if (entry && written.insert(entry->hid).second) text += slave_write_file(*entry);
    }
    for (const slaves& entry : table)
        if (!written.contains(entry.hid)) text += "\n" + slave_write_file(entry) + "\n";
    return !lines.failed() &&
           file_replace(table_file(), text, {.mode = table_mode, .temp_path = file_root("slaves.tmp"), .sync = true});
}

void slaves_apply() {
    if (!kalto_isslave()) kalto_set_role(slaves_exist() ? server_role::master : server_role::stand_alone);
    slaves_check_max_groups();
    hosts_reload_from_slaves();
}

bool slave_delete(int hid) {
    if (!find_even_if_ignored(hid)) return false;
    const std::vector<slaves> before = table;
    std::vector<slaves> others = before;
    std::erase_if(others, [hid](const slaves& entry) { return entry.hid == hid; });
    install(std::move(others));
    if (!slaves_save()) {
        install(before);
        return false;
    }
    if (kalto_isslave()) return true;  // the users and groups of that id are our master's business

    master_drop_strangers();
    if (!user_delete_with_hid(hid)) emsg("Could not delete all users of slave %d\n", hid);
    group_delete_all_groups_of_host(hid);
    hosts_update_from_slaves_now();  // here, for after its last slave a server is no master and keeps its table
    slaves_apply();
    return true;
}

bool slave_register(slaves& entry) {
    entry.hid = slave_next_unused_hid() + 1;  // the id between is the one that the administrator's page offers
    entry.password = lib_pass_new2(password_length);
    const std::vector<slaves> before = table;
    if (!slave_set(entry) || !slaves_save()) {
        install(before);
        return false;
    }
    entry = *find_even_if_ignored(entry.hid);
    slaves_apply();
    return true;
}

int slave_next_unused_hid() {
    int highest = std::max(1, host_id());
    for (const slaves& entry : table) highest = std::max(highest, entry.hid);
    if (vars.last_slave_hid < highest) {
        vars.last_slave_hid = highest;
        vars_save();
    }
    return vars.last_slave_hid + 1;
}

bool slave_setresend(int hid, bool resend) {
    imsg("slave_setresend(%d,%d)\n", hid, resend);
    if (slaves* entry = find_even_if_ignored(hid)) entry->resend = resend;
    return set_starting_line(resend_file(), std::to_string(hid), resend ? "1" : "0");
}
