#include "runs/chat_account.h"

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
void prefer_previous_account(Connection& db, std::string_view conversation,
                             accounts::Requirements requirements, ChatAccount& chat_account) {
    const Record header = store::load_header(db, conversation);
    if (!header || !base::text_equals(*header, "type", "native")) return;
    std::vector<std::string> ids{store::account_with_files(db, conversation),
                                 std::string{base::text(*header, "accountId")}};
    const bool has_files = !ids.front().empty();
    requirements.files |= has_files;
    const std::vector<Route> routes = automatic_routes(db, "planning", "", requirements);
    if (has_files)  // other accounts that accept files can read them again
        for (const Route& route : routes)
            ids.emplace_back(base::text(*route.account, "id"));
    for (const std::string& id : ids) {
        const auto route = std::ranges::find_if(
            routes, [&](const Route& one) { return base::text_equals(*one.account, "id", id); });
        if (route == routes.end() || !accounts::read_limits(db, *route->account).accepts_work) continue;
        chat_account.account = id;
        if (route->has_chosen_model) chat_account.model = route->model;
        return;
    }
}

}  // namespace

ChatAccount choose_chat_account(Connection& db, const Json& agent, std::string_view conversation,
                                bool has_files) {
    Json choice = base::member(*store::load_organization(db, conversation), "chatChoice");
    const std::string_view chosen = base::text(choice, "accountId");
    const Record account = store::load_record(db, Table::accounts, chosen);
    const bool is_chosen = account && base::text_equals(*account, "status", "connected");
    if (!chosen.empty() && !is_chosen) choice = Json();
    const Json& settings = is_chosen ? choice : agent;
    ChatAccount chat_account{preferred_account(settings), std::string{base::text(settings, "model")},
                             std::string{base::text(choice, "effort")}, is_chosen};
    if (chat_account.account == "auto" && chat_account.model.empty())
        prefer_previous_account(db, conversation, {store::rights_of_agent(agent), has_files}, chat_account);
    return chat_account;
}

std::string new_conversation(Connection& db, std::string_view account, std::string_view project,
                             std::string_view agent, std::string_view title, const std::string& id) {
    const Record worker = store::load_record(db, Table::agents, agent);
    const Json& settings = worker ? *worker : Json();
    const Route route = route_account(db, "planning", account.empty() ? preferred_account(settings) : account,
                                      "", {store::rights_of_agent(settings)});
    store::Savepoint savepoint{db, "new_conversation"};
    const std::string new_id =
        store::create_conversation(db, base::text(*route.account, "id"), project, agent, id);
    title_conversation(db, new_id, title);
    savepoint.release();
    return new_id;
}

}  // namespace runs
