#include "providers/acp/models.h"

#include <algorithm>

#include "base/text.h"
#include "store/chats/efforts.h"

namespace providers::acp {

namespace {

constexpr std::size_t max_models = 200;

std::size_t effort_index(std::string_view effort) {
    return std::ranges::find(store::efforts, effort) - std::begin(store::efforts);
}

std::optional<Variant> variant(std::string_view model, std::string_view effort) {
    if (effort_index(effort) == std::size(store::efforts)) return std::nullopt;
    return Variant{std::string{model}, std::string{effort}};
}

void add_once(Json& list, std::string_view value) {
    if (std::ranges::find(list, Json(value)) == list.end()) list.push_back(value);
}

// Returns an option of the session's settings, null if missing. Some programs report their models and efforts
// there.
const Json& setting(const Json& session, std::string_view category) {
    static const Json none;
    for (const Json& option : base::array(session, "configOptions"))
        if (base::text_equals(option, "category", category)) return option;
    return none;
}

std::vector<std::string> values_of(const Json& setting) {
    std::vector<std::string> values;
    const auto add = [&](const Json& options) {
        for (const Json& option : options)
            if (const auto value = base::optional_text(option, "value")) values.push_back(*value);
    };
    add(base::array(setting, "options"));
    for (const Json& group : base::array(setting, "options"))
        add(base::array(group, "options"));
    return values;
}

std::vector<std::string> offered_models(const Json& session) {
    std::vector<std::string> names;
    for (const Json& model : base::array(base::member(session, "models"), "availableModels")) {
        if (names.size() == max_models) break;
        if (const auto name = base::optional_text(model, "modelId")) names.push_back(*name);
    }
    return names;
}

// Returns the offered name for this model and effort. If there is none, prefers the agent's current variant
// of the model, then medium effort. Empty if the model isn't offered.
std::string choose_variant(const Json& session, std::string_view model, std::string_view effort) {
    const std::vector<std::string> offered = offered_models(session);
    if (std::ranges::count(offered, model) > 0) return std::string{model};
    const std::string_view current = base::text(base::member(session, "models"), "currentModelId");
    std::pair<int, std::string> best{4, ""};
    for (const std::string& name : offered) {
        const auto found = split_effort(name);
        if (!found || found->model != model) continue;
        const int rank = found->effort == effort     ? 0
                         : name == current           ? 1
                         : found->effort == "medium" ? 2
                                                     : 3;
        if (rank < best.first) best = {rank, name};
    }
    return best.second;
}

// Returns the request that sets the option, nullopt if it doesn't offer the value.
std::optional<Json> select_value(const Json& setting, std::string_view value) {
    if (std::ranges::count(values_of(setting), value) == 0) return std::nullopt;
    return Json{{"method", "session/set_config_option"},
                {"params", {{"configId", base::member(setting, "id")}, {"value", value}}}};
}

}  // namespace

std::optional<Variant> split_effort(std::string_view name) {
    if (const std::size_t open = name.rfind('['); name.ends_with(']') && open != std::string_view::npos)
        return variant(name.substr(0, open), name.substr(open + 1, name.size() - open - 2));
    const std::size_t dash = name.rfind('-');
    if (dash == std::string_view::npos) return std::nullopt;
    return variant(name.substr(0, dash), name.substr(dash + 1));
}

Json read_models(const Json& session) {
    Json models = Json::array();
    Json by_model = Json::object();
    for (const std::string& name : offered_models(session)) {
        const auto found = split_effort(name);
        add_once(models, found ? found->model : name);
        if (!found) continue;
        Json& known = by_model[found->model];
        if (known.is_null()) known = Json::array();
        add_once(known, found->effort);
        std::sort(known.begin(), known.end(), [](const Json& one, const Json& other) {
            return effort_index(one.get<std::string>()) < effort_index(other.get<std::string>());
        });
    }
    if (!models.empty()) return {{"models", models}, {"modelEfforts", by_model}};

    Json common = Json::array();
    for (const std::string& effort : values_of(setting(session, "thought_level")))
        if (effort_index(effort) < std::size(store::efforts)) common.push_back(effort);
    for (const std::string& name : values_of(setting(session, "model"))) {
        if (name == "default" || models.size() == max_models) continue;  // the same as no choice
        add_once(models, name);
        if (!common.empty()) by_model[name] = common;
    }
    return {{"models", models}, {"modelEfforts", by_model}};
}

std::optional<Json> choose_model(const Json& session, std::string_view requested, std::string_view effort) {
    const std::string_view model = base::trim(requested);
    // Prefers the session's option, since Qwen Code applies `session/set_model` to all future sessions.
    if (auto request = select_value(setting(session, "model"), model)) return request;
    const std::string chosen = choose_variant(session, model, effort);
    if (chosen.empty()) return std::nullopt;
    return Json{{"method", "session/set_model"}, {"params", {{"modelId", chosen}}}};
}

std::optional<Json> choose_effort(const Json& session, std::string_view effort) {
    return select_value(setting(session, "thought_level"), effort);
}

}  // namespace providers::acp
