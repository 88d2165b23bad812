#include "phone/views/choices.h"

#include <algorithm>

#include "accounts/methods.h"
#include "accounts/models.h"
#include "base/failure.h"
#include "runs/answering.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/records.h"

namespace phone {

namespace {

using store::Connection;
using store::Record;
using store::Table;
using Texts = std::vector<std::string>;

bool is_usable(const Json& account) {
    return base::is_text(account, "status", "connected") && accounts::method_of(account).agent;
}

// Leaves out "ultra", which some models list but no page offers.
Texts efforts_of(const Json& account, std::string_view model) {
    Texts efforts = base::texts(base::member(account, "modelEfforts"), model);
    std::erase(efforts, "ultra");
    return efforts.empty() ? accounts::method_of(account).efforts : efforts;
}

bool has(const Texts& texts, std::string_view text) {
    return text.empty() || std::ranges::count(texts, text) > 0;
}

Json shown_account(const Json& account) {
    Json models = Json::array();
    for (const std::string& model : accounts::list_account_models_for_phone(account))
        models.push_back({{"id", model}, {"label", model}});
    const Json& efforts = base::member(account, "modelEfforts");
    return {{"id", base::member(account, "id")},
            {"name", base::member(account, "alias")},
            {"method", base::member(account, "method")},
            {"models", std::move(models)},
            {"efforts", accounts::method_of(account).efforts},
            {"modelEfforts", efforts.is_object() ? efforts : Json::object()}};
}

Json chosen_for(Connection& db, std::string_view conversation) {
    return base::member(*store::load_organization(db, conversation), "chatChoice");
}

Json shown_answering(Connection& db, const Json& agent, std::string_view conversation) {
    const runs::Answering answering = runs::answering_in(db, agent, conversation);
    const Record account = store::load_record(db, Table::accounts, answering.account);
    return {{"accountId", answering.account},
            {"name", account ? base::member(*account, "alias") : Json()},
            {"model", answering.model}};
}

Json checked_choice(Connection& db, const Json& wish) {
    const std::string_view model = base::text(wish, "model");
    const std::string_view effort = base::text(wish, "effort");
    const Record account = store::load_needed(db, Table::accounts, base::text(wish, "accountId"));
    if (!account || !is_usable(*account)) throw Failure{"Vyberte připojený účet."};
    if (!has(accounts::list_account_models_for_phone(*account), model))
        throw Failure{"Tento model účet nenabízí."};
    if (!has(efforts_of(*account, model), effort)) throw Failure{"Tuto úroveň účet nepodporuje."};
    return {{"accountId", (*account)["id"]}, {"model", model}, {"effort", effort}};
}

}  // namespace

Json choices(Connection& db, const Request& request) {
    const std::string id = request.parameter("agent");
    const std::string conversation = request.parameter("conversation");
    const Record agent = store::load_needed(db, Table::agents, id);
    if (!agent) throw Failure{"Agent nenalezen."};
    Json accounts = Json::array();
    for (const Record& account : store::load_records(db, Table::accounts))
        if (is_usable(*account)) accounts.push_back(shown_account(*account));
    return {{"accounts", std::move(accounts)},
            {"agent",
             {{"accountId", base::member(*agent, "accountId")},
              {"effort", base::member(*agent, "effort")},
              {"model", base::member(*agent, "model")}}},
            {"answers", shown_answering(db, *agent, conversation)},
            {"chosen", store::load_header_of(db, conversation, id) ? chosen_for(db, conversation) : Json()}};
}

Json choose(Connection& db, const Request& request) {
    const std::string_view conversation = base::text(request.body, "conversationId");
    const std::string_view id = base::text(request.body, "agentId");
    const Record agent = store::load_needed(db, Table::agents, id);
    if (!agent || !store::load_header_of(db, conversation, id)) throw Failure{"Chat nenalezen."};
    const Json choice = base::flag(request.body, "clear") ? Json() : checked_choice(db, request.body);
    store::patch_organization(db, conversation, {{"chatChoice", choice}});
    return {{"chosen", choice}, {"answers", shown_answering(db, *agent, conversation)}};
}

}  // namespace phone
