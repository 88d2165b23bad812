#include "accounts/import_account.h"

#include "base/failure.h"
#include "store/records.h"

namespace accounts {

using store::Table;

std::string account_for_import(store::Connection& db, std::string_view provider) {
    constexpr struct {
        std::string_view provider;
        const char* alias;
        const char* method;
    } sources[] = {
        {"openai", "ChatGPT (import)", "codex"},
        {"gemini", "Gemini (import)", "api"},
        {"anthropic", "Claude (import)", "claude-code"},
    };
    for (const store::Record& account : load_records(db, Table::accounts))
        if (base::is_text(*account, "provider", provider)) return std::string{base::text(*account, "id")};

    for (const auto& source : sources) {
        if (source.provider != provider) continue;
        const std::string id = "import-" + std::string{provider};
        save_record(db, Table::accounts,
                    {{"id", id},
                     {"alias", source.alias},
                     {"provider", provider},
                     {"method", source.method},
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
    throw Failure{"Choose a supported export provider"};
}

}  // namespace accounts
