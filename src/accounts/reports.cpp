#include "accounts/reports.h"

#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"

namespace accounts {

namespace {

Json read_usage_limit_window(const Json& buckets, std::string_view name) {
    if (!buckets.is_array()) return nullptr;
    for (const Json& bucket : buckets) {
        if (!base::text_equals(bucket, "window", name)) continue;
        const double remaining = base::number(bucket, "remaining_fraction", -1);
        if (!(remaining >= 0 && remaining <= 1)) return nullptr;
        const auto reset = base::parse_date_time(base::text(bucket, "reset_time"));
        return {{"usedPercent", std::round((1 - remaining) * 1000) / 10},
                {"windowDurationMins", name == "5h"       ? Json(300)
                                       : name == "weekly" ? Json(10080)
                                                          : Json{}},
                {"resetsAt", reset && *reset > 0 ? Json(*reset) : Json{}}};
    }
    return nullptr;
}

}  // namespace

Json short_text(const Json& reported, const char* member) {
    constexpr std::size_t max_length = 180;
    const Json& text = base::member(reported, member);
    return text.is_string() && text.get_ref<const std::string&>().size() <= max_length ? text : Json{};
}

std::vector<std::uint32_t> parse_version_numbers(std::string_view version) {
    std::vector<std::uint32_t> numbers;
    for (const std::string_view part : base::split(version, '.'))
        if (const auto number = base::parse_number<std::uint32_t>(part)) numbers.push_back(*number);
    return numbers;
}

std::vector<std::string> sign_in_output_lines(std::string_view output) {
    std::vector<std::string> shown;
    for (const std::string_view line : base::lines(output)) {
        const std::string_view text = base::trim(line);
        if (!text.empty() && text.find("https://") == std::string_view::npos) shown.emplace_back(text);
    }
    return shown;
}

Json read_quota_group_limits(const Json& groups) {
    constexpr std::size_t max_limits = 8;
    Json limits = Json::array();
    if (!groups.is_array()) return limits;
    for (const Json& group : groups) {
        if (limits.size() == max_limits) break;
        const Json shown = short_text(group, "name");
        const Json& buckets = base::array(group, "buckets");
        limits.push_back({{"id", shown},
                          {"name", shown},
                          {"plan", nullptr},
                          {"primary", read_usage_limit_window(buckets, "5h")},
                          {"secondary", read_usage_limit_window(buckets, "weekly")},
                          {"reached", nullptr}});
    }
    return limits;
}

Json first_rate_limit_values(const Json& limits) {
    constexpr std::size_t max_values = 32;
    Json values = Json::array();
    if (!limits.is_object()) return values;
    for (const Json& value : limits) {
        if (values.size() == max_values) break;
        values.push_back(value);
    }
    return values;
}

}  // namespace accounts
