#include "connections/scope.h"

#include "accounts/methods.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/records.h"

namespace connections {

using store::Table;

Scope check_connection_scope(store::Connection& db, const Json& payload) {
    const auto account_id = base::optional_text(payload, "accountId");
    if (!account_id) throw Failure{"Choose an AI account"};
    const store::Record account = store::load_record_strict(db, Table::accounts, *account_id);
    if (!account) throw Failure{"Account not found"};
    if (!accounts::method_of(*account).github) throw Failure{"Choose a Codex or Claude account"};

    const auto agent = base::optional_text(payload, "agentId");
    if (!agent) throw Failure{"Choose an agent"};
    const std::string lowered = base::lower(*agent);
    if (lowered == "zozeva" || lowered == "ovrela" || !store::has_record(db, Table::agents, *agent))
        throw Failure{"Choose an existing supported agent"};

    const std::string project{base::text(payload, "projectId")};
    if (project.empty()) throw Failure{"Choose a specific project"};
    if (!store::has_record(db, Table::projects, project)) throw Failure{"Project not found"};
    return {*agent, account, project};
}

std::string digest_json_value(const Json& value) {
    return base::sha256_hex(base::serialize_json(value));
}

}  // namespace connections
