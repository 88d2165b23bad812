#include <algorithm>
#include <fmt/format.h>

#include "accounts/services.h"
#include "net/hosts.h"

namespace accounts {

namespace {

struct Service {
    const std::string& key;
    const std::stop_token& stop;

    Json get(const char* host, const char* path) const {
        const net::Response response =
            ask_service({.url = std::string{net::service_origin(host)} + path,
                         .headers = provider_auth_headers("", key),
                         .timeout = std::chrono::seconds{10},
                         .max_bytes = 1 << 20,
                         .stop = stop},
                        "The service is unreachable", "Invalid answer from the service");
        if (!response.is_success())
            throw Failure{"Balance not available (HTTP " + std::to_string(response.status) + ")"};
        const auto answer = base::parse_json(response.body);
        if (!answer) throw Failure{"Invalid answer from the service"};
        return *answer;
    }
};

struct ServiceReport {
    Json limits = Json::array();
    Json balance;
};

std::optional<double> number(const Json& object, const char* member) {
    const Json& value = base::member(object, member);
    return value.is_number() ? std::optional{value.get<double>()} : std::nullopt;
}

std::string amount(double value, std::string_view currency) {
    return fmt::format("{:.2f} {}", value, currency);
}

ServiceReport read_deepseek(const Service& service) {
    const Json answer = service.get("deepseek", "/user/balance");
    const Json& infos = base::array(answer, "balance_infos");
    if (infos.empty()) return {};
    const Json& info = infos[0];
    std::optional<double> total = number(info, "total_balance");
    if (const auto text = base::optional_text(info, "total_balance")) {
        char* end = nullptr;
        const double value = std::strtod(text->c_str(), &end);
        if (!text->empty() && *end == '\0') total = value;
    }
    return {.balance = total ? Json(amount(*total, base::text(info, "currency"))) : Json{}};
}

ServiceReport read_moonshot(const Service& service) {
    const Json answer = service.get("moonshot", "/v1/users/me/balance");
    const auto available = number(base::member(answer, "data"), "available_balance");
    return {.balance = available ? Json(amount(*available, "USD")) : Json{}};
}

ServiceReport report_usage(double used, double total) {
    const double percent = std::clamp(used / total * 100, 0.0, 100.0);
    const Json window{{"usedPercent", percent}, {"windowDurationMins", nullptr}, {"resetsAt", nullptr}};
    return {.limits = Json::array({{{"primary", window}}}),
            .balance = amount(std::max(total - used, 0.0), "USD")};
}

// Uses the key's own limit if it has one, otherwise the purchased credits, if the key may read them.
ServiceReport read_openrouter(const Service& service) {
    const Json key = service.get("openrouter", "/api/v1/key");
    const Json& key_data = base::member(key, "data");
    const double limit = number(key_data, "limit").value_or(0);
    Json credits;
    try {
        credits = service.get("openrouter", "/api/v1/credits");
    } catch (const Failure&) {
        credits = nullptr;
    }
    if (limit > 0) return report_usage(number(key_data, "usage").value_or(0), limit);
    const Json& paid = base::member(credits, "data");
    const double total = number(paid, "total_credits").value_or(0);
    return total > 0 ? report_usage(number(paid, "total_usage").value_or(0), total) : ServiceReport{};
}

struct Reader {
    std::string_view provider;
    ServiceReport (*read)(const Service& service);
};
constexpr Reader readers[] = {
    {"deepseek", read_deepseek}, {"moonshot", read_moonshot}, {"openrouter", read_openrouter}};

ServiceReport read_balance(const Json& account, const std::optional<std::string>& key,
                           const std::stop_token& stop) {
    if (!key) throw Failure{"No API key saved"};
    const auto reader = std::ranges::find(readers, base::text(account, "provider"), &Reader::provider);
    if (reader == std::end(readers)) throw Failure{"This service does not report a balance or limit"};
    return reader->read({*key, stop});
}

}  // namespace

Json observe_service(const Json& account, const std::optional<std::string>& key,
                     const std::stop_token& stop) {
    Json answer{{"plan", nullptr},
                {"limits", Json::array()},
                {"limitsStatus", "not-reported"},
                {"models", Json::array()},
                {"modelCatalogStatus", "not-reported"},
                {"source", "The service's own balance or key endpoint"}};
    try {
        const ServiceReport report = read_balance(account, key, stop);
        answer["balance"] = report.balance;
        answer["limits"] = report.limits;
        if (!report.limits.empty()) answer["limitsStatus"] = "reported";
    } catch (const Failure& failure) {
        answer["limitsError"] = failure.what();
    }
    return answer;
}

}  // namespace accounts
