#include "promotion/publishing/answer_posts.h"

#include <algorithm>
#include <ctime>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/localize.h"
#include "base/text.h"
#include "base/time.h"
#include "promotion/clock.h"
#include "promotion/media_store.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/earlier_posts.h"
#include "promotion/publishing/limits.h"
#include "promotion/publishing/media_of_run.h"
#include "promotion/publishing/posts.h"
#include "providers/activity.h"
#include "runs/notes.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/settings.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::string_view opening = "```tavrel-posts";
constexpr const char* done = "postsTaken";  // member of tasks whose posts have been handled
constexpr std::size_t most_media = 4;

// Returns the posts that the answer requests, null if it has no block for them. If the block is unreadable,
// the list is empty, and the page says so.
Json read_block(std::string_view answer) {
    const std::size_t start = answer.find(opening);
    if (start == std::string_view::npos) return nullptr;
    const std::string_view rest = answer.substr(start + opening.size());
    // The first fence may not be the end, since a post can contain a code block.
    constexpr std::string_view fence = "```";
    for (std::size_t end = rest.find(fence); end != rest.npos; end = rest.find(fence, end + fence.size())) {
        Json posts = base::read_json(rest.substr(0, end)).value_or(Json());
        if (posts.is_array()) return posts;
    }
    return Json::array();
}

// Whether the task's answer may request posts. In a team, only the lead's final answer can. Answers that
// examine others are excluded, because they may quote their posts.
bool may_ask(const Json& task) {
    const Json& stage = base::member(task, "teamStage");
    return base::is_text(task, "status", "completed") && (!stage.is_string() || stage == "review") &&
           store::purpose_of(task).is_work && !base::flag(task, done);
}

// Data for checking the posts of one answer.
struct Asking {
    const store::Profile& profile;
    const Json& task;
    Json own_channels;  // ids of the agent's channels
    std::vector<Record> channels;
    std::vector<Record> closed;  // channels that the user has disabled
    std::vector<Record> team;    // tasks of the team's other members
    bool is_team_known = true;   // false if some of them can't be read
};

bool is_one_of(const Json& ids, const Json& channel) {
    return std::ranges::count(ids, base::member(channel, "id")) > 0;
}

bool serves_project(const Json& channel, const Json& task) {
    const std::string_view project = base::text(channel, "projectId");
    return project.empty() || std::ranges::count(promotion::run_projects(task), project) > 0;
}

void read_team(Connection& db, Asking& asking) {
    const std::string_view id = base::text(asking.task, "teamRunId");
    const Record team = load_record(db, Table::settings, id);
    asking.is_team_known = team || !has_record(db, Table::settings, id);
    if (!team) return;
    for (const std::string& task : base::texts(*team, "taskIds")) {
        if (Record member = load_record(db, Table::tasks, task))
            asking.team.push_back(std::move(member));
        else if (has_record(db, Table::tasks, task))
            asking.is_team_known = false;
    }
}

Asking read_asking(const store::Profile& profile, const Json& task) {
    const auto db = profile.workspace.lock();
    Asking asking{.profile = profile, .task = task, .own_channels = Json::array()};
    const Record agent = load_record(*db, Table::agents, base::text(task, "agentId"));
    if (!agent) return asking;
    asking.own_channels = base::array(*agent, "publishChannels");
    const Json& given = base::member(task, "teamChannels");
    const Json& allowed = given.is_array() ? given : asking.own_channels;
    asking.channels = load_channels(*db);
    std::erase_if(asking.channels, [&](const Record& channel) { return !is_one_of(allowed, *channel); });
    const auto closed = std::ranges::stable_partition(
        asking.channels, [](const Record& channel) { return base::flag(*channel, "enabled"); });
    asking.closed.assign(closed.begin(), closed.end());
    asking.channels.erase(closed.begin(), closed.end());
    read_team(*db, asking);
    return asking;
}

// Finds a channel by its name, as agents are told it, or by its id. Returns null if there is none.
Record find_channel(const std::vector<Record>& channels, std::string_view wanted) {
    const std::string name = base::collapse(wanted);
    const auto channel = std::ranges::find_if(channels, [&](const Record& each) {
        return base::collapse(base::text(*each, "name")) == name || base::is_text(*each, "id", name);
    });
    return channel == channels.end() ? nullptr : *channel;
}

std::string text_of(const Json& item, const char* member, std::size_t most) {
    return std::string{base::first_characters(base::trim(base::text(item, member)), most)};
}

std::vector<std::string> find_media(const Asking& asking, const Json& item) {
    std::vector<std::string> media;
    for (const std::string& path : base::texts(item, "media")) {
        auto file = find_media_of_run(asking.profile, asking.task, path);
        for (auto member = asking.team.begin(); !file && member != asking.team.end(); ++member)
            file = find_media_of_run(asking.profile, **member, path);
        if (file) media.push_back(file->string());
        if (media.size() == most_media) break;
    }
    return media;
}

// Reads a time such as "2027-01-05 09:00" in the user's time zone.
std::optional<std::int64_t> read_time(const Asking& asking, const Json& at) {
    if (!at.is_string()) return std::nullopt;
    const std::string text{base::trim(at.get_ref<const std::string&>())};
    for (const char* const form :
         {"%Y-%m-%d %H:%M", "%Y-%m-%d %H:%M:%S", "%Y-%m-%dT%H:%M", "%Y-%m-%dT%H:%M:%S"}) {
        std::tm time{};
        const char* const end = ::strptime(text.c_str(), form, &time);
        if (!end || *end != '\0') continue;
        const std::chrono::local_seconds local{std::chrono::seconds{::timegm(&time)}};
        const std::int64_t seconds = promotion::seconds_at(*asking.profile.workspace.lock(), local);
        if (seconds >= 0) return seconds;
    }
    return std::nullopt;
}

// Whether the run may have read mail, which anybody could have written. Agent programs use different names
// for the mail tools. Also true if there were too many steps to record them all.
bool may_have_read_mail(const Json& task) {
    constexpr std::string_view signs[] = {"tavrel_mail", "list_mail", "read_mail", "search_mail"};
    const Json& steps = base::array(task, "activity");
    return steps.size() >= providers::most_activity || std::ranges::any_of(steps, [&](const Json& step) {
               const std::string written = base::write_json(step);
               return std::ranges::any_of(
                   signs, [&](std::string_view sign) { return written.find(sign) != std::string::npos; });
           });
}

// Whether the post needs no approval. Never true for mail. The user must have allowed it for the channel and
// the agent, and neither the run nor its team may have read mail.
bool goes_out_unasked(const Asking& asking, const Json& channel) {
    return base::is_text(channel, "mode", "auto") && is_one_of(asking.own_channels, channel) &&
           !platform_of(channel).isMail && !may_have_read_mail(asking.task) && asking.is_team_known &&
           std::ranges::none_of(asking.team, [](const Record& task) { return may_have_read_mail(*task); });
}

void approve_if_taken(const Asking& asking, const Json& channel, Json& post) {
    try {
        check_words(channel, post);
        const std::vector<MediaItem> media = media_that_leaves(asking.profile.folder, channel, post);
        if (!shows_all(channel, media)) return;
        const MediaDigest digest = digest_media(media);
        post.update({{"status", "approved"}, {"mediaDigest", digest.digest}, {"mediaSizes", digest.sizes}});
    } catch (const Failure&) {
        // The post stays a draft, and the user gets the reason when they approve it.
    }
}

// Returns the planned time as the agent wrote it.
std::string planned_time(const Json& item) {
    const Json& at = base::member(item, "at");
    return at.is_string() || at.is_null() ? text_of(item, "at", 40)
                                          : std::string{base::first_characters(base::write_json(at), 40)};
}

// Returns null if something is missing that the channel needs.
Json make_post(const Asking& asking, const Json& item) {
    const Record channel = find_channel(asking.channels, base::text(item, "channel"));
    if (!channel || !serves_project(*channel, asking.task)) return nullptr;
    const Platform& platform = platform_of(*channel);
    const std::int64_t now = base::now_seconds();
    const auto at = read_time(asking, base::member(item, "at"));
    const bool wants_story = base::is_text(item, "placement", "story");
    Json post = {{"id", "post-" + base::new_uuid()},
                 {"kind", "post"},
                 {"channelId", base::member(*channel, "id")},
                 {"text", text_of(item, "text", 5000)},
                 {"title", text_of(item, "title", 300)},
                 {"to", text_of(item, "to", 300)},
                 {"subject", text_of(item, "subject", 300)},
                 {"placement", wants_story && platform.hasStories ? "story" : "feed"},
                 {"at", at.value_or(now)},
                 {"status", "draft"},
                 {"mediaDigest", ""},
                 {"agentId", base::member(asking.task, "agentId")},
                 {"taskId", base::member(asking.task, "id")},
                 {"projectId", base::member(asking.task, "projectId")},
                 {"createdAt", now}};
    const bool lacks_title = platform.needsTitle && post["title"] == "";
    const bool lacks_recipient = platform.isMail && (post["to"] == "" || post["subject"] == "");
    const bool lacks_text = post["text"] == "";
    if ((lacks_text && post["placement"] != "story") || lacks_title || lacks_recipient) return nullptr;
    const std::vector<std::string> media = find_media(asking, item);
    if (lacks_text && media.empty()) return nullptr;
    post["media"] = media;
    // The post stays a draft if its time or media are wrong, because otherwise nobody would notice. Some
    // agents get the year wrong, and then a whole week of posts would go out at once.
    constexpr std::int64_t hour = 3600;
    const std::string planned = planned_time(item);
    if (media.size() < std::min(base::texts(item, "media").size(), most_media))
        post["error"] = "A picture or video for this post was not found";
    else if (!planned.empty() && (!at || *at < now - hour))
        post["error"] = fmt::format("This post was planned for {}; check its time", planned);
    else if (goes_out_unasked(asking, *channel))
        approve_if_taken(asking, *channel, post);
    return post;
}

struct Posts {
    std::vector<Json> made;
    Json lost = Json::array();  // could not be created; the user sees at least their text
};

Posts make_posts(const Asking& asking, const Json& items) {
    Posts posts;
    for (std::size_t i = 0; i < items.size(); ++i) {
        Json post = i < most_posts ? make_post(asking, items[i]) : Json();
        const std::string text = text_of(items[i], "text", 5000);
        if (!post.is_null())
            posts.made.push_back(std::move(post));
        else if (!text.empty() && posts.lost.size() < most_posts)
            posts.lost.push_back({{"channel", text_of(items[i], "channel", 200)}, {"text", text}});
    }
    return posts;
}

// Saves the posts and marks the task as handled in one transaction, so that they are never saved twice.
void save_posts(Connection& db, const Json& task, Posts asked) {
    store::Savepoint savepoint{db, "posts_of_answer"};
    const Record stored = load_record(db, Table::tasks, base::text(task, "id"));
    if (!stored || base::flag(*stored, done)) return;
    std::vector<Json>& posts = asked.made;
    const bool had_posts = !posts.empty();
    settle_earlier_posts(db, task, posts);
    Json changed = *stored;
    changed[done] = true;
    if (!asked.lost.empty()) changed["postsLost"] = std::move(asked.lost);
    if (had_posts && posts.empty()) changed["postsKnown"] = true;  // all of them exist already
    save_record(db, Table::tasks, changed);
    try {
        for (const Json& post : posts)
            save_record(db, Table::attachments, post);
    } catch (const Failure&) {
        savepoint.release();  // keeps the posts saved so far
        throw;
    }
    savepoint.release();
}

void tell(store::Profile& profile, const Json& task, const char* text, const std::string& value) {
    const std::string language = store::interface_language(*profile.workspace.lock());
    runs::post_note(profile, task, base::localize_text(language, text, {value}));
}

// Tells the user which disabled channels the answer's posts were for, since none of those posts exist.
void tell_of_closed_channels(store::Profile& profile, const Asking& asking, const Json& items) {
    std::vector<std::string> names;
    for (const Json& item : items) {
        const std::string_view wanted = base::text(item, "channel");
        const Record channel =
            find_channel(asking.channels, wanted) ? nullptr : find_channel(asking.closed, wanted);
        const std::string name{channel ? base::text(*channel, "name") : ""};
        if (!name.empty() && std::ranges::count(names, name) == 0) names.push_back(name);
    }
    if (!names.empty()) tell(profile, asking.task, "posts-for-closed-channel", base::join(names, ", "));
}

void queue_posts(store::Profile& profile, const Json& task) {
    if (!may_ask(task)) return;
    const Json items = read_block(base::text(task, "output"));
    if (items.is_null()) return;
    const Asking asking = read_asking(profile, task);
    Posts asked = make_posts(asking, items);
    save_posts(*profile.workspace.lock(), task, std::move(asked));
    tell_of_closed_channels(profile, asking, items);
    if (items.size() > most_posts) tell(profile, task, "too-many-posts", std::to_string(most_posts));
    tell_of_posts(profile);
}

// Returns the tasks completed on the last day of use, which may be long ago if the computer was off.
std::vector<std::string> last_answers(Connection& db) {
    constexpr std::int64_t day = 86'400;
    store::Choice choice{.statuses = {"completed"}, .since = base::now_seconds() - 60 * day};
    const std::vector<std::string> all = find_ids(db, Table::tasks, choice);
    const Record last = all.empty() ? nullptr : store::load_record(db, Table::tasks, all.back());
    if (!last) return all;
    choice.since = base::integer(*last, "createdAt") - day;
    return find_ids(db, Table::tasks, choice);
}

// Migration: earlier versions saved posts without marking the task, so tasks with posts are skipped.
Record load_left(Connection& db, const std::string& id) {
    const bool has_posts = !find_ids(db, Table::attachments, {.kind = "post", .task = id}).empty();
    return has_posts ? nullptr : store::load_record(db, Table::tasks, id);
}

}  // namespace

void queue_posts_of_answer(runs::Finished& run) {
    queue_posts(run.profile, run.task);
}

std::function<void(const std::stop_token& stop)> answers_left(store::Profile& profile) {
    return [&profile](const std::stop_token& stop) {
        const std::vector<std::string> ended = last_answers(*profile.workspace.lock());
        for (const std::string& id : ended) {
            if (stop.stop_requested()) return;
            const Record task = load_left(*profile.workspace.lock(), id);
            if (task) queue_posts(profile, *task);
        }
    };
}

}  // namespace publishing
