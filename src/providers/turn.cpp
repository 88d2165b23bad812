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
struct MethodHandler {
    std::string_view method;
    Turn (*run)(Run& run, const Json& account);
};

constexpr MethodHandler method_handlers[] = {
    {"ollama", chat_with_ollama},
    {"api", chat_with_service},
};

Json load_account(const Run& run) {
    const auto db = run.profile().workspace.lock();
    const auto account =
        store::load_record_strict(*db, store::Table::accounts, base::text(run.task(), "accountId"));
    if (!account) throw Failure{"Account removed"};
    return *account;
}

}  // namespace

Turn run_turn(Run& run) {
    const Json account = load_account(run);
    const std::string_view method = base::text(account, "method");
    if (find_agent_program(method)) return run_agent_program(run, account);
    const MethodHandler* const handler = std::ranges::find(method_handlers, method, &MethodHandler::method);
    if (handler == std::end(method_handlers)) {
        throw Failure{
            "Zozeva chat requires a supported, approved OVRELA bridge; status alone is not a "
            "connection"};
    }
    return handler->run(run, account);
}

}  // namespace providers
