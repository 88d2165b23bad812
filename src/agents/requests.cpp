#include "agents/requests.h"

#include <algorithm>
#include <set>

#include "accounts/record.h"
#include "agents/messages.h"
#include "agents/sent_files.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/localize.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "runs/continuation.h"
#include "runs/failure_cause.h"
#include "runs/finish.h"
#include "runs/notes.h"
#include "runs/notification.h"
#include "runs/preparation.h"
#include "runs/request_text.h"
#include "store/private_answers.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/settings.h"
#include "store/task_members.h"
#include "store/task_states.h"
#include "tools/agents/request_folder.h"
#include "tools/agents/request_log.h"

namespace agents {

namespace fs = std::filesystem;

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_messages = 5;
constexpr std::size_t max_reported_messages = 20;  // reported one by one; further messages are ignored

std::vector<RequestHandler> handlers;

// The progress of a run's requests is a settings row, saved in the same transaction as each step. `kept` is
// set when all requests that only change stored data are done; `sent` counts the processed messages. The row
// of a run that another agent asked for stays until that agent has its answer.
constexpr std::string_view row_prefix = "agent-requests:";

std::string progress_row_id(std::string_view task) {
    return std::string{row_prefix}.append(task);
}

Json new_progress_row(std::string_view task) {
    return {{"id", progress_row_id(task)}, {"kind", "agent-requests"}};
}

// The agent of a run that has ended.
struct RunAgent {
    store::Profile& profile;
    runs::Queue& queue;
    Json& task;
    std::string language = {};
    std::string name = {};

    std::string_view run_id() const { return base::text(task, "id"); }
    std::string localize(const char* text, const std::vector<std::string>& names = {}) const {
        return base::localize_text(language, text, names);
    }
    // Identifies this agent to the other one and in its chat.
    Json to_json() const {
        return {{"runId", base::member(task, "id")},
                {"agentId", base::member(task, "agentId")},
                {"conversationId", base::member(task, "conversationId")},
                {"agentName", name}};
    }
};

RunAgent load_run_agent(store::Profile& profile, runs::Queue& queue, Json& task) {
    const auto db = profile.workspace.lock();
    const Record agent = store::load_record(*db, Table::agents, base::text(task, "agentId"));
    const std::string name = base::sanitize_input(agent ? base::text(*agent, "name") : "", 120);
    return {profile, queue, task, store::interface_language(*db), name.empty() ? "Agent" : name};
}

Json progress_of(store::Profile& profile, std::string_view task) {
    const Record row =
        store::load_record_strict(*profile.workspace.lock(), Table::settings, progress_row_id(task));
    return row ? *row : new_progress_row(task);
}

// Changes the stored record, not the copy in memory: the user may have accepted or reverted the run's changes
// since it ended.
void change_task(Connection& db, std::string_view id, const std::function<void(Json& task)>& change) {
    const Record stored = store::load_record_strict(db, Table::tasks, id);
    if (!stored) return;
    Json task = *stored;
    change(task);
    if (task != *stored) store::save_record(db, Table::tasks, task);
}

bool can_handle(const RequestHandler& handler, const Json& request) {
    return std::ranges::count(handler.kinds, base::text(request, "kind")) > 0;
}

void handle_data_requests(RunAgent& agent, const std::vector<Json>& requests, Json& progress) {
    if (base::flag(progress, "kept")) return;
    std::vector<std::pair<std::string, std::string>> notifications;
    {
        const auto db = agent.profile.workspace.lock();
        store::Savepoint savepoint{*db, "agent_requests"};
        EndedRun run{*db, agent.task, agent.language, agent.name};
        std::size_t omitted = 0;
        for (const RequestHandler& handler : handlers) {
            std::vector<Json> own_requests;
            for (const Json& request : requests) {
                if (!can_handle(handler, request)) continue;
                if (own_requests.size() < handler.max_count)
                    own_requests.push_back(request);
                else
                    ++omitted;
            }
            if (!own_requests.empty()) handler.handle(run, own_requests);
        }
        if (omitted > 0) run.post_note("left-out", {std::to_string(omitted)});
        agent.task.update(run.changes);
        // The task list shows changed tasks, so `todosUpdated` alone is not worth saving.
        const bool has_visible_changes = run.changes.size() > run.changes.count("todosUpdated");
        if (has_visible_changes)
            change_task(*db, agent.run_id(), [&](Json& task) { task.update(run.changes); });
        progress["kept"] = true;
        store::save_record(*db, Table::settings, progress);
        savepoint.release();
        notifications = std::move(run.notifications);
    }
    for (const auto& [title, body] : notifications) {
        runs::notify(agent.profile, title, body,
                     {{"conversationId", base::member(agent.task, "conversationId")},
                      {"agentId", base::member(agent.task, "agentId")}});
    }
}

// Returns the agent with this id, otherwise the only one with this name.
std::string find_agent(store::Profile& profile, const Json& request) {
    const std::string_view id = base::text(request, "agentId");
    if (!id.empty()) return std::string{id};
    const std::string name = base::ascii_lower(base::text(request, "agent"));
    std::vector<Record> agents = store::load_records(*profile.workspace.lock(), Table::agents);
    std::erase_if(agents, [&](const Record& agent) {
        return !base::member(*agent, "name").is_string() ||
               base::ascii_lower(base::text(*agent, "name")) != name;
    });
    if (agents.empty()) throw Failure{"The agent no longer exists"};
    if (agents.size() > 1)
        throw Failure{"Several agents have this name; select the agent again using its id"};
    return std::string{base::text(*agents.front(), "id")};
}

std::int64_t next_depth(const Json& task) {
    const Json& depth = base::member(task, "askDepth");
    return depth.is_number_integer() && depth >= 0 ? depth.get<std::int64_t>() + 1 : 1;
}

Message read_message(const RunAgent& agent, const Json& request) {
    Message message{.to = find_agent(agent.profile, request),
                    .text = agent.localize("agent-writes", {agent.name}) + "\n\n" +
                            std::string{base::text(request, "message")},
                    .language_text = runs::language_text(agent.task),
                    .depth = next_depth(agent.task),
                    .from = agent.to_json()};
    if (const auto path = base::optional_text(request, "file")) {
        const fs::path file = check_sent_file(agent.profile.folder, agent.task, *path);
        message.text +=
            "\n\n" + agent.localize("agent-file", {base::to_single_line(file.filename().string())});
        message.files.push_back(file);
    }
    return message;
}

// Adds the message to the record of the run that asked, so that its chat shows the recipient and the result.
void record_sent_message(Connection& db, RunAgent& agent, const Json& request, const Json& asked_task) {
    const Json entry{{"taskId", base::member(asked_task, "id")},
                     {"conversationId", base::member(asked_task, "conversationId")},
                     {"agentId", base::member(asked_task, "agentId")},
                     {"agentName", base::text(request, "agent")},
                     {"message", base::first_bytes(base::text(request, "message"), max_text_bytes)},
                     {"file", base::member(request, "file")}};
    const auto add = [&](Json& task) {
        if (!base::member(task, "askedAgents").is_array()) task["askedAgents"] = Json::array();
        task["askedAgents"].push_back(entry);
    };
    add(agent.task);
    change_task(db, agent.run_id(), add);
    store::save_record(db, Table::settings, new_progress_row(base::text(asked_task, "id")));
}

void report_undelivered(RunAgent& agent, const Json& request, const char* text, const std::string& why,
                        const Json& progress) {
    const auto db = agent.profile.workspace.lock();
    store::Savepoint savepoint{*db, "agent_message_refused"};
    runs::post_note(*db, agent.task, agent.localize(text, {std::string{base::text(request, "agent")}, why}));
    store::save_record(*db, Table::settings, progress);
    savepoint.release();
}

void send_messages(RunAgent& agent, std::vector<Json> requests, Json& progress) {
    std::erase_if(requests, [](const Json& request) { return !base::text_equals(request, "kind", "ask"); });
    if (requests.size() > max_messages + max_reported_messages)
        requests.resize(max_messages + max_reported_messages);
    for (auto i = static_cast<std::size_t>(base::integer(progress, "sent")); i < requests.size(); ++i) {
        const Json& request = requests[i];
        progress["sent"] = i + 1;
        if (i >= max_messages) {
            report_undelivered(agent, request, "ask-limit", std::to_string(max_messages), progress);
            continue;
        }
        std::string created_task;  // id of the new run, which can still fail because of its files
        try {
            send(agent.profile, agent.queue, read_message(agent, request),
                 [&](Connection& db, const Json& asked_task) {
                     record_sent_message(db, agent, request, asked_task);
                     store::save_record(db, Table::settings, progress);
                     created_task = base::text(asked_task, "id");
                 });
        } catch (const Failure& failure) {
            if (!created_task.empty())  // no agent waits for its answer
                store::delete_record(*agent.profile.workspace.lock(), Table::settings,
                                     progress_row_id(created_task));
            const bool is_connected = failure.kind != accounts::signed_out;
            report_undelivered(agent, request, is_connected ? "ask-failed" : "ask-not-connected",
                               failure.what(), progress);
        }
    }
}

void process_requests(RunAgent& agent) {
    const fs::path folder = agent_tools::request_folder(agent.profile.folder, agent.run_id());
    // Summaries, reviews and similar runs have no tools for requests.
    if (!base::text_equals(agent.task, "status", "cancelled") && store::purpose_of(agent.task).may_continue) {
        const std::vector<Json> requests = agent_tools::read_requests(folder);
        if (!requests.empty()) {
            Json progress = progress_of(agent.profile, agent.run_id());
            handle_data_requests(agent, requests, progress);
            send_messages(agent, requests, progress);
        }
    }
    base::remove_recursively(folder);
    // The row is deleted last: if part of the folder is left, its requests would be carried out again.
    if (!fs::exists(folder) && !base::member(agent.task, "askedBy").is_object())
        store::delete_record(*agent.profile.workspace.lock(), Table::settings,
                             progress_row_id(agent.run_id()));
}

// Returns the failure in the user's language, because the page doesn't translate text inside a message.
std::string localized_error(const RunAgent& agent) {
    const auto failure = base::optional_text(agent.task, "error");
    if (!failure) return agent.localize("run-failed");
    return runs::classify_failure(*failure).kind == "other"
               ? *failure
               : runs::localized_failure(agent.language, *failure);
}

std::string answer_text(const RunAgent& agent) {
    if (base::text_equals(agent.task, "status", "completed")) {
        std::string heading = agent.localize("agent-answered", {agent.name}) + "\n\n";
        const std::string answer = runs::prepend_earlier_parts(
            agent.task, runs::remove_continuation_markers(base::text(agent.task, "output")),
            runs::task_loader(*agent.profile.workspace.lock()));
        const bool fits = heading.size() + answer.size() <= max_text_bytes;
        return heading.append(fits ? answer : runs::shown_answer(agent.task));
    }
    return agent.localize("agent-no-answer", {agent.name, localized_error(agent)});
}

// Sends the answer to the agent that asked. If that fails, posts it in that agent's chat for the user.
void answer(RunAgent& agent) {
    const Json& asked_by = base::member(agent.task, "askedBy");
    const std::string row = progress_row_id(agent.run_id());
    const std::string text = answer_text(agent);
    try {
        send(agent.profile, agent.queue,
             {.to = std::string{base::text(asked_by, "agentId")},
              .conversation = std::string{base::text(asked_by, "conversationId")},
              .text = text,
              .language_text = runs::language_text(agent.task),
              .depth = next_depth(agent.task),
              .from = agent.to_json(),
              .asking_run = std::string{base::text(asked_by, "runId")}},
             [&](Connection& db, const Json&) { store::delete_record(db, Table::settings, row); });
    } catch (const Failure& failure) {
        Json metadata{{"answeredBy", agent.to_json()}};
        store::mark_if_private(metadata, agent.task);
        const auto db = agent.profile.workspace.lock();
        store::Savepoint savepoint{*db, "agent_answer_refused"};
        runs::post_note(*db,
                        {{"conversationId", base::member(asked_by, "conversationId")},
                         {"id", base::member(agent.task, "id")},
                         {"model", base::member(agent.task, "model")}},
                        text + "\n\n(" + explain_delivery_failure(agent.language, failure) + ")", metadata);
        store::delete_record(*db, Table::settings, row);
        savepoint.release();
    }
}

// Lets the run that continues the work give the answer.
void defer_answer(RunAgent& agent, const std::string& next) {
    const auto db = agent.profile.workspace.lock();
    store::Savepoint savepoint{*db, "agent_answer_later"};
    store::delete_record(*db, Table::settings, progress_row_id(agent.run_id()));
    store::save_record(*db, Table::settings, new_progress_row(next));
    const Json& asked_by = base::member(agent.task, "askedBy");
    change_task(*db, base::text(asked_by, "runId"), [&](Json& task) {
        if (!base::member(task, "askedAgents").is_array()) return;
        for (Json& entry : task["askedAgents"]) {
            if (base::text_equals(entry, "taskId", agent.run_id())) entry["taskId"] = next;
        }
    });
    savepoint.release();
}

// Answers the agent that asked for the run, if any. A run that the user refused or stopped gives no answer.
void answer_if_asked(RunAgent& agent, const std::string& next = {}) {
    if (!base::member(agent.task, "askedBy").is_object()) return;
    const std::string_view status = base::text(agent.task, "status");
    if (status == "cancelled" || status == "rejected")
        return store::delete_record(*agent.profile.workspace.lock(), Table::settings,
                                    progress_row_id(agent.run_id()));
    next.empty() ? answer(agent) : defer_answer(agent, next);
}

// Whether the run was interrupted by the end of the app. The next start continues it.
bool was_interrupted(const Json& task) {
    return base::text_equals(task, "status", "interrupted");
}

// Returns the ids of ended runs from before this start whose requests are not finished.
std::set<std::string> find_unfinished_runs(store::Profile& profile) {
    std::set<std::string> ids;
    for (const fs::path& folder : base::entries_of(agent_tools::request_folders(profile.folder)))
        if (base::is_plain_id(folder.filename().string())) ids.insert(folder.filename().string());
    const auto db = profile.workspace.lock();
    for (const std::string& row : store::find_ids(*db, Table::settings, {.id_prefix = row_prefix}))
        ids.insert(row.substr(row_prefix.size()));
    std::erase_if(ids, [&](const std::string& id) {
        const Record task = store::load_record(*db, Table::tasks, id);
        if (!store::has_record(*db, Table::tasks, id))
            store::delete_record(*db, Table::settings, progress_row_id(id));  // deleted with its chat
        return !task || std::ranges::count(store::ended_task_states, base::text(*task, "status")) == 0;
    });
    return ids;
}

void finish_interrupted_run(store::Profile& profile, runs::Queue& queue, const std::string& id) {
    Json task;
    Record row;
    {
        const auto db = profile.workspace.lock();
        row = store::load_record_strict(*db, Table::settings, progress_row_id(id));
        const Record stored = store::load_record_strict(*db, Table::tasks, id);
        if (row && base::flag(*row, "restored")) {
            base::remove_recursively(agent_tools::request_folder(profile.folder, id));
            return store::delete_record(*db, Table::settings, progress_row_id(id));
        }
        if (!stored) return;
        task = *stored;
        if (fs::exists(agent_tools::request_folder(profile.folder, id) / agent_tools::private_marker)) {
            task[store::task::is_private] = true;
            store::save_record(*db, Table::tasks, task);
        }
    }
    RunAgent agent = load_run_agent(profile, queue, task);
    process_requests(agent);
    if (row) answer_if_asked(agent);  // without a row, the answer was already sent
    profile.events("quarn:task-progress", {{"id", id}, {"status", base::member(task, "status")}});
}

}  // namespace

void EndedRun::post_note(const char* text, const std::vector<std::string>& names) {
    runs::post_note(db, task, base::localize_text(language, text, names));
}

void set_request_handlers(std::vector<RequestHandler> all) {
    handlers = std::move(all);
}

void handle_requests(runs::FinishedRun& run) {
    if (was_interrupted(run.task)) return;
    RunAgent agent = load_run_agent(run.profile, run.queue, run.task);
    process_requests(agent);
}

void answer_asking_agent(runs::FinishedRun& run) {
    if (was_interrupted(run.task) || !base::member(run.task, "askedBy").is_object()) return;
    RunAgent agent = load_run_agent(run.profile, run.queue, run.task);
    answer_if_asked(agent, run.next_run);
}

std::function<void(const std::stop_token&)> finish_interrupted_requests(store::Profile& profile,
                                                                        runs::Queue& queue) {
    return [&profile, &queue, unfinished = find_unfinished_runs(profile)](const std::stop_token& stop) {
        for (const std::string& id : unfinished) {
            if (stop.stop_requested()) return;
            try {
                finish_interrupted_run(profile, queue, id);
            } catch (const std::exception&) {
                // Its requests stay for the next start, and those of other runs may succeed.
            }
        }
        if (!unfinished.empty()) queue.start_next();
    };
}

}  // namespace agents
