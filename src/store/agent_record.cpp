#include "store/agent_record.h"

#include <algorithm>

#include "store/records.h"

namespace store {

namespace {

bool is_mailbox(const Record& channel) {
    const std::string_view platform = channel ? base::text(*channel, "platform") : std::string_view{};
    return platform == "email" || platform == "gmail" || platform == "outlook";
}

}  // namespace

std::string first_project(const Json& agent) {
    const Json& projects = base::array(agent, "projects");
    return !projects.empty() && projects[0].is_string() ? projects[0].get<std::string>() : "";
}

bool does_promotion(Connection& db, const Json& agent) {
    const Json& setting = base::member(agent, "promotionKit");
    if (setting.is_boolean()) return setting.get<bool>();
    return std::ranges::any_of(base::array(agent, "publishChannels"), [&](const Json& channel) {
        return !channel.is_string() ||
               !is_mailbox(load_record(db, Table::settings, channel.get<std::string>()));
    });
}

}  // namespace store
