#include "phone/views/choices.h"

#include <algorithm>

#include "accounts/methods.h"
#include "accounts/models.h"
#include "base/failure.h"
#include "runs/chat_account.h"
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
    return base::text_equals(account, "status", "connected") && accounts::method_of(account).agent;
}

// Leaves out "ultra", which some models list but no page offers.
Texts efforts_of(const Json& account, std::string_view model) {
    Texts efforts = base::texts(base::member(account, "modelEfforts"), model);
    std::erase(efforts, "ultra");
    return efforts.empty() ? accounts::method_of(account).efforts : efforts;
}

bool contains(const Texts& texts, std::string_view text) {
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

Json saved_choice(Connection& db, std::string_view conversation) {
    return base::member(*store::load_organization(db, conversation), "chatChoice");
}

Json describe_chat_account(Connection& db, const Json& agent, std::string_view conversation) {
    const runs::ChatAccount chat_account = runs::choose_chat_account(db, agent, conversation);
    const Record account = store::load_record(db, Table::accounts, chat_account.account);
    return {{"accountId", chat_account.account},
            {"name", account ? base::member(*account, "alias") : Json()},
            {"model", chat_account.model}};
}

Json validate_choice(Connection& db, const Json& requested) {
    const std::string_view model = base::text(requested, "model");
    const std::string_view effort = base::text(requested, "effort");
    const Record account = store::load_record_strict(db, Table::accounts, base::text(requested, "accountId"));
    if (!account || !is_usable(*account)) throw Failure{"Vyberte připojený účet."};
    if (!contains(accounts::list_account_models_for_phone(*account), model))
        throw Failure{"Tento model účet nenabízí."};
    if (!contains(efforts_of(*account, model), effort)) throw Failure{"Tuto úroveň účet nepodporuje."};
    return {{"accountId", (*account)["id"]}, {"model", model}, {"effort", effort}};
}

}  // namespace

Json model_choices(Connection& db, const Request& request) {
    const std::string id = request.parameter("agent");
    const std::string conversation = request.parameter("conversation");
    const Record agent = store::load_record_strict(db, Table::agents, id);
    if (!agent) throw Failure{"Agent nenalezen."};
    Json accounts = Json::array();
    for (const Record& account : store::load_records(db, Table::accounts))
        if (is_usable(*account)) accounts.push_back(shown_account(*account));
    return {{"accounts", std::move(accounts)},
            {"agent",
             {{"accountId", base::member(*agent, "accountId")},
              {"effort", base::member(*agent, "effort")},
              {"model", base::member(*agent, "model")}}},
            {"answers", describe_chat_account(db, *agent, conversation)},
            {"chosen",
             store::load_agent_chat_header(db, conversation, id) ? saved_choice(db, conversation) : Json()}};
}

Json choose_model(Connection& db, const Request& request) {
    const std::string_view conversation = base::text(request.body, "conversationId");
    const std::string_view id = base::text(request.body, "agentId");
    const Record agent = store::load_record_strict(db, Table::agents, id);
    if (!agent || !store::load_agent_chat_header(db, conversation, id)) throw Failure{"Chat nenalezen."};
    const Json choice = base::flag(request.body, "clear") ? Json() : validate_choice(db, request.body);
    store::patch_organization(db, conversation, {{"chatChoice", choice}});
    return {{"chosen", choice}, {"answers", describe_chat_account(db, *agent, conversation)}};
}

}  // namespace phone
