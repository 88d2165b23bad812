#include "runs/next_account.h"

#include <algorithm>
#include <fmt/format.h>

#include "accounts/abilities.h"
#include "accounts/limits.h"
#include "accounts/methods.h"
#include "accounts/record.h"
#include "base/text.h"
#include "base/time.h"
#include "runs/preparation.h"
#include "runs/work_settings.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

struct Candidate {
    std::string id;
    std::optional<std::string> binding;  // fingerprint of the connection approved for a team
};

std::vector<Candidate> candidates_for(const Json& agent, const Json& task) {
    std::vector<Candidate> candidates;
    const char* const fallback_member = store::purpose_of(task).fallback_accounts;
    if (!fallback_member) {
        for (const std::string& id : base::texts(agent, "fallbackAccounts"))
            candidates.push_back({id, std::nullopt});
        return candidates;
    }
    for (const Json& fallback : base::array(task, fallback_member))
        candidates.push_back(
            {std::string{base::text(fallback, "id")}, std::string{base::text(fallback, "binding")}});
    return candidates;
}

bool is_same_provider(const Json& account, const Json& task) {
    const Json& before = base::member(task, store::task::account);
    return base::member(account, "method") == base::member(before, "method");
}

std::string model_for(const Json& account, const Json& task) {
    const accounts::Method& method = accounts::method_of(account);
    const std::vector<std::string> models = base::texts(account, "models");
    const std::string preferred_model{is_same_provider(account, task) ? base::text(task, "model")
                                                                      : std::string_view{}};
    // Services share a method, but not their models.
    if (method.agent || std::ranges::count(models, preferred_model) > 0 || models.empty())
        return preferred_model;
    return models.front();
}

bool has_files(const Json& task) {
    return !base::array(task, "attachments").empty() || !base::array(task, store::task::chosen_files).empty();
}

// Whether the account can do everything that the request needs.
bool can_continue(const Json& account, const Json& task) {
    const accounts::Method& method = accounts::method_of(account);
    const bool only_answers = method.service || method.local;
    if (only_answers && model_for(account, task).empty()) return false;
    return base::text_equals(account, "status", "connected") && !accounts::reads_projects(account) &&
           (method.agent || (only_answers && store::only_answers(task))) &&
           accounts::fit(account, {.files = has_files(task)}) != accounts::Fit::none;
}

// Whether the request contains data from a connected service. The user has approved that for one account
// only.
bool has_approved_data(const Json& task) {
    return !base::array(task, "connectionBindings").empty();
}

std::vector<std::string> list_tried_accounts(const Json& task) {
    std::vector<std::string> tried = base::texts(task, store::task::tried_accounts);
    tried.emplace_back(base::text(task, "accountId"));
    return tried;
}

Record find_next(Connection& db, const Json& task, const std::vector<std::string>& tried) {
    const Record agent = store::load_record(db, Table::agents, base::text(task, "agentId"));
    if (!agent || !base::array(task, "nativeSkills").empty()) return nullptr;
    Record used_up;  // according to its last report; better than none
    for (const Candidate& candidate : candidates_for(*agent, task)) {
        const Record account = store::load_record(db, Table::accounts, candidate.id);
        if (!account || std::ranges::count(tried, candidate.id) > 0 || !can_continue(*account, task))
            continue;
        if (candidate.binding && *candidate.binding != accounts::connection_fingerprint(*account)) continue;
        if (accounts::read_limits(db, *account).accepts_work) return account;
        if (!used_up) used_up = account;
    }
    return used_up;
}

const char* describe_reason(std::string_view reason) {
    if (reason == "sign-in") return "needs to sign in again";
    if (reason == "overloaded") return "is overloaded on the service's side";
    return "hit its usage limit";
}

// Whether the newest run of the conversation ended with the account.
bool was_last_answered_by(Connection& db, std::string_view conversation, std::string_view account) {
    const auto runs = store::find_rows(db, Table::tasks, {.conversation = conversation});
    const Record last = runs.empty() ? nullptr : store::load_row(db, Table::tasks, runs.back());
    return last && base::text_equals(*last, "accountId", account);
}

}  // namespace

void add_attempt(Json& task, const Json& next) {
    Json attempt{{"said", base::member(task, store::task::partial_answer)}, {"next", next}};
    for (const char* const name :
         {"accountId", "model", "usage", store::task::account, "subscriptionSnapshot"})
        attempt[name] = base::member(task, name);
    Json& attempts = task[store::task::attempts];
    if (!attempts.is_array()) attempts = Json::array();
    attempts.push_back(std::move(attempt));
    task["usage"] = nullptr;
    for (const char* const name : {"resumedSession", store::task::last_answer})
        task.erase(name);
}

bool is_switch_blocked_by_data(Connection& db, const Json& task) {
    return has_approved_data(task) && find_next(db, task, list_tried_accounts(task));
}

std::optional<Json> switch_to_next_account(Connection& db, Json& task, std::string_view reason) {
    const std::vector<std::string> tried = list_tried_accounts(task);
    const Record next = has_approved_data(task) ? nullptr : find_next(db, task, tried);
    if (!next) return std::nullopt;

    const Json before = base::member(task, store::task::account);
    const std::string model = model_for(*next, task);
    const Json subscription = accounts::read_account_observation(db, *next);
    const std::string notice =
        fmt::format("{} {}; continuing on {}", base::text(before, "alias", "The account"),
                    describe_reason(reason), base::text(*next, "alias", "the next account"));
    const Json entry = {
        {"kind", "switch"},
        {"text", notice},
        {"at", base::now_seconds()},
        {"from", {{"alias", base::member(before, "alias")}, {"model", base::member(task, "model")}}},
        {"to",
         {{"alias", base::member(*next, "alias")},
          {"method", base::member(*next, "method")},
          {"model", model}}},
        {"sameProvider", is_same_provider(*next, task)},
        {"reason", reason}};
    add_attempt(task, entry);
    task.update({{store::task::tried_accounts, tried},
                 {"accountId", base::member(*next, "id")},
                 {"model", model},
                 {store::task::account, *next},
                 {"subscriptionSnapshot", subscription}});
    if (Json& logs = task["logs"]; logs.is_array()) logs.push_back(notice);
    adapt_to_account(task, before);
    rebuild_messages(db, task);
    return entry;
}

void switch_if_used_up(Connection& db, Json& task) {
    const accounts::Limits own = accounts::read_limits(db, base::member(task, store::task::account));
    if (own.accepts_work || own.is_signed_out) return;
    Json switched = task;
    if (!switch_to_next_account(db, switched, "limit") ||
        !accounts::read_limits(db, base::member(switched, store::task::account)).accepts_work)
        return;
    switched.erase(store::task::tried_accounts);  // the run hasn't begun, so the chat still lacks its message
    if (was_last_answered_by(db, base::text(task, "conversationId"), base::text(switched, "accountId")))
        switched.erase(store::task::attempts);  // the chat has already said so
    task = std::move(switched);
}

}  // namespace runs
