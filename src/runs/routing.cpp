#include "runs/routing.h"

#include <algorithm>
#include <fmt/format.h>
#include <optional>

#include "accounts/limits.h"
#include "accounts/methods.h"
#include "base/failure.h"
#include "base/text.h"
#include "providers/agent_programs.h"
#include "store/records.h"

namespace runs {

namespace {

using store::Record;
using store::Table;

bool is_claude_model(std::string_view model) {
    static constexpr std::string_view names[] = {"opus", "haiku", "fable", "sonnet"};
    return std::ranges::count(names, model) > 0 || model.starts_with("claude-");
}

bool is_openai_model(std::string_view model) {
    return model == "o1" || model == "o3" || model == "o4-mini" || model.starts_with("gpt-");
}

bool is_gemini_model(std::string_view model) {
    return model.starts_with("gemini-");
}

struct Family {
    std::string_view name;
    bool (*has)(std::string_view model);
};
constexpr Family families[] = {
    {"claude", is_claude_model}, {"openai", is_openai_model}, {"gemini", is_gemini_model}};

struct Candidate {
    std::string account;
    std::string model;
    std::string reason;
};

void add_configured(std::vector<Candidate>& candidates, const Json& routing, std::string_view role) {
    const std::string_view choice = base::text(base::member(routing, "roles"), role);
    const std::size_t colon = choice.find(':');
    if (colon == std::string_view::npos) return;
    candidates.push_back({std::string{choice.substr(0, colon)}, std::string{choice.substr(colon + 1)},
                          fmt::format("Configured {} account/model", role)});
}

// Returns the candidates in order of preference.
std::vector<Candidate> candidates_for(std::string_view role, const Json& routing,
                                      const std::vector<Record>& accounts) {
    std::vector<Candidate> candidates;
    add_configured(candidates, routing, role);
    add_configured(candidates, routing, "fallback");
    const auto add_accounts = [&](bool only_local, const char* reason) {
        for (const Record& account : accounts) {
            if (!only_local || accounts::method_of(*account).local)
                candidates.push_back({std::string{base::text(*account, "id")}, "", reason});
        }
    };
    const std::string_view mode = base::text(routing, "mode");
    if (mode == "economy")
        add_accounts(true, "Economy prefers an available local account; no price or quota was assumed");
    if (mode != "quality")
        add_accounts(false,
                     "Available connected account; choose explicit role preferences for a stricter route");
    return candidates;
}

bool has_text(const Json& object, std::string_view list, std::string_view text) {
    return std::ranges::count(base::array(object, list), Json(text)) > 0;
}

std::string default_model(const Json& account) {
    const Json& models = base::array(account, "models");
    const std::string& model_setting = accounts::method_of(account).model;
    // Without a model, the agent program uses the one that the user has chosen there. That needn't be the
    // first in the list.
    if (model_setting == "own" || model_setting == "offered" || models.empty() || !models[0].is_string())
        return {};
    return models[0].get<std::string>();
}

}  // namespace

bool model_fits_method(std::string_view method, std::string_view name) {
    const std::string model = base::lower(base::trim(name));
    const accounts::Method* const known = accounts::find_method(method);
    if (!known || known->family.empty()) return true;
    return std::ranges::none_of(
        families, [&](const Family& one) { return one.name != known->family && one.has(model); });
}

std::vector<Route> automatic_routes(store::Connection& db, std::string_view role, std::string_view model,
                                    const accounts::Requirements& requirements) {
    const Record routing = store::load_record(db, Table::settings, "routing");
    const std::vector<Record> accounts = store::load_records(db, Table::accounts);
    std::vector<Route> best;
    auto highest = accounts::Fit::none;
    for (const Candidate& candidate : candidates_for(role, routing ? *routing : Json::object(), accounts)) {
        const auto account = std::ranges::find_if(accounts, [&](const Record& known) {
            return base::text_equals(*known, "id", candidate.account);
        });
        if (account == accounts.end() || !base::text_equals(**account, "status", "connected") ||
            !has_text(**account, "capabilities", "chat"))
            continue;
        std::string chosen{model.empty() ? std::string_view{candidate.model} : model};
        if (chosen.empty()) chosen = default_model(**account);
        const accounts::Method& method = accounts::method_of(**account);
        if (!model_fits_method(method.name, chosen)) continue;
        if (method.model == "listed" && !has_text(**account, "models", chosen)) continue;
        const bool lacks_model = method.model == "needed" && chosen.empty();
        const accounts::Fit fit = lacks_model ? accounts::Fit::none : accounts::fit(**account, requirements);
        if (fit < highest) continue;
        if (fit > highest) best.clear();
        highest = fit;
        best.push_back({*account, std::move(chosen), candidate.reason, !candidate.model.empty()});
    }
    return best;
}

std::string economy_model(const Json& account) {
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    if (!program || !program->economy_model) return {};
    return program->economy_model(base::member(account, "models"));
}

std::string preferred_account(const Json& record) {
    const std::string_view id = base::text(record, "accountId");
    return std::string{id.empty() ? "auto" : id};
}

Route route_account(store::Connection& db, std::string_view role, std::string_view preferred,
                    std::string_view model, const accounts::Requirements& requirements) {
    if (preferred != "auto") {
        const Record account = store::load_record_strict(db, Table::accounts, preferred);
        if (!account) throw Failure{"Choose an account"};
        const accounts::Method& method = accounts::method_of(*account);
        if (!model_fits_method(method.name, model)) throw Failure{wrong_provider};
        const bool needs_one = method.model == "needed" || method.model == "listed";
        return {account, model.empty() && needs_one ? default_model(*account) : std::string{model},
                "Explicit account selected by user"};
    }
    const std::vector<Route> routes = automatic_routes(db, role, model, requirements);
    if (routes.empty())
        throw Failure{
            "No valid connected route. Check connections or configure the selected role and fallback."};
    const auto free = std::ranges::find_if(
        routes, [&](const Route& route) { return accounts::read_limits(db, *route.account).accepts_work; });
    return free == routes.end() ? routes.front() : *free;
}

std::vector<std::string> accounts_for_ask_mode(store::Connection& db) {
    std::vector<std::string> ids;
    for (const bool files : {false, true}) {
        const accounts::Requirements requirements{store::Rights::asks, files};
        for (const Route& route : automatic_routes(db, "planning", "", requirements)) {
            std::string id{base::text(*route.account, "id")};
            if (accounts::fit(*route.account, requirements) != accounts::Fit::none &&
                std::ranges::count(ids, id) == 0)
                ids.push_back(std::move(id));
        }
    }
    return ids;
}

}  // namespace runs
