#include "accounts/observation.h"

#include <cmath>

#include "accounts/methods.h"
#include "accounts/record.h"
#include "base/time.h"

namespace accounts {

namespace {

Json natural_number(const Json& value) {
    return value.is_number_unsigned() || (value.is_number_integer() && value >= 0) ? value : Json{};
}

Json finite_number(const Json& value) {
    return value.is_number() && std::isfinite(value.get<double>()) ? Json(value.get<double>()) : Json{};
}

Json short_text(const Json& value) {
    constexpr std::size_t max_length = 59;
    return value.is_string() && value.get_ref<const std::string&>().size() <= max_length ? value : Json{};
}

Json percentage(const Json& value) {
    if (!value.is_number()) return nullptr;
    const double percent = value.get<double>();
    return std::isfinite(percent) && percent >= 0 && percent <= 100 ? Json(percent) : Json{};
}

// Converts a limit window reported by a run, which gives the used part as a number from 0 to 1.
Json window_in(const Json& reported, const char* name, std::int64_t minutes) {
    const Json& window = base::member(base::member(reported, "unifiedWindows"), name);
    const Json& used = base::member(window, "utilization");
    if (!used.is_number()) return nullptr;
    return normalize_limit_window({{"usedPercent", std::min(used.get<double>(), 1.0) * 100},
                                   {"windowDurationMins", minutes},
                                   {"resetsAt", base::member(window, "resetsAt")}});
}

// Returns the limits reported by a run in the format of an observation.
Json limits_in(const Json& reported) {
    Json session = window_in(reported, "five_hour", 300);
    Json week = window_in(reported, "seven_day", 10080);
    if (session.is_null() && week.is_null()) return nullptr;
    return Json::array({{{"id", "session"}, {"name", "5 h"}, {"primary", session}, {"secondary", week}}});
}

Json collect_model_efforts(const Json& models) {  // {model id: efforts}
    Json collected = Json::object();
    for (const Json& model : models) {
        const auto id = base::optional_text(model, "id");
        if (const Json& efforts = base::array(model, "efforts"); id && !efforts.empty())
            collected[*id] = efforts;
    }
    return collected;
}

}  // namespace

Json normalize_limit_window(const Json& window) {
    if (!window.is_object()) return nullptr;
    return {{"usedPercent", percentage(base::member(window, "usedPercent"))},
            {"windowDurationMins", natural_number(base::member(window, "windowDurationMins"))},
            {"resetsAt", natural_number(base::member(window, "resetsAt"))}};
}

bool has_usage_limits(const Json& limits) {
    if (!limits.is_array()) return false;
    for (const Json& limit : limits)
        for (const char* window : {"primary", "secondary"})
            if (base::member(base::member(limit, window), "usedPercent").is_number()) return true;
    return false;
}

void carry_forward_usage_limits(Json& observation, const Json& previous) {
    if (base::text_equals(observation, "status", "reported")) {
        if (base::text_equals(observation, "limitsStatus", "reported") &&
            has_usage_limits(base::member(observation, "limits"))) {
            observation["limitsObservedAt"] = base::member(observation, "observedAt");
        } else if (has_usage_limits(base::member(previous, "limits"))) {
            observation["limits"] = previous["limits"];
            observation["limitsObservedAt"] = base::member(
                previous, previous.contains("limitsObservedAt") ? "limitsObservedAt" : "observedAt");
        }
    }
    if (!has_usage_limits(base::member(observation, "limits"))) observation["limitsObservedAt"] = nullptr;
}

Json build_connected_account(const Json& account, const Json& observation) {
    const Method& method = method_of(account);
    if (!base::text_equals(observation, "status", "reported") ||
        base::text_equals(observation, "authStatus", "expired"))
        return nullptr;
    if (!method.reports) return nullptr;

    Json connected = account;
    connected["status"] = "connected";
    connected["lastSuccess"] = base::member(observation, "observedAt");
    connected["capabilities"] = {"chat", "cancel"};
    connected["diagnostics"] =
        "Authenticated by the selected official CLI profile. Model access is confirmed on execution.";

    const Json& models = base::member(observation, "models");
    const bool has_names = !method.names.empty();  // only additional models are reported then
    if (!has_names && models.is_array() &&
        !base::text_equals(observation, "modelCatalogStatus", "not-reported")) {
        connected["models"] = Json::array();
        for (const Json& model : models)
            if (const auto id = base::optional_text(model, "id")) connected["models"].push_back(*id);
        if (Json efforts = collect_model_efforts(models); !efforts.empty())
            connected["modelEfforts"] = std::move(efforts);
    }
    const Json& extra = base::member(observation, "extraModels");
    if (has_names && extra.is_array()) connected["extraModels"] = extra;
    return connected;
}

Json limit_record(const Json& account, const Json& reported) {
    return {{"id", limit_id(account)},
            {"kind", "account-limit"},
            {"accountId", base::member(account, "id")},
            {"status", short_text(base::member(reported, "status"))},
            {"type", short_text(base::member(reported, "rateLimitType"))},
            {"resetsAt", finite_number(base::member(reported, "resetsAt"))},
            {"utilization", finite_number(base::member(reported, "utilization"))},
            {"limits", limits_in(reported)},
            {"at", base::now_seconds()},
            {"configuration", configuration_of(account)}};
}

}  // namespace accounts
