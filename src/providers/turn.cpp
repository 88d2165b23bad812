#include "providers/turn.h"

#include <algorithm>

#include "base/failure.h"
#include "providers/agent_programs.h"
#include "providers/agent_run.h"
#include "providers/chat.h"
#include "store/records.h"

namespace providers {

namespace {

// Function that carries out tasks for accounts of one method, other than agent programs. It sends the task's
// `requestMessages`, which the user has approved.
struct Road {
    std::string_view method;
    Turn (*run)(Run& run, const Json& account);
};

constexpr Road roads[] = {
    {"ollama", chat_with_ollama},
    {"api", chat_with_service},
};

Json load_account(const Run& run) {
    const auto db = run.profile().workspace.lock();
    const auto account = store::load_needed(*db, store::Table::accounts, base::text(run.task(), "accountId"));
    if (!account) throw Failure{"Account removed"};
    return *account;
}

}  // namespace

Turn run_turn(Run& run) {
    const Json account = load_account(run);
    const std::string_view method = base::text(account, "method");
    if (find_agent_program(method)) return run_agent_program(run, account);
    const Road* const road = std::ranges::find(roads, method, &Road::method);
    if (road == std::end(roads)) {
        throw Failure{
            "Zozeva chat requires a supported, approved OVRELA bridge; status alone is not a "
            "connection"};
    }
    return road->run(run, account);
}

}  // namespace providers
