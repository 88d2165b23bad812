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

constexpr std::size_t most_at_once = 5;
constexpr std::size_t most_stories = 60;
constexpr std::int64_t hour = 3600;

// Returns the results in the order of the addresses.
std::vector<Fetched> fetch_all(const std::vector<std::string>& addresses, const std::stop_token& stop) {
    std::vector<Fetched> feeds(addresses.size());
    for (std::size_t first = 0; first < addresses.size() && !stop.stop_requested(); first += most_at_once) {
        std::vector<std::jthread> threads;
        for (std::size_t i = first; i < std::min(first + most_at_once, addresses.size()); ++i) {
            threads.emplace_back([&, i] {
                try {
                    feeds[i] = fetch_feed(addresses[i], stop);
                } catch (const std::exception&) {
                    feeds[i].problem = "cannot connect";
                }
            });
        }
    }
    return feeds;
}

std::vector<Fetched> fetch_when_online(const std::vector<std::string>& addresses,
                                       const std::stop_token& stop) {
    std::vector<Fetched> feeds = fetch_all(addresses, stop);
    const bool may_be_offline = !feeds.empty() && std::ranges::all_of(feeds, &Fetched::may_be_offline);
    return may_be_offline && net::wait_for_network(stop) ? fetch_all(addresses, stop) : feeds;
}

std::string note_of(const std::string& address, const Fetched& feed, const std::vector<Story>& stories,
                    std::int64_t hours) {
    if (!feed.problem.empty()) return fmt::format("{} ({})", address, feed.problem);
    if (stories.empty()) return looks_like_feed(feed.text) ? "" : address + " (not an RSS feed)";
    const std::int64_t newest = stories.front().published;
    if (newest >= base::now_seconds() - hours * hour) return {};
    return fmt::format("{} (no story in the last {} h; newest from {})", address, hours,
                       base::utc_date(newest));
}

void keep_recent(std::vector<Story>& stories, std::int64_t hours) {
    const std::int64_t now = base::now_seconds();
    std::erase_if(stories, [&](const Story& story) {
        return story.published < now - hours * hour || story.published > now + hour;
    });
}

// Removes further copies of a story. Expects the newest first.
void drop_copies(std::vector<Story>& stories) {
    std::set<std::string> links;
    std::set<std::string> titles;
    std::erase_if(stories, [&](const Story& story) {
        return !links.insert(story.link).second || !titles.insert(base::lower(story.title)).second;
    });
}

// Takes a story from each source, then another from each, and so on.
std::vector<Story> pick_in_turns(std::vector<Story> stories) {
    std::vector<std::vector<Story*>> sources;
    std::map<std::string_view, std::size_t> places;
    for (Story& story : stories) {
        const auto [place, is_new] = places.emplace(story.source, sources.size());
        if (is_new) sources.emplace_back();
        sources[place->second].push_back(&story);
    }
    std::vector<Story> picked;
    for (std::size_t turn = 0; picked.size() < std::min(most_stories, stories.size()); ++turn) {
        for (const std::vector<Story*>& source : sources) {
            if (turn < source.size() && picked.size() < most_stories) picked.push_back(*source[turn]);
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
    const std::vector<Fetched> fetched = fetch_when_online(feeds, stop);
    for (std::size_t i = 0; i < feeds.size(); ++i) {
        const std::vector<Story> stories = read_feed(feeds[i], fetched[i].text);
        const std::string note = note_of(feeds[i], fetched[i], stories, hours);
        if (!note.empty()) briefing.notes.push_back(note);
        briefing.stories.insert(briefing.stories.end(), stories.begin(), stories.end());
    }
    keep_recent(briefing.stories, hours);
    sort_newest_first(briefing.stories);
    drop_copies(briefing.stories);
    briefing.stories = pick_in_turns(std::move(briefing.stories));
    sort_newest_first(briefing.stories);
    return briefing;
}

Json look_at_feeds(const std::vector<std::string>& feeds, const std::stop_token& stop) {
    const std::vector<Fetched> fetched = fetch_all(feeds, stop);
    Json looks = Json::array();
    for (std::size_t i = 0; i < feeds.size(); ++i) {
        Json look{{"address", feeds[i]}};
        const std::vector<Story> stories = read_feed(feeds[i], fetched[i].text);
        if (!fetched[i].problem.empty()) {
            look["problem"] = fetched[i].problem;
        } else if (stories.empty()) {
            // Stories without a complete date or address can't be read.
            look["problem"] = looks_like_feed(fetched[i].text) ? "no readable story" : "not an RSS feed";
        } else {
            const Story& newest = stories.front();
            look.update({{"name", newest.source},
                         {"stories", stories.size()},
                         {"newest", newest.published},
                         {"headline", newest.title}});
        }
        looks.push_back(std::move(look));
    }
    return looks;
}

}  // namespace news
