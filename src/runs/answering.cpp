#include "runs/answering.h"

#include <algorithm>

#include "accounts/limits.h"
#include "runs/routing.h"
#include "runs/title.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/page/run_lists.h"
#include "store/records.h"
#include "store/rights.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

// Keeps the chat on the account that it has used before, if possible: agent programs remember its messages.
void stay(Connection& db, std::string_view conversation, accounts::Wanted wanted, Answering& answering) {
    const Record header = store::load_header(db, conversation);
    if (!header || !base::is_text(*header, "type", "native")) return;
    std::vector<std::string> ids{store::account_with_files(db, conversation),
                                 std::string{base::text(*header, "accountId")}};
    const bool has_files = !ids.front().empty();
    wanted.files |= has_files;
    const std::vector<Route> routes = automatic_routes(db, "planning", "", wanted);
    if (has_files)  // other accounts that accept files can read them again
        for (const Route& route : routes)
            ids.emplace_back(base::text(*route.account, "id"));
    for (const std::string& id : ids) {
        const auto route = std::ranges::find_if(
            routes, [&](const Route& one) { return base::is_text(*one.account, "id", id); });
        if (route == routes.end() || !accounts::read_limits(db, *route->account).take_work) continue;
        answering.account = id;
        if (route->has_chosen_model) answering.model = route->model;
        return;
    }
}

}  // namespace

Answering answering_in(Connection& db, const Json& agent, std::string_view conversation, bool has_files) {
    Json choice = base::member(*store::load_organization(db, conversation), "chatChoice");
    const std::string_view chosen = base::text(choice, "accountId");
    const Record account = store::load_record(db, Table::accounts, chosen);
    const bool is_chosen = account && base::is_text(*account, "status", "connected");
    if (!chosen.empty() && !is_chosen) choice = Json();
    const Json& means = is_chosen ? choice : agent;
    Answering answering{wished_account(means), std::string{base::text(means, "model")},
                        std::string{base::text(choice, "effort")}, is_chosen};
    if (answering.account == "auto" && answering.model.empty())
        stay(db, conversation, {store::rights_of_agent(agent), has_files}, answering);
    return answering;
}

std::string new_conversation(Connection& db, std::string_view account, std::string_view project,
                             std::string_view agent, std::string_view title, const std::string& id) {
    const Record worker = store::load_record(db, Table::agents, agent);
    const Json& means = worker ? *worker : Json();
    const Route route = route_account(db, "planning", account.empty() ? wished_account(means) : account, "",
                                      {store::rights_of_agent(means)});
    store::Savepoint savepoint{db, "new_conversation"};
    const std::string made =
        store::create_conversation(db, base::text(*route.account, "id"), project, agent, id);
    title_conversation(db, made, title);
    savepoint.release();
    return made;
}

}  // namespace runs
