#include "accounts/import_account.h"

#include <algorithm>

#include "base/failure.h"
#include "store/records.h"

namespace accounts {

using store::Table;

namespace {

constexpr struct Source {
    std::string_view provider;
    const char* alias;
    const char* method;
} sources[] = {
    {"openai", "ChatGPT (import)", "codex"},
    {"gemini", "Gemini (import)", "api"},
    {"anthropic", "Claude (import)", "claude-code"},
};

// Returns the account of the last import from this provider, even if it has been deleted. Chats are only
// recognized as already imported under the same account.
std::string account_of_earlier_imports(store::Connection& db, const Source& source) {
    store::Rows rows = db.query(
        "SELECT account_id FROM conversations c WHERE provider IN(?1,?2) AND "
        "EXISTS(SELECT 1 FROM source_records WHERE conversation_id=c.id) ORDER BY rowid DESC LIMIT 1",
        source.provider, source.method);
    return rows.next() ? rows.text_copy(0) : "";
}

std::string first_account(store::Connection& db, std::string_view provider) {
    for (const store::Record& account : load_records(db, Table::accounts))
        if (base::text_equals(*account, "provider", provider)) return std::string{base::text(*account, "id")};
    return {};
}

}  // namespace

std::string account_for_import(store::Connection& db, std::string_view provider) {
    const auto* const source = std::ranges::find(sources, provider, &Source::provider);
    const bool is_known = source != std::end(sources);
    std::string id = is_known ? account_of_earlier_imports(db, *source) : "";
    if (id.empty()) id = first_account(db, provider);
    if (store::has_record(db, Table::accounts, id)) return id;
    if (!is_known) throw Failure{"Choose a supported export provider"};
    if (id.empty()) id = "import-" + std::string{provider};
    save_record(db, Table::accounts,
                {{"id", id},
                 {"alias", source->alias},
                 {"provider", provider},
                 {"method", source->method},
                 {"profile", "isolated"},
                 {"status", "not-configured"},
                 {"models", Json::array()},
                 {"capabilities", Json::array()},
                 {"diagnostics", "Imported history only"},
                 {"executable", nullptr},
                 {"endpoint", nullptr},
                 {"lastSuccess", nullptr},
                 {"usage", nullptr}});
    return id;
}

}  // namespace accounts
