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
#include "phone/views/followed.h"
#include "phone/views/records.h"
#include "phone/views/runs.h"
#include "runs/approval_check.h"
#include "runs/request_text.h"
#include "runs/title.h"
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

constexpr std::size_t longest = 20'000;  // characters per message
constexpr std::size_t most = 40;         // messages

Json project_name(Connection& db, const Json& organization) {
    const std::string_view id = base::text(organization, "projectId");
    const Record project = id.empty() ? nullptr : store::load_record(db, Table::projects, id);
    const auto name = project ? base::optional_text(*project, "name") : std::nullopt;
    return name ? Json(*name) : Json();
}

// Links to the pictures that the runs of a chat have generated, by run id.
using Drawn = std::map<std::string, Json, std::less<>>;

void add_drawn(Drawn& drawn, const store::QuickRecord& task) {
    if (!task.has_items("generatedImages")) return;
    for (const Json& picture : task.value("generatedImages"))
        drawn[std::string{task.text("id")}].push_back(image_link(base::text(picture, "path")));
}

Drawn drawn_in(store::Workspace& workspace, std::string_view conversation) {
    std::set<std::int64_t> rows;
    const accounts::AllRuns runs = accounts::run_figures(workspace);
    for (const auto& run : *runs)
        if (run->conversation == conversation && !run->pictures.empty()) rows.insert(run->row);
    const std::vector<store::StoredRun> stored = store::load_runs(*workspace.lock(), rows);
    Drawn drawn;
    for (const store::StoredRun& run : stored) {
        try {
            add_drawn(drawn, store::QuickRecord{run.sealed});
        } catch (const Failure&) {
            // Left out. The start has counted it as unreadable.
        }
    }
    return drawn;
}

Json pictures_of(std::string_view run, const Drawn& drawn) {
    const auto own = drawn.find(run);
    return own == drawn.end() ? Json::array() : own->second;
}

// Returns what other accounts had answered before they failed, of a run or the metadata of its answer.
Json attempts_of(const Json& record) {
    Json attempts = store::shown_attempts(base::array(record, store::task::attempts));
    for (Json& attempt : attempts)
        attempt["said"] = base::first_characters(runs::without_marks(base::text(attempt, "said")), longest);
    return attempts;
}

Json shown_message(const Json& message, const Drawn& drawn = {}) {
    Json docs = Json::array();
    Json images = Json::array();
    for (const Json& file : base::array(base::member(message, "metadata"), "attachments")) {
        if (const std::string_view kind = base::text(file, "kind"); kind == "file" || kind == "folder")
            docs.push_back(base::member(file, "name"));
        else if (base::member(file, "path").is_string())
            images.push_back(image_link(base::text(file, "path")));
    }
    if (base::is_text(message, "role", "assistant")) {
        const Json own = pictures_of(base::text(base::member(message, "metadata"), "taskId"), drawn);
        images.insert(images.end(), own.begin(), own.end());
    }
    Json shown = {{"role", base::member(message, "role")},
                  {"text", base::first_characters(base::text(message, "text"), longest)},
                  {"timestamp", base::member(message, "timestamp")},
                  {"docs", std::move(docs)},
                  {"images", std::move(images)}};
    const Json& metadata = base::member(message, "metadata");
    if (const Json& report = base::member(metadata, "reportConversation"); report.is_string())
        shown["report"] = report;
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
        conversation, static_cast<int>(most));
    while (rows.next()) {
        Json message = store::open_message(db, rows.text(0), rows.integer(1));
        if (!message.is_null()) newest.push_back(std::move(message));
    }
    std::ranges::reverse(newest);
    return newest;
}

std::string request_of(const Json& task, std::size_t length) {
    return base::collapse(runs::original_request(task), length);
}

Json shown_run(const Json& task) {
    const Json& late = base::array(task, store::task::late_steps);
    const Json step = last_step(late.empty() ? base::array(task, "activity") : late);
    return {{"id", base::member(task, "id")},
            {"status", "running"},
            {"since", base::member(task, "createdAt")},
            {"last", base::member(step, "text")},
            {"step", step}};
}

// Returns the chat's latest run, null if there is none or the user has hidden it.
Record last_work(Connection& db, std::string_view conversation) {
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
std::string said_before_it_ended(const Json& task) {
    const std::string said = runs::without_marks(base::text(task, store::task::partial_answer));
    const bool is_reason =
        base::text(task, "error").find(fmt::format(": {}", base::trim(said))) != std::string_view::npos;
    return is_reason ? "" : std::string{base::first_characters(said, longest)};
}

// Returns the outcome of a run that ended without an answer, including its request if that is in no message.
// Null for other runs, and for messages that the user withdrew before they were processed.
Json shown_ending(const Json& task, const Drawn& drawn) {
    const std::string_view status = base::text(task, "status");
    const bool is_said = !store::purpose_of(task).is_chat || runs::has_its_message(task);
    if (!has_failed(task) && status != "interrupted" && status != "rejected" &&
        !(status == "cancelled" && is_said))
        return nullptr;
    const Json request{{"role", "user"},
                       {"text", runs::original_request(task)},
                       {"timestamp", base::member(task, "createdAt")},
                       {"metadata", {{"attachments", base::member(task, "attachments")}}}};
    return {{"id", base::member(task, "id")},
            {"status", status},
            {"request", is_said ? Json() : shown_message(request)},
            {"said", said_before_it_ended(task)},
            {"images", pictures_of(base::text(task, "id"), drawn)},
            {"attempts", attempts_of(task)}};
}

Json shown_failure(const Json& task) {
    return has_failed(task) ? Json(base::collapse(base::text(task, "error"), 300)) : Json();
}

bool is_answered(const std::vector<Json>& messages, std::string_view run) {
    return std::ranges::any_of(messages, [&](const Json& message) {
        const Json& facts = base::member(message, "metadata");
        return base::is_text(message, "role", "assistant") && base::is_text(facts, "taskId", run) &&
               !base::flag(facts, "tavrelNote");
    });
}

// Returns the index in `messages` at which the answer of the run belongs: after its request and the messages
// added to that.
std::size_t place_of(const Json& task, const std::vector<Json>& messages) {
    const std::string_view run = base::text(task, "id");
    const std::uint64_t created = seconds_of(base::member(task, "createdAt"));
    std::size_t own = 0;
    std::size_t earlier = 0;
    for (std::size_t i = 0; i < messages.size(); ++i) {
        const Json& facts = base::member(messages[i], "metadata");
        if (base::is_text(facts, "taskId", run) || base::is_text(facts, "followUpOf", run)) own = i + 1;
        if (seconds_of(base::member(messages[i], "timestamp")) <= created) earlier = i + 1;
    }
    return own > 0 ? own : earlier;
}

// Returns messages for earlier runs without an answer, by their index in `messages`. `last` is how the latest
// run ended, which is shown below all messages.
std::map<std::size_t, std::vector<Json>> unanswered(Connection& db, std::string_view conversation,
                                                    const std::vector<Json>& messages, const Json& last,
                                                    const Drawn& drawn) {
    std::map<std::size_t, std::vector<Json>> found;
    const std::vector<std::int64_t> rows = store::find_rows(
        db, Table::tasks, {.statuses = store::fruitless_task_states, .conversation = conversation});
    for (const std::int64_t row : rows | std::views::drop(rows.size() - std::min(rows.size(), most))) {
        const Record task = store::load_row(db, Table::tasks, row);
        if (!task || !store::purpose_of(*task).is_work || base::flag(*task, "hidden") ||
            is_answered(messages, base::text(*task, "id")))
            continue;
        const Json ending = shown_ending(*task, drawn);
        if (ending.is_null() || ending["id"] == base::member(last, "id")) continue;
        std::vector<Json>& here = found[place_of(*task, messages)];
        if (!ending["request"].is_null()) here.push_back(ending["request"]);
        const Json& end = base::member(*task, "finishedAt");
        here.push_back({{"role", "assistant"},
                        {"text", ending["said"]},
                        {"timestamp", end.is_null() ? base::member(*task, "createdAt") : end},
                        {"docs", Json::array()},
                        {"images", ending["images"]},
                        {"attempts", ending["attempts"]},
                        {"ended", ending["status"]},
                        {"failed", shown_failure(*task)}});
    }
    return found;
}

// Returns the latest messages, including those of runs without an answer.
Json talk_in(Connection& db, std::string_view conversation, const Json& last, const Drawn& drawn) {
    const std::vector<Json> messages = last_messages(db, conversation);
    auto between = unanswered(db, conversation, messages, last, drawn);
    std::vector<Json> talk = std::move(between[0]);
    for (std::size_t i = 0; i < messages.size(); ++i) {
        talk.push_back(shown_message(messages[i], drawn));
        std::ranges::move(between[i + 1], std::back_inserter(talk));
    }
    if (talk.size() > most) talk.erase(talk.begin(), talk.end() - most);
    return talk;
}

// Returns what is running, queued or waiting for approval in the chat, how the latest run ended, and whether
// changes of any run are still in a copy.
Json work_in(Connection& db, std::string_view conversation, const Drawn& drawn) {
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
    const Record last = last_work(db, conversation);
    const bool is_at_rest = work["run"].is_null() && work["waiting"].is_null();
    work["failed"] = last ? shown_failure(*last) : Json();
    work["ended"] = last && is_at_rest ? shown_ending(*last, drawn) : Json();
    const auto changed =
        store::find_records(db, Table::tasks, {.conversation = conversation, .is_undecided = true});
    work["pendingMerge"] = std::ranges::any_of(changed, [](const Record& task) {
        return base::flag(*task, "pendingMerge") && !base::flag(*task, "hidden");
    });
    return work;
}

Json show(Connection& db, const std::string& conversation, const Drawn& drawn) {
    const Record header = store::load_header(db, conversation);
    if (!header) throw Failure{store::database_failure};
    const Record organization = store::load_organization(db, conversation);
    Json shown = work_in(db, conversation, drawn);
    shown.update({{"conversationId", conversation},
                  {"messages", talk_in(db, conversation, shown["ended"], drawn)},
                  {"project", project_name(db, *organization)},
                  {"title", runs::title_or_request(db, conversation,
                                                   store::shown_title(*header, *organization, ""))}});
    return shown;
}

std::string answer(const std::string& conversation, const Json& shown, const std::string& have) {
    constexpr std::size_t most_chats = 10;  // enough, as few phones look at chats
    static std::mutex mutex;
    static std::map<std::string, Followed> chats;
    const std::lock_guard held{mutex};
    if (chats.size() == most_chats && !chats.contains(conversation)) chats.clear();
    Followed& chat = chats[conversation];
    chat.renew(shown);
    return chat.answer(have);
}

}  // namespace

std::string find_chat(store::Workspace& workspace, std::string_view agent, const std::string& wish) {
    if (store::load_header_of(*workspace.lock(), wish, agent)) return wish;
    return automation::own_chat(workspace, agent);
}

net::Answer chat(Computer& computer, const Request& request) {
    store::Workspace& workspace = computer.profile.workspace;
    const std::string conversation =
        find_chat(workspace, request.parameter("agent"), request.parameter("conversation"));
    Json shown{{"conversationId", nullptr}, {"messages", Json::array()}, {"queue", Json::array()}};
    if (!conversation.empty()) {
        const Drawn drawn = drawn_in(workspace, conversation);
        shown = show(*workspace.lock(), conversation, drawn);
        if (Json& run = shown["run"]; !run.is_null())  // only their number: the user responds at the computer
            run["asks"] = tools::waiting_requests(computer.profile.folder, base::text(run, "id")).size();
    }
    return json(answer(conversation, shown, request.parameter("have")));
}

Json conversations(Computer& computer, const Request& request) {
    constexpr std::size_t most_listed = 30;
    const bool by_use = request.parameter("order") == "used";
    const store::Search search{.agent = request.parameter("agent"), .kind = "native", .by_use = by_use};
    const store::Found found = store::find_conversations(*computer.profile.workspace.lock(), search);
    const Json items = store::list_conversations(found, search)["items"];
    Json list = Json::array();
    const auto db = computer.profile.workspace.lock();
    for (const Json& item : items | std::views::take(most_listed)) {
        const std::string title =
            runs::title_or_request(*db, base::text(item, "id"), base::text(item, "title"));
        list.push_back({{"id", base::member(item, "id")},
                        {"at", seconds_of(base::member(item, by_use ? "lastUsed" : "timestamp"))},
                        {"title", base::collapse(title, 80)},
                        {"project", project_name(*db, base::member(item, "organization"))}});
    }
    return {{"conversations", std::move(list)}};
}

}  // namespace phone
