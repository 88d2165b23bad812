#include "promotion/publishing/channels_note.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/text.h"
#include "promotion/publishing/answer_posts.h"
#include "promotion/publishing/channel.h"
#include "publishing_texts.h"

namespace publishing {

namespace {

constexpr const char* team_note =
    " Your team's drafts are not queued: only the posts in your own final answer are, so write each one "
    "whole, and "
    "only when the user asked for posts.";

std::string describe(const Json& channel) {
    return fmt::format("\"{}\" ({}, {}, max {} posts a day)",
                       base::collapse_spaces(base::text(channel, "name")), base::text(channel, "platform"),
                       base::text_equals(channel, "mode", "auto") ? "published automatically"
                                                                  : "the user approves each post",
                       base::serialize_json(base::member(channel, "dailyLimit")));
}

// Returns an empty text if none of the channels accepts posts.
std::string describe_channels(store::Connection& db, const Json& ids) {
    std::vector<std::string> channels;
    if (ids.empty()) return {};
    for (const store::Record& channel : load_channels(db))
        if (base::flag(*channel, "enabled") && std::ranges::count(ids, base::member(*channel, "id")) > 0)
            channels.push_back(describe(*channel));
    if (channels.empty()) return {};
    return base::replace_all(std::string{texts::channels}, "{channels}", base::join(channels, ", ")) +
           fmt::format(
               " An answer brings {} posts at most: write the first ones, and tell the user to ask for "
               "the others.",
               max_posts);
}

}  // namespace

void add_channels_note(runs::Preparation& preparation) {
    Json& task = preparation.task;
    const bool is_in_team = base::member(task, "teamStage").is_string();
    const Json& ids =
        is_in_team ? base::array(task, "teamChannels") : base::array(*preparation.agent, "publishChannels");
    const std::string note = describe_channels(preparation.db, ids);
    if (note.empty())
        task.erase("teamChannels");
    else
        task["publishing"] = is_in_team ? note + team_note : note;
}

}  // namespace publishing
