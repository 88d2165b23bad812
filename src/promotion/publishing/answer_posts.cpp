#include "promotion/publishing/answer_posts.h"

#include <algorithm>
#include <ctime>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/localize.h"
#include "base/text.h"
#include "base/time.h"
#include "promotion/media_store.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/duplicate_posts.h"
#include "promotion/publishing/limits.h"
#include "promotion/publishing/posts.h"
#include "promotion/publishing/run_media.h"
#include "promotion/utc_offset.h"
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

constexpr std::string_view block_start = "```tavrel-posts";
constexpr const char* handled_member = "postsTaken";  // member of tasks whose posts have been handled
constexpr std::size_t max_media = 4;

// Returns the posts that the answer requests, null if it has no block for them. If the block is unreadable,
// the list is empty, and the page says so.
Json parse_posts_block(std::string_view answer) {
    const std::size_t start = answer.find(block_start);
    if (start == std::string_view::npos) return nullptr;
    const std::string_view rest = answer.substr(start + block_start.size());
    // The first fence may not be the end, since a post can contain a code block.
    constexpr std::string_view fence = "```";
    for (std::size_t end = rest.find(fence); end != rest.npos; end = rest.find(fence, end + fence.size())) {
        Json posts = base::parse_json(rest.substr(0, end)).value_or(Json());
        if (posts.is_array()) return posts;
    }
    return Json::array();
}

// Whether the task's answer may request posts. In a team, only the lead's final answer can. Answers that
// examine others are excluded, because they may quote their posts.
bool may_request_posts(const Json& task) {
    const Json& stage = base::member(task, "teamStage");
    return base::text_equals(task, "status", "completed") && (!stage.is_string() || stage == "review") &&
           store::purpose_of(task).is_work && !base::flag(task, handled_member);
}

// Data for checking the posts of one answer.
struct AnswerContext {
    const store::Profile& profile;
    const Json& task;
    Json own_channels;  // ids of the agent's channels
    std::vector<Record> channels;
    std::vector<Record> disabled;  // channels that the user has disabled
    std::vector<Record> team;      // tasks of the team's other members
    bool is_team_known = true;     // false if some of them can't be read
};

bool contains_channel(const Json& ids, const Json& channel) {
    return std::ranges::count(ids, base::member(channel, "id")) > 0;
}

bool serves_project(const Json& channel, const Json& task) {
    const std::string_view project = base::text(channel, "projectId");
    return project.empty() || std::ranges::count(promotion::run_projects(task), project) > 0;
}

void load_team(Connection& db, AnswerContext& context) {
    const std::string_view id = base::text(context.task, "teamRunId");
    const Record team = load_record(db, Table::settings, id);
    context.is_team_known = team || !has_record(db, Table::settings, id);
    if (!team) return;
    for (const std::string& task : base::texts(*team, "taskIds")) {
        if (Record member = load_record(db, Table::tasks, task))
            context.team.push_back(std::move(member));
        else if (has_record(db, Table::tasks, task))
            context.is_team_known = false;
    }
}

AnswerContext load_context(const store::Profile& profile, const Json& task) {
    const auto db = profile.workspace.lock();
    AnswerContext context{.profile = profile, .task = task, .own_channels = Json::array()};
    const Record agent = load_record(*db, Table::agents, base::text(task, "agentId"));
    if (!agent) return context;
    context.own_channels = base::array(*agent, "publishChannels");
    const Json& team_channels = base::member(task, "teamChannels");
    const Json& allowed = team_channels.is_array() ? team_channels : context.own_channels;
    context.channels = load_channels(*db);
    std::erase_if(context.channels,
                  [&](const Record& channel) { return !contains_channel(allowed, *channel); });
    const auto disabled = std::ranges::stable_partition(
        context.channels, [](const Record& channel) { return base::flag(*channel, "enabled"); });
    context.disabled.assign(disabled.begin(), disabled.end());
    context.channels.erase(disabled.begin(), disabled.end());
    load_team(*db, context);
    return context;
}

// Finds a channel by its name, as agents are told it, or by its id. Returns null if there is none.
Record find_channel(const std::vector<Record>& channels, std::string_view requested_name) {
    const std::string name = base::collapse_spaces(requested_name);
    const auto channel = std::ranges::find_if(channels, [&](const Record& each) {
        return base::collapse_spaces(base::text(*each, "name")) == name ||
               base::text_equals(*each, "id", name);
    });
    return channel == channels.end() ? nullptr : *channel;
}

std::string text_of(const Json& item, const char* member, std::size_t max_length) {
    return std::string{base::first_characters(base::trim(base::text(item, member)), max_length)};
}

std::vector<std::string> find_media(const AnswerContext& context, const Json& item) {
    std::vector<std::string> media;
    for (const std::string& path : base::texts(item, "media")) {
        auto file = find_run_media(context.profile, context.task, path);
        for (auto member = context.team.begin(); !file && member != context.team.end(); ++member)
            file = find_run_media(context.profile, **member, path);
        if (file) media.push_back(file->string());
        if (media.size() == max_media) break;
    }
    return media;
}

// Reads a time such as "2027-01-05 09:00" in the user's time zone.
std::optional<std::int64_t> parse_time(const AnswerContext& context, const Json& at) {
    if (!at.is_string()) return std::nullopt;
    const std::string text{base::trim(at.get_ref<const std::string&>())};
    for (const char* const format :
         {"%Y-%m-%d %H:%M", "%Y-%m-%d %H:%M:%S", "%Y-%m-%dT%H:%M", "%Y-%m-%dT%H:%M:%S"}) {
        std::tm time{};
        const char* const end = ::strptime(text.c_str(), format, &time);
        if (!end || *end != '\0') continue;
        const std::chrono::local_seconds local{std::chrono::seconds{::timegm(&time)}};
        const std::int64_t seconds =
            promotion::local_to_unix_seconds(*context.profile.workspace.lock(), local);
        if (seconds >= 0) return seconds;
    }
    return std::nullopt;
}

// Whether the run may have read mail, which anybody could have written. Agent programs use different names
// for the mail tools. Also true if there were too many steps to record them all.
bool may_have_read_mail(const Json& task) {
    constexpr std::string_view mail_tools[] = {"tavrel_mail", "list_mail", "read_mail", "search_mail"};
    const Json& steps = base::array(task, "activity");
    return steps.size() >= providers::max_first_steps || std::ranges::any_of(steps, [&](const Json& step) {
               const std::string written = base::serialize_json(step);
               return std::ranges::any_of(mail_tools, [&](std::string_view tool) {
                   return written.find(tool) != std::string::npos;
               });
           });
}

// Whether the post needs no approval. Never true for mail. The user must have allowed it for the channel and
// the agent, and neither the run nor its team may have read mail.
bool needs_no_approval(const AnswerContext& context, const Json& channel) {
    return base::text_equals(channel, "mode", "auto") && contains_channel(context.own_channels, channel) &&
           !platform_of(channel).isMail && !may_have_read_mail(context.task) && context.is_team_known &&
           std::ranges::none_of(context.team, [](const Record& task) { return may_have_read_mail(*task); });
}

void approve_if_accepted(const AnswerContext& context, const Json& channel, Json& post) {
    try {
        check_text_length(channel, post);
        const std::vector<MediaItem> media = prepare_outgoing_media(context.profile.folder, channel, post);
        if (!shows_all_media(channel, media)) return;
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
                                          : std::string{base::first_characters(base::serialize_json(at), 40)};
}

// Returns null if something is missing that the channel needs.
Json create_post(const AnswerContext& context, const Json& item) {
    const Record channel = find_channel(context.channels, base::text(item, "channel"));
    if (!channel || !serves_project(*channel, context.task)) return nullptr;
    const Platform& platform = platform_of(*channel);
    const std::int64_t now = base::now_seconds();
    const auto at = parse_time(context, base::member(item, "at"));
    const bool wants_story = base::text_equals(item, "placement", "story");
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
                 {"agentId", base::member(context.task, "agentId")},
                 {"taskId", base::member(context.task, "id")},
                 {"projectId", base::member(context.task, "projectId")},
                 {"createdAt", now}};
    const bool lacks_title = platform.needsTitle && post["title"] == "";
    const bool lacks_recipient = platform.isMail && (post["to"] == "" || post["subject"] == "");
    const bool lacks_text = post["text"] == "";
    if ((lacks_text && post["placement"] != "story") || lacks_title || lacks_recipient) return nullptr;
    const std::vector<std::string> media = find_media(context, item);
    if (lacks_text && media.empty()) return nullptr;
    post["media"] = media;
    // The post stays a draft if its time or media are wrong, because otherwise nobody would notice. Some
    // agents get the year wrong, and then a whole week of posts would go out at once.
    constexpr std::int64_t hour = 3600;
    const std::string planned = planned_time(item);
    if (media.size() < std::min(base::texts(item, "media").size(), max_media))
        post["error"] = "A picture or video for this post was not found";
    else if (!planned.empty() && (!at || *at < now - hour))
        post["error"] = fmt::format("This post was planned for {}; check its time", planned);
    else if (needs_no_approval(context, *channel))
        approve_if_accepted(context, *channel, post);
    return post;
}

struct RequestedPosts {
    std::vector<Json> created;
    Json lost = Json::array();  // could not be created; the user sees at least their text
};

RequestedPosts create_posts(const AnswerContext& context, const Json& items) {
    RequestedPosts posts;
    for (std::size_t i = 0; i < items.size(); ++i) {
        Json post = i < max_posts ? create_post(context, items[i]) : Json();
        const std::string text = text_of(items[i], "text", 5000);
        if (!post.is_null())
            posts.created.push_back(std::move(post));
        else if (!text.empty() && posts.lost.size() < max_posts)
            posts.lost.push_back({{"channel", text_of(items[i], "channel", 200)}, {"text", text}});
    }
    return posts;
}

// Saves the posts and marks the task as handled in one transaction, so that they are never saved twice.
void save_posts(Connection& db, const Json& task, RequestedPosts requested) {
    store::Savepoint savepoint{db, "posts_of_answer"};
    const Record stored = load_record(db, Table::tasks, base::text(task, "id"));
    if (!stored || base::flag(*stored, handled_member)) return;
    std::vector<Json>& posts = requested.created;
    const bool had_posts = !posts.empty();
    deduplicate_posts(db, task, posts);
    Json changed = *stored;
    changed[handled_member] = true;
    if (!requested.lost.empty()) changed["postsLost"] = std::move(requested.lost);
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

void post_task_note(store::Profile& profile, const Json& task, const char* text, const std::string& value) {
    const std::string language = store::interface_language(*profile.workspace.lock());
    runs::post_note(profile, task, base::localize_text(language, text, {value}));
}

// Tells the user which disabled channels the answer's posts were for, since none of those posts exist.
void report_disabled_channels(store::Profile& profile, const AnswerContext& context, const Json& items) {
    std::vector<std::string> names;
    for (const Json& item : items) {
        const std::string_view requested_name = base::text(item, "channel");
        const Record channel = find_channel(context.channels, requested_name)
                                   ? nullptr
                                   : find_channel(context.disabled, requested_name);
        const std::string name{channel ? base::text(*channel, "name") : ""};
        if (!name.empty() && std::ranges::count(names, name) == 0) names.push_back(name);
    }
    if (!names.empty())
        post_task_note(profile, context.task, "posts-for-closed-channel", base::join(names, ", "));
}

void queue_posts(store::Profile& profile, const Json& task) {
    if (!may_request_posts(task)) return;
    const Json items = parse_posts_block(base::text(task, "output"));
    if (items.is_null()) return;
    const AnswerContext context = load_context(profile, task);
    RequestedPosts requested = create_posts(context, items);
    save_posts(*profile.workspace.lock(), task, std::move(requested));
    report_disabled_channels(profile, context, items);
    if (items.size() > max_posts) post_task_note(profile, task, "too-many-posts", std::to_string(max_posts));
    notify_posts_changed(profile);
}

// Returns the tasks completed on the last day of use, which may be long ago if the computer was off.
std::vector<std::string> find_last_answers(Connection& db) {
    constexpr std::int64_t day = 86'400;
    store::RecordFilter filter{.statuses = {"completed"}, .since = base::now_seconds() - 60 * day};
    const std::vector<std::string> all = find_ids(db, Table::tasks, filter);
    const Record last = all.empty() ? nullptr : store::load_record(db, Table::tasks, all.back());
    if (!last) return all;
    filter.since = base::integer(*last, "createdAt") - day;
    return find_ids(db, Table::tasks, filter);
}

// Migration: earlier versions saved posts without marking the task, so tasks with posts are skipped.
Record load_unhandled_task(Connection& db, const std::string& id) {
    const bool has_posts = !find_ids(db, Table::attachments, {.kind = "post", .task = id}).empty();
    return has_posts ? nullptr : store::load_record(db, Table::tasks, id);
}

}  // namespace

void queue_answer_posts(runs::FinishedRun& run) {
    queue_posts(run.profile, run.task);
}

std::function<void(const std::stop_token& stop)> queue_posts_of_missed_answers(store::Profile& profile) {
    return [&profile](const std::stop_token& stop) {
        const std::vector<std::string> answered_tasks = find_last_answers(*profile.workspace.lock());
        for (const std::string& id : answered_tasks) {
            if (stop.stop_requested()) return;
            const Record task = load_unhandled_task(*profile.workspace.lock(), id);
            if (task) queue_posts(profile, *task);
        }
    };
}

}  // namespace publishing
