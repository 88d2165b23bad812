#include "providers/acp/account_migration.h"

#include "providers/acp/models.h"
#include "store/records.h"

namespace providers::acp {

void migrate_model_efforts(store::Workspace& workspace) {
    const auto db = workspace.lock();
    for (const store::Record& stored : load_records(*db, store::Table::accounts)) {
        if (!base::text_equals(*stored, "method", "acp") || base::member(*stored, "modelEfforts").is_object())
            continue;
        Json offered = Json::array();
        for (const std::string& name : base::texts(*stored, "models"))
            offered.push_back({{"modelId", name}});
        const Json models = read_models({{"models", {{"availableModels", std::move(offered)}}}});
        if (models["modelEfforts"].empty()) continue;
        Json account = *stored;
        account.update(models);
        save_record(*db, store::Table::accounts, account);
    }
}

}  // namespace providers::acp
