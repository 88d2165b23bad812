#include "promotion/tools/post_check.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/text.h"
#include "promotion/publishing/limits.h"

namespace media_tools {

namespace {

bool is_hashtag(std::string_view word) {
    return word.size() > 1 && word.front() == '#';
}
bool is_link(std::string_view word) {
    return word.starts_with("http://") || word.starts_with("https://");
}

}  // namespace

Json check_text(std::string_view network, std::string_view text) {
    const publishing::Limits* const limits = publishing::find_limits(network);
    if (!limits || limits->hashtags == 0)
        throw Failure{"Choose facebook, instagram, x, tiktok, linkedin, threads, pinterest or youtube"};
    const std::vector<std::string_view> words = base::words(text);
    const std::size_t length = base::count_characters(text);
    const auto hashtags = static_cast<std::size_t>(std::ranges::count_if(words, is_hashtag));
    const auto links = std::ranges::count_if(words, is_link);

    Json problems = Json::array();
    if (length > limits->longest)
        problems.push_back(fmt::format("{} characters; {} allows {}", length, network, limits->longest));
    if (hashtags > limits->hashtags) {
        problems.push_back(fmt::format("{} hashtags; {} allows {}", hashtags, network, limits->hashtags));
    }

    Json advice = Json::array();
    if (length > limits->visible && limits->visible < limits->longest) {
        advice.push_back(fmt::format("Only the first {} characters show before 'more': put the hook there",
                                     limits->visible));
    }
    if (hashtags > limits->hashtags / 2)
        advice.push_back(fmt::format("Too many hashtags look spammy; aim for {}", limits->usual));
    if (network == "x" && links > 1) advice.push_back("Keep to one link on X");
    if (network == "instagram" && links > 0) {
        advice.push_back(
            "Links in an Instagram caption are not clickable: use the bio link or say 'link in bio'");
    }
    return {{"ok", problems.empty()},
            {"length", length},
            {"limit", limits->longest},
            {"visibleBeforeMore", limits->visible},
            {"hashtags", hashtags},
            {"links", links},
            {"problems", std::move(problems)},
            {"advice", std::move(advice)}};
}

}  // namespace media_tools
