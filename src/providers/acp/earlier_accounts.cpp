#include "providers/acp/earlier_accounts.h"

#include "providers/acp/models.h"
#include "store/records.h"

namespace providers::acp {

void tell_efforts_apart(store::Workspace& workspace) {
    const auto db = workspace.lock();
    for (const store::Record& stored : load_records(*db, store::Table::accounts)) {
        if (!base::is_text(*stored, "method", "acp") || base::member(*stored, "modelEfforts").is_object())
            continue;
        Json offered = Json::array();
        for (const std::string& name : base::texts(*stored, "models"))
            offered.push_back({{"modelId", name}});
        const Json told = read_models({{"models", {{"availableModels", std::move(offered)}}}});
        if (told["modelEfforts"].empty()) continue;
        Json account = *stored;
        account.update(told);
        save_record(*db, store::Table::accounts, account);
    }
}

}  // namespace providers::acp
