// sqlite_peer.h: a database to measure against, at its fastest settings that survive a killed process.
#pragma once

#include <sqlite3.h>

#include <initializer_list>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "compare.h"

// Wraps one SQLite connection and owns the statements prepared on it. Callers keep the plain
// handles that prepare returns and pass them to run as often as they like; the handles are valid
// as long as the object. Errors go to require.
class sqlite_peer {
public:
    sqlite_peer(const std::string& path, const std::string& schema) {
        require(sqlite3_open(path.c_str(), &db_) == SQLITE_OK, "opening SQLite");
        execute("PRAGMA journal_mode=WAL; PRAGMA synchronous=OFF;" + schema);
    }
    ~sqlite_peer() {
        // Statements go first, because sqlite3_close refuses to close a connection that still has
        // some.
        for (sqlite3_stmt* each : statements_) sqlite3_finalize(each);
        sqlite3_close(db_);
    }

    void execute(const std::string& sql) {
        require(sqlite3_exec(db_, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK, sql);
    }

    sqlite3_stmt* prepare(const char* sql) {
        // SQLite writes the handle straight into the new element, whose address may change with
        // the next prepare.
        require(sqlite3_prepare_v2(db_, sql, -1, &statements_.emplace_back(), nullptr) == SQLITE_OK, sql);
        return statements_.back();
    }

    // How many rows it gave.
    static int run(sqlite3_stmt* statement, std::initializer_list<std::variant<int64_t, std::string_view>> values) {
        // Places count from 1. SQLITE_STATIC makes no copy, so the texts must last until the
        // stepping is done.
        for (int place = 1; const auto& value : values)
            if (const auto* text = std::get_if<std::string_view>(&value))
                sqlite3_bind_text(statement, place++, text->data(), int(text->size()), SQLITE_STATIC);
            else
                sqlite3_bind_int64(statement, place++, std::get<int64_t>(value));
        int rows = 0;
        while (sqlite3_step(statement) == SQLITE_ROW) rows++;
        // The reset returns the error that ended the stepping, if there was one.
        if (sqlite3_reset(statement) != SQLITE_OK) require(false, sqlite3_sql(statement));
        return rows;
    }

private:
    sqlite3* db_ = nullptr;
    std::vector<sqlite3_stmt*> statements_;
};
