#include "base/failure.h"
#include "promotion/clock.h"
#include "promotion/networks/networks.h"
#include "promotion/publishing/channel.h"
#include "promotion/tools/best_times.h"
#include "promotion/tools/post_check.h"
#include "promotion/tools/tools.h"

namespace media_tools {

Json check_post(const Call& call) {
    return check_text(call.text("network"), call.text("text"));
}

Json get_insights(const Call& call) {
    Json channels = Json::array();
    Json posts = Json::array();
    for (const store::Record& channel : publishing::social_channels(call.db, call.project())) {
        try {
            const Json& results =
                channels.emplace_back(networks::read_results({call.profile, call.db}, *channel));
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
