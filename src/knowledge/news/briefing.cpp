#include "knowledge/news/briefing.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>
#include <thread>

#include "base/text.h"
#include "base/time.h"
#include "knowledge/news/fetch.h"
#include "net/online.h"

namespace news {

namespace {

constexpr std::size_t max_parallel = 5;
constexpr std::size_t max_stories = 60;
constexpr std::int64_t hour = 3600;

// Returns the results in the order of the addresses.
std::vector<FetchResult> fetch_all(const std::vector<std::string>& urls, const std::stop_token& stop) {
    std::vector<FetchResult> feeds(urls.size());
    for (std::size_t first = 0; first < urls.size() && !stop.stop_requested(); first += max_parallel) {
        std::vector<std::jthread> threads;
        for (std::size_t i = first; i < std::min(first + max_parallel, urls.size()); ++i) {
            threads.emplace_back([&, i] {
                try {
                    feeds[i] = fetch_feed(urls[i], stop);
                } catch (const std::exception&) {
                    feeds[i].problem = "cannot connect";
                }
            });
        }
    }
    return feeds;
}

std::vector<FetchResult> fetch_when_online(const std::vector<std::string>& urls,
                                           const std::stop_token& stop) {
    std::vector<FetchResult> feeds = fetch_all(urls, stop);
    const bool may_be_offline = !feeds.empty() && std::ranges::all_of(feeds, &FetchResult::may_be_offline);
    return may_be_offline && net::wait_for_network(stop) ? fetch_all(urls, stop) : feeds;
}

std::string describe_problem(const std::string& url, const FetchResult& feed,
                             const std::vector<Story>& stories, std::int64_t hours) {
    if (!feed.problem.empty()) return fmt::format("{} ({})", url, feed.problem);
    if (stories.empty()) return looks_like_feed(feed.text) ? "" : url + " (not an RSS feed)";
    const std::int64_t newest = stories.front().published;
    if (newest >= base::now_seconds() - hours * hour) return {};
    return fmt::format("{} (no story in the last {} h; newest from {})", url, hours, base::utc_date(newest));
}

void remove_old(std::vector<Story>& stories, std::int64_t hours) {
    const std::int64_t now = base::now_seconds();
    std::erase_if(stories, [&](const Story& story) {
        return story.published < now - hours * hour || story.published > now + hour;
    });
}

// Removes further copies of a story. Expects the newest first.
void remove_duplicates(std::vector<Story>& stories) {
    std::set<std::string> links;
    std::set<std::string> titles;
    std::erase_if(stories, [&](const Story& story) {
        return !links.insert(story.link).second || !titles.insert(base::lower(story.title)).second;
    });
}

// Takes a story from each source, then another from each, and so on.
std::vector<Story> interleave_sources(std::vector<Story> stories) {
    std::vector<std::vector<Story*>> sources;
    std::map<std::string_view, std::size_t> source_indexes;
    for (Story& story : stories) {
        const auto [entry, is_new] = source_indexes.emplace(story.source, sources.size());
        if (is_new) sources.emplace_back();
        sources[entry->second].push_back(&story);
    }
    std::vector<Story> picked;
    for (std::size_t round = 0; picked.size() < std::min(max_stories, stories.size()); ++round) {
        for (const std::vector<Story*>& source : sources) {
            if (round < source.size() && picked.size() < max_stories) picked.push_back(*source[round]);
        }
    }
    return picked;
}

void sort_newest_first(std::vector<Story>& stories) {
    std::ranges::stable_sort(stories, std::greater{}, &Story::published);
}

}  // namespace

Briefing read_news(const std::vector<std::string>& feeds, std::int64_t hours, const std::stop_token& stop) {
    Briefing briefing;
    const std::vector<FetchResult> fetched = fetch_when_online(feeds, stop);
    for (std::size_t i = 0; i < feeds.size(); ++i) {
        const std::vector<Story> stories = parse_feed(feeds[i], fetched[i].text);
        const std::string note = describe_problem(feeds[i], fetched[i], stories, hours);
        if (!note.empty()) briefing.notes.push_back(note);
        briefing.stories.insert(briefing.stories.end(), stories.begin(), stories.end());
    }
    remove_old(briefing.stories, hours);
    sort_newest_first(briefing.stories);
    remove_duplicates(briefing.stories);
    briefing.stories = interleave_sources(std::move(briefing.stories));
    sort_newest_first(briefing.stories);
    return briefing;
}

Json test_feeds(const std::vector<std::string>& feeds, const std::stop_token& stop) {
    const std::vector<FetchResult> fetched = fetch_all(feeds, stop);
    Json results = Json::array();
    for (std::size_t i = 0; i < feeds.size(); ++i) {
        Json result{{"address", feeds[i]}};
        const std::vector<Story> stories = parse_feed(feeds[i], fetched[i].text);
        if (!fetched[i].problem.empty()) {
            result["problem"] = fetched[i].problem;
        } else if (stories.empty()) {
            // Stories without a complete date or address can't be read.
            result["problem"] = looks_like_feed(fetched[i].text) ? "no readable story" : "not an RSS feed";
        } else {
            const Story& newest = stories.front();
            result.update({{"name", newest.source},
                           {"stories", stories.size()},
                           {"newest", newest.published},
                           {"headline", newest.title}});
        }
        results.push_back(std::move(result));
    }
    return results;
}

}  // namespace news
