#include "store/settings.h"

#include "base/failure.h"
#include "base/localize.h"
#include "base/time.h"
#include "store/local_state.h"
#include "store/records.h"

namespace store {

std::string interface_language(Connection& db) {
    try {
        const Record chosen = load_record(db, Table::settings, "ui-language");
        const std::string_view language = chosen ? base::text(*chosen, "language") : "";
        if (base::is_language(language)) return std::string{language};
    } catch (const Failure&) {
        // The caller has a more important error to report.
    }
    return "en";
}

void back_up_local_state(Connection& db) {
    const auto file = db.file().parent_path() / "quarn-v1.sqlite3";
    try {
        if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(file))) return;
        const auto values = LocalState{file}.load();
        if (values.empty()) return;
        save_record(db, Table::settings,
                    {{"id", "local-preferences"},
                     {"kind", "local-preferences"},
                     {"values", values},
                     {"at", base::now_seconds()}});
    } catch (const std::exception&) {
        // A backup without these preferences is better than none.
    }
}

}  // namespace store
