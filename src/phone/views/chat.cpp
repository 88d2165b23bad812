#include "phone/views/chat.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <mutex>
#include <ranges>

#include "accounts/run_figures.h"
#include "automation/reports.h"
#include "base/failure.h"
#include "base/text.h"
#include "phone/views/approvals.h"
#include "phone/views/incremental_response.h"
#include "phone/views/records.h"
#include "phone/views/runs.h"
#include "runs/approval_check.h"
#include "runs/request_text.h"
#include "runs/title.h"
#include "store/chats/conversations.h"
#include "store/chats/listing.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/page/run_lists.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/task_members.h"
#include "store/task_states.h"
#include "tools/approvals.h"

namespace phone {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_text_length = 20'000;  // characters per message
constexpr std::size_t max_messages = 40;

Json project_name(Connection& db, const Json& organization) {
    const std::string_view id = base::text(organization, "projectId");
    const Record project = id.empty() ? nullptr : store::load_record(db, Table::projects, id);
    const auto name = project ? base::optional_text(*project, "name") : std::nullopt;
    return name ? Json(*name) : Json();
}

// Links to the pictures that the runs of a chat have generated, by run id.
using GeneratedImages = std::map<std::string, Json, std::less<>>;

void add_generated_images(GeneratedImages& generated, const store::QuickRecord& task) {
    if (!task.has_items("generatedImages")) return;
    for (const Json& picture : task.value("generatedImages"))
        generated[std::string{task.text("id")}].push_back(image_link(base::text(picture, "path")));
}

GeneratedImages load_generated_images(store::Workspace& workspace, std::string_view conversation) {
    std::set<std::int64_t> rows;
    const accounts::AllRuns runs = accounts::run_figures(workspace);
    for (const auto& run : *runs)
        if (run->conversation == conversation && !run->pictures.empty()) rows.insert(run->row);
    const std::vector<store::StoredRun> stored = store::load_runs(*workspace.lock(), rows);
    GeneratedImages generated;
    for (const store::StoredRun& run : stored) {
        try {
            add_generated_images(generated, store::QuickRecord{run.sealed});
        } catch (const Failure&) {
            // Left out. The start has counted it as unreadable.
        }
    }
    return generated;
}

Json pictures_of(std::string_view run, const GeneratedImages& generated) {
    const auto found = generated.find(run);
    return found == generated.end() ? Json::array() : found->second;
}

// Returns what other accounts had answered before they failed, of a run or the metadata of its answer.
Json attempts_of(const Json& record) {
    Json attempts = store::shown_attempts(base::array(record, store::task::attempts));
    for (Json& attempt : attempts)
        attempt["said"] =
            base::first_characters(runs::remove_markers(base::text(attempt, "said")), max_text_length);
    return attempts;
}

Json shown_message(const Json& message, const GeneratedImages& generated = {}) {
    Json docs = Json::array();
    Json images = Json::array();
    for (const Json& file : base::array(base::member(message, "metadata"), "attachments")) {
        if (const std::string_view kind = base::text(file, "kind"); kind == "file" || kind == "folder")
            docs.push_back(base::member(file, "name"));
        else if (base::member(file, "path").is_string())
            images.push_back(image_link(base::text(file, "path")));
    }
    if (base::text_equals(message, "role", "assistant")) {
        const Json generated_images =
            pictures_of(base::text(base::member(message, "metadata"), "taskId"), generated);
        images.insert(images.end(), generated_images.begin(), generated_images.end());
    }
    Json shown = {{"role", base::member(message, "role")},
                  {"text", base::first_characters(base::text(message, "text"), max_text_length)},
                  {"timestamp", base::member(message, "timestamp")},
                  {"docs", std::move(docs)},
                  {"images", std::move(images)}};
    const Json& metadata = base::member(message, "metadata");
    if (Json attempts = attempts_of(metadata); !attempts.empty()) shown["attempts"] = std::move(attempts);
    if (base::flag(metadata, "tavrelNote")) {
        shown["failure"] = shown["text"];
    } else if (const Json& failure = base::member(metadata, "failure"); failure.is_string()) {
        shown["failure"] = failure;
    }
    return shown;
}

std::vector<Json> last_messages(Connection& db, std::string_view conversation) {
    std::vector<Json> newest;
    store::Rows rows = db.query(
        "SELECT payload,rowid FROM messages WHERE conversation_id=?1 ORDER BY position DESC,id DESC LIMIT ?2",
        conversation, static_cast<int>(max_messages));
    while (rows.next()) {
        Json message = store::open_message(db, rows.text(0), rows.integer(1));
        if (!message.is_null()) newest.push_back(std::move(message));
    }
    std::ranges::reverse(newest);
    return newest;
}

std::string request_of(const Json& task, std::size_t length) {
    return base::collapse_spaces(runs::original_request(task), length);
}

Json shown_run(const Json& task) {
    const Json& last_steps = base::array(task, store::task::last_steps);
    const Json step = last_step(last_steps.empty() ? base::array(task, "activity") : last_steps);
    return {{"id", base::member(task, "id")},
            {"status", "running"},
            {"since", base::member(task, "createdAt")},
            {"last", base::member(step, "text")},
            {"step", step}};
}

// Returns the chat's latest run, null if there is none or the user has hidden it.
Record latest_run(Connection& db, std::string_view conversation) {
    for (const std::int64_t row :
         store::find_rows(db, Table::tasks, {.conversation = conversation}) | std::views::reverse) {
        Record task = store::load_row(db, Table::tasks, row);
        if (task && store::purpose_of(*task).is_work) return base::flag(*task, "hidden") ? nullptr : task;
    }
    return nullptr;
}

bool has_failed(const Json& task) {
    constexpr std::string_view failed[] = {"error", "blocked", "failed"};
    return std::ranges::count(failed, base::text(task, "status")) > 0;
}

// Returns the partial answer, unless the error contains it: some services refuse with an answer.
std::string partial_answer_of(const Json& task) {
    const std::string partial_answer = runs::remove_markers(base::text(task, store::task::partial_answer));
    const bool is_reason = base::text(task, "error").find(fmt::format(": {}", base::trim(partial_answer))) !=
                           std::string_view::npos;
    return is_reason ? "" : std::string{base::first_characters(partial_answer, max_text_length)};
}

// Returns the outcome of a run that ended without an answer, including its request if that is in no message.
// Null for other runs, and for messages that the user withdrew before they were processed.
Json describe_outcome(const Json& task, const GeneratedImages& generated) {
    const std::string_view status = base::text(task, "status");
    const bool is_in_chat = !store::purpose_of(task).is_chat || runs::is_message_in_chat(task);
    if (!has_failed(task) && status != "interrupted" && status != "rejected" &&
        !(status == "cancelled" && is_in_chat))
        return nullptr;
    const Json request{{"role", "user"},
                       {"text", runs::original_request(task)},
                       {"timestamp", base::member(task, "createdAt")},
                       {"metadata", {{"attachments", base::member(task, "attachments")}}}};
    return {{"id", base::member(task, "id")},
            {"status", status},
            {"request", is_in_chat ? Json() : shown_message(request)},
            {"said", partial_answer_of(task)},
            {"images", pictures_of(base::text(task, "id"), generated)},
            {"attempts", attempts_of(task)}};
}

Json shown_failure(const Json& task) {
    return has_failed(task) ? Json(base::collapse_spaces(base::text(task, "error"), 300)) : Json();
}

bool is_answered(const std::vector<Json>& messages, std::string_view run) {
    return std::ranges::any_of(messages, [&](const Json& message) {
        const Json& facts = base::member(message, "metadata");
        return base::text_equals(message, "role", "assistant") && base::text_equals(facts, "taskId", run) &&
               !base::flag(facts, "tavrelNote");
    });
}

// Returns the index in `messages` at which the answer of the run belongs: after its request and the messages
// added to that.
std::size_t answer_position(const Json& task, const std::vector<Json>& messages) {
    const std::string_view run = base::text(task, "id");
    const std::uint64_t created = seconds_of(base::member(task, "createdAt"));
    std::size_t after_request = 0;
    std::size_t after_earlier = 0;
    for (std::size_t i = 0; i < messages.size(); ++i) {
        const Json& facts = base::member(messages[i], "metadata");
        if (base::text_equals(facts, "taskId", run) || base::text_equals(facts, "followUpOf", run))
            after_request = i + 1;
        if (seconds_of(base::member(messages[i], "timestamp")) <= created) after_earlier = i + 1;
    }
    return after_request > 0 ? after_request : after_earlier;
}

// Returns messages for earlier runs without an answer, by their index in `messages`. `last` is how the latest
// run ended, which is shown below all messages.
std::map<std::size_t, std::vector<Json>> unanswered_runs(Connection& db, std::string_view conversation,
                                                         const std::vector<Json>& messages, const Json& last,
                                                         const GeneratedImages& generated) {
    std::map<std::size_t, std::vector<Json>> found;
    const std::vector<std::int64_t> rows = store::find_rows(
        db, Table::tasks, {.statuses = store::unsuccessful_task_states, .conversation = conversation});
    for (const std::int64_t row :
         rows | std::views::drop(rows.size() - std::min(rows.size(), max_messages))) {
        const Record task = store::load_row(db, Table::tasks, row);
        if (!task || !store::purpose_of(*task).is_work || base::flag(*task, "hidden") ||
            is_answered(messages, base::text(*task, "id")))
            continue;
        const Json outcome = describe_outcome(*task, generated);
        if (outcome.is_null() || outcome["id"] == base::member(last, "id")) continue;
        std::vector<Json>& run_messages = found[answer_position(*task, messages)];
        if (!outcome["request"].is_null()) run_messages.push_back(outcome["request"]);
        const Json& end = base::member(*task, "finishedAt");
        run_messages.push_back({{"role", "assistant"},
                                {"text", outcome["said"]},
                                {"timestamp", end.is_null() ? base::member(*task, "createdAt") : end},
                                {"docs", Json::array()},
                                {"images", outcome["images"]},
                                {"attempts", outcome["attempts"]},
                                {"ended", outcome["status"]},
                                {"failed", shown_failure(*task)}});
    }
    return found;
}

// Returns the latest messages, including those of runs without an answer.
Json load_timeline(Connection& db, std::string_view conversation, const Json& last,
                   const GeneratedImages& generated) {
    const std::vector<Json> messages = last_messages(db, conversation);
    auto between = unanswered_runs(db, conversation, messages, last, generated);
    std::vector<Json> timeline = std::move(between[0]);
    for (std::size_t i = 0; i < messages.size(); ++i) {
        Json& shown = timeline.emplace_back(shown_message(messages[i], generated));
        const auto report = base::text(base::member(messages[i], "metadata"), "reportConversation");
        if (!report.empty() && store::conversation_exists(db, report)) shown["report"] = report;
        std::ranges::move(between[i + 1], std::back_inserter(timeline));
    }
    if (timeline.size() > max_messages) timeline.erase(timeline.begin(), timeline.end() - max_messages);
    return timeline;
}

// Returns what is running, queued or waiting for approval in the chat, how the latest run ended, and whether
// changes of any run are still in a copy.
Json load_work(Connection& db, std::string_view conversation, const GeneratedImages& generated) {
    Json work{{"run", nullptr}, {"waiting", nullptr}, {"queue", Json::array()}};
    const std::vector<Record> tasks = store::find_records(
        db, Table::tasks,
        {.statuses = {"running", "queued", "waiting-approval"}, .conversation = conversation});
    for (const Record& task : tasks) {  // the newest running and waiting runs are shown
        if (!store::purpose_of(*task).is_work) continue;
        const std::string_view status = base::text(*task, "status");
        if (status == "running") {
            work["run"] = shown_run(*task);
        } else if (status == "queued") {
            work["queue"].push_back({{"id", base::member(*task, "id")}, {"text", request_of(*task, 160)}});
        } else {
            work["waiting"] = {{"id", base::member(*task, "id")},
                               {"prompt", request_of(*task, 300)},
                               {"approval", run_to_approve(*task)}};
        }
    }
    const Record last = latest_run(db, conversation);
    const bool is_idle = work["run"].is_null() && work["waiting"].is_null();
    work["failed"] = last ? shown_failure(*last) : Json();
    work["ended"] = last && is_idle ? describe_outcome(*last, generated) : Json();
    const auto changed =
        store::find_records(db, Table::tasks, {.conversation = conversation, .is_undecided = true});
    work["pendingMerge"] = std::ranges::any_of(changed, [](const Record& task) {
        return base::flag(*task, "pendingMerge") && !base::flag(*task, "hidden");
    });
    return work;
}

Json build_chat(Connection& db, const std::string& conversation, const GeneratedImages& generated) {
    const Record header = store::load_header(db, conversation);
    if (!header) throw Failure{store::database_failure};
    const Record organization = store::load_organization(db, conversation);
    Json shown = load_work(db, conversation, generated);
    shown.update({{"conversationId", conversation},
                  {"messages", load_timeline(db, conversation, shown["ended"], generated)},
                  {"project", project_name(db, *organization)},
                  {"title", runs::title_or_request(db, conversation,
                                                   store::shown_title(*header, *organization, ""))}});
    return shown;
}

std::string respond(const std::string& conversation, const Json& shown, const std::string& have) {
    constexpr std::size_t max_chats = 10;  // enough, as few phones look at chats
    static std::mutex mutex;
    static std::map<std::string, IncrementalResponse> chats;
    const std::lock_guard lock{mutex};
    if (chats.size() == max_chats && !chats.contains(conversation)) chats.clear();
    IncrementalResponse& chat = chats[conversation];
    chat.update(shown);
    return chat.changes_since(have);
}

}  // namespace

std::string find_chat(store::Workspace& workspace, std::string_view agent,
                      const std::string& requested_chat) {
    if (store::load_agent_chat_header(*workspace.lock(), requested_chat, agent)) return requested_chat;
    return automation::find_user_chat(workspace, agent);
}

net::ServerResponse chat(Computer& computer, const Request& request) {
    store::Workspace& workspace = computer.profile.workspace;
    const std::string conversation =
        find_chat(workspace, request.parameter("agent"), request.parameter("conversation"));
    Json shown{{"conversationId", nullptr}, {"messages", Json::array()}, {"queue", Json::array()}};
    if (!conversation.empty()) {
        const GeneratedImages generated = load_generated_images(workspace, conversation);
        shown = build_chat(*workspace.lock(), conversation, generated);
        if (Json& run = shown["run"]; !run.is_null())  // only their number: the user responds at the computer
            run["asks"] = tools::waiting_requests(computer.profile.folder, base::text(run, "id")).size();
    }
    return json_response(respond(conversation, shown, request.parameter("have")));
}

Json conversations(Computer& computer, const Request& request) {
    constexpr std::size_t max_listed = 30;
    const bool by_use = request.parameter("order") == "used";
    const store::Search search{.agent = request.parameter("agent"), .kind = "native", .by_use = by_use};
    const store::SearchResults found = store::find_conversations(*computer.profile.workspace.lock(), search);
    const Json items = store::list_conversations(found, search)["items"];
    Json list = Json::array();
    const auto db = computer.profile.workspace.lock();
    for (const Json& item : items | std::views::take(max_listed)) {
        const std::string title =
            runs::title_or_request(*db, base::text(item, "id"), base::text(item, "title"));
        list.push_back({{"id", base::member(item, "id")},
                        {"at", seconds_of(base::member(item, by_use ? "lastUsed" : "timestamp"))},
                        {"title", base::collapse_spaces(title, 80)},
                        {"project", project_name(*db, base::member(item, "organization"))}});
    }
    return {{"conversations", std::move(list)}};
}

}  // namespace phone
