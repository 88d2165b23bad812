#include "accounts/record.h"

#include "accounts/methods.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/members.h"
#include "base/text.h"
#include "store/records.h"

namespace accounts {

namespace {

const Json null;

std::string id_of(const Json& account) {
    return std::string{base::text(account, "id")};
}

}  // namespace

Json configuration_of(const Json& account) {
    return base::members(account, {"method", "profile", "executable"});
}

std::string connection_fingerprint(const Json& account) {
    Json members = Json::array();
    for (const char* name : {"method", "profile", "executable"})
        members.push_back(base::member(account, name));
    if (method_of(account).service)
        for (const char* name : {"provider", "endpoint"})
            members.push_back(base::member(account, name));
    for (const char* name : {"acpAgent", "command", "args", "homeAccount"})
        if (account.contains(name)) members.push_back({name, account[name]});
    return base::sha256_hex(base::serialize_json(members));
}

Json identity_group(std::string_view kind, const Json& values) {
    const auto is_null = [&](std::size_t i) { return i >= values.size() || values[i].is_null(); };
    if (is_null(0) && is_null(1)) return nullptr;
    return base::sha256_hex(base::serialize_json(Json::array({kind, values})));
}

Json claude_identity_group(const Json& status) {
    if (base::trim(base::text(status, "email")).empty()) return nullptr;
    return identity_group("claude-code", {base::member(status, "email"), base::member(status, "orgId")});
}

Json api_key_identity_group(std::string_view service, const std::optional<std::string>& key) {
    if (!key) return nullptr;
    return identity_group("api-key", Json::array({service, base::sha256_hex(*key)}));
}

std::string observation_id(const Json& account) {
    return "account-observation:" + id_of(account);
}
std::string limit_id(const Json& account) {
    return "account-limit:" + id_of(account);
}

const Json& observation_if_current(const Json& observation, const Json& account) {
    return base::text_equals(observation, "binding", connection_fingerprint(account)) ? observation : null;
}

Json read_account_observation(store::Connection& db, const Json& account) {
    const store::Record stored = load_record(db, store::Table::settings, observation_id(account));
    if (!stored) return nullptr;
    const Json& observation = observation_if_current(*stored, account);
    if (!base::text_equals(observation, "status", "reported")) return nullptr;
    return base::members(observation, {"plan", "identityGroup", "observedAt"});
}

void delete_observation(store::Connection& db, const Json& account) {
    force_delete_record(db, store::Table::settings, observation_id(account));
}

bool read_logged_in_flag(const Json& status) {
    return base::flag(status, "loggedIn", true);
}

bool reads_projects(const Json& account) {
    return base::text_equals(account, "execution", "project-read");
}

bool is_antigravity_account(const Json& account) {
    return base::text_equals(account, "method", "acp") &&
           base::text_equals(account, "acpAgent", "antigravity");
}

}  // namespace accounts
