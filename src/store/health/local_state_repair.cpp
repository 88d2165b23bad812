#include "store/health/local_state_repair.h"

#include "base/failure.h"
#include "platform/seal.h"
#include "store/health/damaged_table.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"
#include "store/records.h"

namespace health {

namespace {

namespace fs = std::filesystem;
using store::Connection;

struct Contents {
    Json values = Json::object();
    bool is_whole = true;  // every value opened
};

Contents read_contents(Connection& db) {
    Contents found;
    const auto add_value = [&](sqlite3_stmt* row) {
        const auto text = [&](int column) {
            const auto* const bytes = static_cast<const char*>(sqlite3_column_blob(row, column));
            return std::string{bytes ? bytes : "",
                               static_cast<std::size_t>(sqlite3_column_bytes(row, column))};
        };
        try {
            found.values[text(1)] = platform::open_sealed(text(2));
        } catch (const Failure&) {
            found.is_whole = false;
        }
    };
    if (!DamagedTable{db, "state"}.read(DamagedTable::skip, add_value)) found.is_whole = false;
    return found;
}

// Whether only some values open. If none does, the key is missing and the file may be intact.
bool has_lost_values(const fs::path& file) {
    try {
        Connection db{file, Connection::read_only};
        const Contents contents = read_contents(db);
        return !contents.is_whole && !contents.values.empty();
    } catch (const Failure&) {
        return false;  // nothing was saved yet
    }
}

Json rescued_values(const fs::path& file) {
    try {
        Connection db{file, Connection::read_only};
        return read_contents(db).values;
    } catch (const Failure&) {
        return Json::object();
    }
}

void move_state_aside(const fs::path& profile) {
    const fs::path aside = new_replaced_database_folder(profile);
    for (const char* const suffix : {"-wal", "-shm", "-journal", ""}) {
        const fs::path name = with_suffix(state_file, suffix);
        if (fs::exists(profile / name)) move_file(profile / name, aside / name);
    }
}

bool can_read_state(const fs::path& file) {
    Connection db{file, Connection::read_only};
    store::Rows rows = db.query("SELECT value FROM state LIMIT 1");
    if (!rows.next()) return true;
    try {
        platform::open_sealed(rows.text(0));
        return true;
    } catch (const Failure&) {
        return false;
    }
}

Json workspace_values(Connection& workspace) {
    try {
        const store::Record row = store::load_record(workspace, store::Table::settings, "local-preferences");
        if (row && base::member(*row, "values").is_object()) return base::member(*row, "values");
    } catch (const Failure&) {
        // Continues without the workspace's copy.
    }
    return Json::object();
}

}  // namespace

void move_undecryptable_state(const fs::path& profile) {
    std::error_code error;
    if (!fs::exists(profile / manifest_file, error) || !fs::exists(profile / state_file, error)) return;
    try {
        if (!can_read_state(profile / state_file)) move_state_aside(profile);
    } catch (const std::exception&) {
        // Opening the state reports the error.
    }
}

bool needs_new_state(const fs::path& profile) {
    std::error_code error;
    const fs::path file = profile / state_file;
    return !fs::exists(file, error) || is_damaged(file) || has_lost_values(file);
}

std::unique_ptr<store::LocalState> rebuild_state(const fs::path& profile, Connection* workspace) {
    const fs::path file = profile / state_file;
    Json values = workspace ? workspace_values(*workspace) : Json::object();
    std::error_code error;
    if (fs::exists(file, error)) {
        values.update(rescued_values(file));
        move_state_aside(profile);
    }
    // The file gets its final name when it is complete. After an interruption, the next start begins again.
    const fs::path unfinished = with_suffix(file, ".new");
    fs::remove(unfinished, error);
    {
        store::LocalState state{unfinished};
        for (const auto& [key, value] : values.items()) {
            try {
                state.save(key, value.get<std::string>());
            } catch (const std::exception&) {
                // Keeps the other values.
            }
        }
    }
    fs::rename(unfinished, file);
    return std::make_unique<store::LocalState>(file);
}

}  // namespace health
