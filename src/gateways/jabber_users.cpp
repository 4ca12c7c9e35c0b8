/*
 * Keeps the users' gateway accounts in memory and mirrors them in tu.dat, a file of equally long
 * records in which record_index times that length is an entry's place. After the load, a new or
 * changed entry is written when jabber_transport_user_save is called, while a deletion blanks its
 * record at once. The gaps stay until jabber_transport_remove_invalid_entries writes the file anew
 * and renumbers the entries. If the file could not be read, the accounts live in memory alone.
 */
#include "gateways/jabber_users.h"

#include <sys/stat.h>

#include <list>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_fold.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "users/user_table.h"

namespace {

constexpr size_t record_bytes = transport_user_record_bytes;
// The fields begin behind "1", three flags, "--" and a bar.
constexpr size_t fields_begin = 7, fields_limit = 495;
constexpr std::string_view record_end = "|\r\n";
constexpr int max_record_index = 999'999;
constexpr mode_t owner_only = 0600;  // the passwords must be readable, to hand them to a gateway again

// This order is the file's format, for writing and parsing alike: another one would put the fields
// of existing records into the wrong members.
constexpr std::string transport_user::*stored_fields[] = {
    &transport_user::user_name, &transport_user::domain,  &transport_user::suffix,
    &transport_user::name,      &transport_user::account, &transport_user::password,
};

// A list, because its nodes stay put: the pointers and references handed out survive additions and
// the removal of other entries.
text_map<std::list<transport_user>> transport_users;  // by the user name's str_fold
text_map_nocase<int> accounts_at;                     // by domain
int num_transport_users = 0;                          // the highest record index in use
bool file_is_stale = false;
bool file_was_read = false;  // else it is left alone: it may hold what we do not know

std::string file_path() {
    return file_work("tu.dat");
}

std::string padded_record(std::string text) {
    text.resize(record_bytes - record_end.size(), ' ');
    return text.append(record_end);
}

std::string header_record() {
    return padded_record(
        str_format(
            "# WARNING. Although this file is a text file, each new line must start exactly %d bytes on from the previous one. If you modify anything here, make sure trailaing spaces are deleted/added to maintain the same line length.",
            int(record_bytes)) +
        '\0');
}

void write_record(int index, std::string_view record) {
    // Index 0 is the header's place, so entries count from 1. A write that fails below marks the
    // file as stale, and the next jabber_transport_remove_invalid_entries then writes everything
    // out from memory.
    if (index < 1 || index > max_record_index) return emsg("invalid jabber_transport_user with index %d\n", index);
    if (!file_was_read) return;
    disk_file file(file_path(), open_for::updating);
    if (file && file.write_at(int64_t(index) * record_bytes, record) && file.close()) return;
    emsg("failed to save transport user data\n");
    file_is_stale = true;
}

// The caller counts num_transport_users up first, since that becomes the index. Domain and user
// name are keys from here on: deletion looks both up again, so they must not change while the
// entry is held.
transport_user& enter(transport_user entry) {
    entry.record_index = num_transport_users;
    accounts_at[entry.domain]++;
    return transport_users[str_fold(entry.user_name)].emplace_back(std::move(entry));
}

}  // namespace

// ---- Finding

transport_user* jabber_transport_find_user(std::string_view user_name, std::string_view domain) {
    const auto named = transport_users.find(str_fold(user_name));
    if (named == transport_users.end()) return nullptr;
    transport_user* found = nullptr;
    for (transport_user& entry : named->second) {
        if (!equal_nocase(entry.domain, domain)) continue;
        // A name that equals the wanted one but for case beats one that merely folds to the same
        // key; failing that, the first entry of the domain is taken.
        if (!found || equal_nocase(entry.user_name, user_name)) found = &entry;
    }
    return found;
}

transport_user* jabber_transport_find_uid_by_suffix(int uid, std::string_view suffix) {
    for (transport_user* entry : jabber_get_transports_for_user(uid))
        if (!entry->removal_pending && equal_nocase(entry->suffix, suffix)) return entry;
    return nullptr;
}

// Stricter than jabber_transport_find_user: names that only fold alike are passed over, as they
// may be another user's. An unknown uid gives an empty list.
std::vector<transport_user*> jabber_get_transports_for_user(int uid) {
    const Uinf* user = transport_users.empty() ? nullptr : uinfo_find(host_id(), uid);
    const auto named = user ? transport_users.find(str_fold(uinfo_user(user))) : transport_users.end();
    std::vector<transport_user*> entries;
    if (named != transport_users.end())
        for (transport_user& entry : named->second)
            if (equal_nocase(entry.user_name, uinfo_user(user))) entries.push_back(&entry);
    return entries;
}

bool jabber_transport_is_used(std::string_view domain) {
    return accounts_at.contains(domain);
}

// The visitor must not delete the entry it is given, on which the inner loop still stands.
void jabber_transport_users_for_each(const std::function<void(transport_user&)>& visit) {
    for (auto& [user_name, his] : transport_users)
        for (transport_user& entry : his) visit(entry);
}

int jabber_user_to_uid(const transport_user& entry) {
    const Uinf* user = uinfo_find_name(host_id(), entry.user_name);
    return user ? user->uid : 0;
}

// ---- Changing

transport_user& jabber_transport_user_add(std::string_view user_name, std::string_view domain) {
    transport_user entry;
    entry.user_name = user_name;
    entry.domain = domain;
    // After four records the new entry gets index 5. Nothing checks here whether the user already
    // has an account in that domain.
    num_transport_users++;
    return enter(std::move(entry));
}

void jabber_transport_user_save(const transport_user& entry) {
    write_record(entry.record_index, jabber_transport_user_to_bf(entry));
}

void jabber_transport_user_delete_entry(transport_user& entry) {
    // Overwrites the whole record, password included, and its leading 0 makes a load pass over it.
    // This has to precede the removal below, which destroys the entry and leaves the caller's
    // reference dangling.
    write_record(entry.record_index, padded_record("0"));
    file_is_stale = true;
    if (const auto there = accounts_at.find(entry.domain); --there->second == 0) accounts_at.erase(there);
    const auto named = transport_users.find(str_fold(entry.user_name));
    named->second.remove_if([gone = &entry](const transport_user& each) { return &each == gone; });
    if (named->second.empty()) transport_users.erase(named);
}

// ---- The file

void jabber_transport_users_load() {
    jabber_free_transport_users();
    const disk_file file(file_path(), open_for::creating, owner_only);
    const std::optional<std::string> bytes = file ? file.read_up_to(0) : std::nullopt;
    file_was_read = bytes.has_value();
    if (!bytes) return emsg("Gateway accounts will not be saved until the server can read %s\n", file_path().c_str());
    // The mode given at opening counts only for a file that is created then; this narrows one that
    // existed.
    if (fchmod(file.fd(), owner_only) != 0) wmsg("Others may be able to read %s\n", file_path().c_str());

    // Starts behind the header and ignores an incomplete last record. Deleted and unparsable
    // records are counted too, so that each entry gets the index of its real place: if record 2 is
    // deleted, the next is still 3.
    for (size_t at = record_bytes; at + record_bytes <= bytes->size(); at += record_bytes) {
        num_transport_users++;
        const std::string_view record = std::string_view(*bytes).substr(at, record_bytes);
        if (record[0] != '1')
            file_is_stale = true;
        else if (std::optional<transport_user> entry = jabber_transport_user_parse(record))
            enter(std::move(*entry));
    }
    if (bytes->size() >= record_bytes) return;
    file_is_stale = true;  // it lacks its header
    jabber_transport_remove_invalid_entries();
}

void jabber_transport_remove_invalid_entries() {
    if (!file_is_stale || !file_was_read) return;
    file_replacement file(file_path(), {.mode = owner_only});
    file.write(header_record());
    jabber_transport_users_for_each([&](transport_user& entry) { file.write(jabber_transport_user_to_bf(entry)); });
    if (!file.commit()) return;
    // Only after the commit, for if that fails the old file stands and the old indexes must still
    // fit it. Both passes take the same order, so entries at 2, 5 and 6 get 1 to 3 just as they
    // were written.
    num_transport_users = 0;
    jabber_transport_users_for_each([](transport_user& entry) { entry.record_index = ++num_transport_users; });
    file_is_stale = false;
}

void jabber_free_transport_users() {
    transport_users.clear();
    accounts_at.clear();
    num_transport_users = 0;
    file_is_stale = file_was_read = false;
}

std::string jabber_transport_user_to_bf(const transport_user& entry) {
    std::string record = str_format("1%d%d%d--|", entry.registered, entry.available_sent, entry.removal_pending);
    // A field may use what is left up to fields_limit, less one byte for the bar of each later
    // field. The first gets 495 - 7 - 5 = 483; if it takes all of that, the others get 0 but keep
    // their bars.
    for (size_t later_fields = std::size(stored_fields); const auto field : stored_fields)
        record += lib_line_encode(entry.*field, fields_limit - record.size() - --later_fields) + '|';
    return padded_record(std::move(record));
}

std::optional<transport_user> jabber_transport_user_parse(std::string_view record) {
    record = record.substr(0, record.find('\0'));
    if (record.size() <= fields_begin) return {};
    const std::vector<std::string> fields = lib_fields_decode(record.substr(fields_begin), '|');
    // A further piece, the padding, must follow the six fields: it shows that the last one was
    // closed by its bar.
    if (fields.size() <= std::size(stored_fields)) return {};

    transport_user entry;
    for (size_t n = 0; const auto field : stored_fields) entry.*field = fields[n++];
    entry.registered = record[1] == '1';
    entry.available_sent = record[2] == '1';
    entry.removal_pending = record[3] == '1';
    // Derived, not stored: a record that begins with "1110" gives true, one with "1100" false.
    entry.offline_pending = entry.registered && entry.available_sent;
    return entry;
}
