#include "base/failure.h"
#include "promotion/networks/networks.h"
#include "promotion/publishing/channel.h"
#include "promotion/tools/best_times.h"
#include "promotion/tools/post_check.h"
#include "promotion/tools/tools.h"
#include "promotion/utc_offset.h"

namespace media_tools {

Json check_post(const Call& call) {
    return check_text(call.text("network"), call.text("text"));
}

Json get_insights(const Call& call) {
    Json channels = Json::array();
    Json posts = Json::array();
    for (const store::Record& channel : publishing::channels_with_statistics(call.db, call.project())) {
        try {
            const Json& results =
                channels.emplace_back(networks::read_post_statistics({call.profile, call.db}, *channel));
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
            {"bestTimes", best_times(posts, promotion::utc_offset_minutes(call.db))}};
}

}  // namespace media_tools
