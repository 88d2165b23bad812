#include "base/failure.h"
#include "promotion/clock.h"
#include "promotion/networks/networks.h"
#include "promotion/tools/best_times.h"
#include "promotion/tools/post_check.h"
#include "promotion/tools/tools.h"

namespace media_tools {

namespace {

using store::Record;

bool has_results(const Json& channel, std::string_view project) {
    const std::string_view platform = base::text(channel, "platform");
    return base::flag(channel, "enabled") && base::is_text(channel, "projectId", project) &&
           (platform == "facebook" || platform == "instagram");
}

}  // namespace

Json check_post(const Call& call) {
    return check_text(call.text("network"), call.text("text"));
}

Json get_insights(const Call& call) {
    const std::string project = call.project();
    Json channels = Json::array();
    Json posts = Json::array();
    for (const Record& channel :
         store::find_records(call.db, store::Table::settings, {.id_prefix = "publish-channel:"})) {
        if (!has_results(*channel, project)) continue;
        try {
            const Json& results = channels.emplace_back(networks::read_results(*channel));
            const Json& items = base::array(results, "items");
            posts.insert(posts.end(), items.begin(), items.end());
        } catch (const Failure& failure) {
            channels.push_back({{"channel", base::member(*channel, "name")}, {"error", failure.what()}});
        }
    }
    if (channels.empty()) {
        return {{"channels", channels},
                {"notice", "No enabled Facebook or Instagram channel for this project."}};
    }
    return {{"channels", std::move(channels)},
            {"bestTimes", best_times(posts, promotion::minutes_from_utc(call.db))}};
}

}  // namespace media_tools
