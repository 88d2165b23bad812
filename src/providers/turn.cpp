#include "providers/turn.h"

#include <algorithm>

#include "base/failure.h"
#include "providers/agent_run.h"
#include "providers/chat.h"
#include "store/records.h"

namespace providers {

namespace {

// Every way to an answer: the account's method, and what carries out the task with such an account. The
// task's `requestMessages` are what was approved.
struct Road {
    std::string_view method;
    Turn (*run)(Run& run, const Json& account);
};

const std::vector<Road>& roads() {
    static const std::vector<Road> all = {
        {"ollama", chat_with_ollama},
        {"api", chat_with_service},
        {"claude-code", run_agent_program},
    };
    return all;
}

Json load_account(const Run& run) {
    const auto db = run.profile().workspace.lock();
    const auto account = store::load_record(*db, store::Table::accounts, base::text(run.task(), "accountId"));
    if (!account) throw Failure{"Account removed"};
    return *account;
}

}  // namespace

Turn run_turn(Run& run) {
    const Json account = load_account(run);
    const std::string_view method = base::text(account, "method");
    const auto road = std::ranges::find(roads(), method, &Road::method);
    if (road == roads().end()) {
        throw Failure{
            "Zozeva chat requires a supported, approved OVRELA bridge; status alone is not a "
            "connection"};
    }
    return road->run(run, account);
}

}  // namespace providers
