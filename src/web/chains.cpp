#include "web/chains.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "core/chan.h"
#include "hosts/hosts.h"
#include "web/admin_rights.h"
#include "web/form.h"
#include "web/reply.h"
#include "web/request.h"

namespace {

// The administrator's commands are tried after this row of the local chain.
constexpr int last_before_admin = 99;

struct merged_chain {
    std::vector<command_row> rows;
    // The index, made at the first request: by then all tables are in.
    bool indexed = false;
    text_map<const command_row*> by_name;
    std::vector<const command_row*> by_pattern;  // the prefixes and the paths
};

// Tables are handed over while the program starts, in any order; hence these two are made on first use.
merged_chain& unindexed_chain(chain which) {
    static std::array<merged_chain, size_t(chain::by_path) + 1> chains;
    return chains[size_t(which)];
}

text_map<command_handler>& host_commands() {
    static text_map<command_handler> handlers;
    return handlers;
}

const merged_chain& indexed_chain(chain which) {
    merged_chain& merged = unindexed_chain(which);
    if (merged.indexed) return merged;
    std::ranges::stable_sort(merged.rows, {}, &command_row::position);
    for (const command_row& row : merged.rows) {
        if (row.kind == match::prefix || row.kind == match::path)
            merged.by_pattern.push_back(&row);
        else
            merged.by_name.emplace(row.name, &row);
    }
    merged.indexed = true;
    return merged;
}

bool path_lies_in(std::string_view name) {
    const std::string_view path = cur.chan && cur.chan->head ? std::string_view(cur.chan->head->path) : "";
    return path.starts_with(name) && (path.size() == name.size() || path[name.size()] == '/');
}

bool matches(const command_row& row, std::string_view cmd) {
    switch (row.kind) {
    case match::exact: return cmd == row.name;
    case match::prefix: return cmd.starts_with(row.name);
    case match::path: return path_lies_in(row.name);
    case match::button: return ispressed(row.name);
    case match::without_token: return !form_def("tok") && iseither(cmd, row.name);
    case match::either:
    case match::pre_action: return iseither(cmd, row.name);
    }
    return false;
}

// The only rows that can match: those named by the command or by a field, and the few patterns. By position.
std::vector<const command_row*> candidates(chain which, std::string_view cmd) {
    const merged_chain& merged = indexed_chain(which);
    std::vector<const command_row*> found;
    const auto consider = [&](std::string_view name) {
        if (const auto named = merged.by_name.find(name); named != merged.by_name.end()) found.push_back(named->second);
    };
    const auto consider_field = [&](const tpl_entry& field) {
        const std::string_view name = field.name;
        if (!field.value.empty()) consider(name.ends_with(".x") ? name.substr(0, name.size() - 2) : name);
    };
    consider(cmd);
    tpl_list_each(form_vars(), consider_field);
    tpl_list_each(query_vars(), consider_field);
    for (const command_row* row : merged.by_pattern)
        if (matches(*row, cmd)) found.push_back(row);
    std::ranges::sort(found);  // the rows lie in one vector, by position
    found.erase(std::unique(found.begin(), found.end()), found.end());
    return found;
}

bool may_be_sent(const command_row& row) {
    if (row.from == sent_from::any_form) return any_form_check();
    return row.from != sent_from::own_form || own_form_check();
}

bool run_first(std::span<const command_row* const> rows, chan& c, std::string_view cmd) {
    for (const command_row* row : rows) {
        if (!matches(*row, cmd)) continue;
        const size_t written = cmd_get_hbuf().size();
        cur.only_shows = row->from == sent_from::any_page && cmd == row->name;
        if (may_be_sent(*row)) row->handler(c);
        if (row->kind != match::pre_action || cmd_get_hbuf().size() != written) return true;
    }
    return false;
}

bool run_chain(chain which, chan& c, std::string_view cmd) {
    return run_first(candidates(which, cmd), c, cmd);
}

const command_table commands{
    {chain::no_user, 37, "host_cmd", match::exact, cmd_host},
};

}  // namespace

command_table::command_table(std::span<const command_row> rows) {
    for (const command_row& row : rows) unindexed_chain(row.in).rows.push_back(row);
}

command_table::command_table(std::initializer_list<command_row> rows)
    : command_table(std::span(rows.begin(), rows.size())) {}

host_command_table::host_command_table(std::initializer_list<host_command_row> rows) {
    for (const host_command_row& row : rows) host_commands().emplace(row.name, row.handler);
}

std::span<const command_row> chain_rows(chain which) {
    return indexed_chain(which).rows;
}

bool command_only_shows(std::string_view cmd) {
    const auto is_it = [&](const command_row& row) { return row.name == cmd && row.from == sent_from::any_page; };
    const auto has_it = [&](chain which) { return std::ranges::any_of(chain_rows(which), is_it); };
    return has_it(chain::any_user) || has_it(chain::local_user) || has_it(chain::admin_user);
}

bool process_first_commands(chan& c, std::string_view cmd) {
    return run_chain(chain::first, c, cmd);
}

bool process_no_user_commands(chan& c, std::string_view cmd) {
    return run_chain(chain::no_user, c, cmd);
}

bool process_update_commands(chan& c, std::string_view cmd) {
    return run_chain(chain::update, c, cmd);
}

bool process_any_user_commands(chan& c, std::string_view cmd) {
    return run_chain(chain::any_user, c, cmd);
}

bool process_admin_user_commands(chan& c, std::string_view cmd) {
    return run_chain(chain::admin_user, c, cmd);
}

bool process_local_user_commands(chan& c, std::string_view cmd) {
    const std::vector<const command_row*> rows = candidates(chain::local_user, cmd);
    const auto late = std::ranges::upper_bound(rows, last_before_admin, {}, &command_row::position);
    return run_first({rows.begin(), late}, c, cmd) || process_admin_user_commands(c, cmd) ||
           run_first({late, rows.end()}, c, cmd);
}

bool process_no_or_any_user_commands(chan& c, std::string_view cmd) {
    return run_chain(chain::by_path, c, cmd);
}

void cmd_host(chan& c) {
    cur.reply.content = "text/plain";  // answers quote what users have written, and a browser can be sent here too
    const int hid = form_find_int("host_id");
    imsg("Receiving cmd_host with host_id=%d\n", hid);
    // One that runs on a server's machine has that server's address.
    if (c.head && head_is_from_browser(*c.head)) return void(hprint("0 A browser is no host\r\n"));
    if (std::string reason; !host_from_ip_ok(hid, c.fd, reason)) {
        hprintf("0 %s\r\n", reason.c_str());
        return;
    }
    imsg("Host checks out ok\n");
    const std::string& name = form_find("host_cmd");
    if (const auto known = host_commands().find(name); known != host_commands().end()) return known->second(c);
    imsg("Invalid remote host command [%s]\n", name.c_str());
    hprintf("0 Invalid remote host command [%s]\r\n", cmd_echo(name).c_str());
}
