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
#include "base/one_line.h"
#include "base/text.h"
#include "runs/continuation.h"
#include "runs/finish.h"
#include "runs/notes.h"
#include "runs/notification.h"
#include "runs/preparation.h"
#include "runs/request_text.h"
#include "runs/why_failed.h"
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

constexpr std::size_t most_messages = 5;
constexpr std::size_t most_refusals = 20;  // reported one by one; further messages are ignored

std::vector<RequestKind> kinds;

// The progress of a run's requests is a settings row, saved in the same transaction as each step. `kept` is
// set when all requests that only change stored data are done; `sent` counts the processed messages. The row
// of a run that another agent asked for stays until that agent has its answer.
constexpr std::string_view row_prefix = "agent-requests:";

std::string row_of(std::string_view task) {
    return std::string{row_prefix}.append(task);
}

Json new_row(std::string_view task) {
    return {{"id", row_of(task)}, {"kind", "agent-requests"}};
}

// A run that has ended, with the name of its agent.
struct Asking {
    store::Profile& profile;
    runs::Queue& queue;
    Json& task;
    std::string language = {};
    std::string name = {};

    std::string_view id() const { return base::text(task, "id"); }
    std::string say(const char* text, const std::vector<std::string>& names = {}) const {
        return base::localize_text(language, text, names);
    }
    // Identifies the sender to the other agent and in its chat.
    Json sender() const {
        return {{"runId", base::member(task, "id")},
                {"agentId", base::member(task, "agentId")},
                {"conversationId", base::member(task, "conversationId")},
                {"agentName", name}};
    }
};

Asking read_asking(store::Profile& profile, runs::Queue& queue, Json& task) {
    const auto db = profile.workspace.lock();
    const Record agent = store::load_record(*db, Table::agents, base::text(task, "agentId"));
    const std::string name = base::typed_text(agent ? base::text(*agent, "name") : "", 120);
    return {profile, queue, task, store::interface_language(*db), name.empty() ? "Agent" : name};
}

Json progress_of(store::Profile& profile, std::string_view task) {
    const Record row = store::load_needed(*profile.workspace.lock(), Table::settings, row_of(task));
    return row ? *row : new_row(task);
}

// Changes the stored record, not the copy in memory: the user may have accepted or reverted the run's changes
// since it ended.
void change_task(Connection& db, std::string_view id, const std::function<void(Json& task)>& change) {
    const Record stored = store::load_needed(db, Table::tasks, id);
    if (!stored) return;
    Json task = *stored;
    change(task);
    if (task != *stored) store::save_record(db, Table::tasks, task);
}

bool is_of(const RequestKind& kind, const Json& request) {
    return std::ranges::count(kind.names, base::text(request, "kind")) > 0;
}

void keep_requests(Asking& asking, const std::vector<Json>& requests, Json& progress) {
    if (base::flag(progress, "kept")) return;
    std::vector<std::pair<std::string, std::string>> news;
    {
        const auto db = asking.profile.workspace.lock();
        store::Savepoint savepoint{*db, "agent_requests"};
        EndedRun run{*db, asking.task, asking.language, asking.name};
        std::size_t left_out = 0;
        for (const RequestKind& kind : kinds) {
            std::vector<Json> own;
            for (const Json& request : requests) {
                if (!is_of(kind, request)) continue;
                if (own.size() < kind.most)
                    own.push_back(request);
                else
                    ++left_out;
            }
            if (!own.empty()) kind.carry_out(run, own);
        }
        if (left_out > 0) run.tell("left-out", {std::to_string(left_out)});
        asking.task.update(run.changes);
        // The task list shows changed tasks, so `todosUpdated` alone is not worth saving.
        const bool is_told = run.changes.size() > run.changes.count("todosUpdated");
        if (is_told) change_task(*db, asking.id(), [&](Json& task) { task.update(run.changes); });
        progress["kept"] = true;
        store::save_record(*db, Table::settings, progress);
        savepoint.release();
        news = std::move(run.news);
    }
    for (const auto& [title, body] : news) {
        runs::notify(asking.profile, title, body,
                     {{"conversationId", base::member(asking.task, "conversationId")},
                      {"agentId", base::member(asking.task, "agentId")}});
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

std::int64_t depth_after(const Json& task) {
    const Json& depth = base::member(task, "askDepth");
    return depth.is_number_integer() && depth >= 0 ? depth.get<std::int64_t>() + 1 : 1;
}

Message read_message(const Asking& asking, const Json& request) {
    Message message{.to = find_agent(asking.profile, request),
                    .text = asking.say("agent-writes", {asking.name}) + "\n\n" +
                            std::string{base::text(request, "message")},
                    .language_text = runs::language_text(asking.task),
                    .depth = depth_after(asking.task),
                    .from = asking.sender()};
    if (const auto path = base::optional_text(request, "file")) {
        const fs::path file = check_sent_file(asking.profile.folder, asking.task, *path);
        message.text += "\n\n" + asking.say("agent-file", {base::on_one_line(file.filename().string())});
        message.files.push_back(file);
    }
    return message;
}

// Adds the message to the record of the run that asked, so that its chat shows the recipient and the result.
void note_asked(Connection& db, Asking& asking, const Json& request, const Json& asked) {
    const Json entry{{"taskId", base::member(asked, "id")},
                     {"conversationId", base::member(asked, "conversationId")},
                     {"agentId", base::member(asked, "agentId")},
                     {"agentName", base::text(request, "agent")},
                     {"message", base::first_bytes(base::text(request, "message"), longest_text)},
                     {"file", base::member(request, "file")}};
    const auto add = [&](Json& task) {
        if (!base::member(task, "askedAgents").is_array()) task["askedAgents"] = Json::array();
        task["askedAgents"].push_back(entry);
    };
    add(asking.task);
    change_task(db, asking.id(), add);
    store::save_record(db, Table::settings, new_row(base::text(asked, "id")));
}

void refuse_message(Asking& asking, const Json& request, const char* text, const std::string& why,
                    const Json& progress) {
    const auto db = asking.profile.workspace.lock();
    store::Savepoint savepoint{*db, "agent_message_refused"};
    runs::post_note(*db, asking.task, asking.say(text, {std::string{base::text(request, "agent")}, why}));
    store::save_record(*db, Table::settings, progress);
    savepoint.release();
}

void send_messages(Asking& asking, std::vector<Json> requests, Json& progress) {
    std::erase_if(requests, [](const Json& request) { return !base::is_text(request, "kind", "ask"); });
    if (requests.size() > most_messages + most_refusals) requests.resize(most_messages + most_refusals);
    for (auto i = static_cast<std::size_t>(base::integer(progress, "sent")); i < requests.size(); ++i) {
        const Json& request = requests[i];
        progress["sent"] = i + 1;
        if (i >= most_messages) {
            refuse_message(asking, request, "ask-limit", std::to_string(most_messages), progress);
            continue;
        }
        std::string begun;  // id of the new run, which can still fail because of its files
        try {
            send(asking.profile, asking.queue, read_message(asking, request),
                 [&](Connection& db, const Json& asked) {
                     note_asked(db, asking, request, asked);
                     store::save_record(db, Table::settings, progress);
                     begun = base::text(asked, "id");
                 });
        } catch (const Failure& failure) {
            if (!begun.empty())  // no agent waits for its answer
                store::delete_record(*asking.profile.workspace.lock(), Table::settings, row_of(begun));
            const bool is_connected = failure.kind != accounts::signed_out;
            refuse_message(asking, request, is_connected ? "ask-failed" : "ask-not-connected", failure.what(),
                           progress);
        }
    }
}

void carry_out(Asking& asking) {
    const fs::path folder = agent_tools::request_folder(asking.profile.folder, asking.id());
    // Summaries, reviews and similar runs have no tools for requests.
    if (!base::is_text(asking.task, "status", "cancelled") && store::purpose_of(asking.task).goes_on) {
        const std::vector<Json> requests = agent_tools::read_requests(folder);
        if (!requests.empty()) {
            Json progress = progress_of(asking.profile, asking.id());
            keep_requests(asking, requests, progress);
            send_messages(asking, requests, progress);
        }
    }
    base::remove_whole(folder);
    // The row is deleted last: if part of the folder is left, its requests would be carried out again.
    if (!fs::exists(folder) && !base::member(asking.task, "askedBy").is_object())
        store::delete_record(*asking.profile.workspace.lock(), Table::settings, row_of(asking.id()));
}

// Returns the failure in the user's language, because the page doesn't translate text inside a message.
std::string why_failed(const Asking& asking) {
    const auto failure = base::optional_text(asking.task, "error");
    if (!failure) return asking.say("run-failed");
    return runs::why_failed(*failure).kind == "other" ? *failure
                                                      : runs::told_outside(asking.language, *failure);
}

std::string answer_text(const Asking& asking) {
    if (base::is_text(asking.task, "status", "completed")) {
        std::string heading = asking.say("agent-answered", {asking.name}) + "\n\n";
        const std::string answer =
            runs::behind_earlier_parts(asking.task, runs::without_wishes(base::text(asking.task, "output")),
                                       runs::stored_in(*asking.profile.workspace.lock()));
        const bool fits = heading.size() + answer.size() <= longest_text;
        return heading.append(fits ? answer : runs::shown_answer(asking.task));
    }
    return asking.say("agent-no-answer", {asking.name, why_failed(asking)});
}

// Sends the answer to the agent that asked. If that fails, posts it in that agent's chat for the user.
void answer(Asking& asking) {
    const Json& asked_by = base::member(asking.task, "askedBy");
    const std::string row = row_of(asking.id());
    const std::string text = answer_text(asking);
    try {
        send(asking.profile, asking.queue,
             {.to = std::string{base::text(asked_by, "agentId")},
              .conversation = std::string{base::text(asked_by, "conversationId")},
              .text = text,
              .language_text = runs::language_text(asking.task),
              .depth = depth_after(asking.task),
              .from = asking.sender(),
              .answers = std::string{base::text(asked_by, "runId")}},
             [&](Connection& db, const Json&) { store::delete_record(db, Table::settings, row); });
    } catch (const Failure& failure) {
        Json facts{{"answeredBy", asking.sender()}};
        store::keep_private(facts, asking.task);
        const auto db = asking.profile.workspace.lock();
        store::Savepoint savepoint{*db, "agent_answer_refused"};
        runs::post_note(*db,
                        {{"conversationId", base::member(asked_by, "conversationId")},
                         {"id", base::member(asking.task, "id")},
                         {"model", base::member(asking.task, "model")}},
                        text + "\n\n(" + explain_refusal(asking.language, failure) + ")", facts);
        store::delete_record(*db, Table::settings, row);
        savepoint.release();
    }
}

// Lets the run that continues the work give the answer.
void let_next_answer(Asking& asking, const std::string& next) {
    const auto db = asking.profile.workspace.lock();
    store::Savepoint savepoint{*db, "agent_answer_later"};
    store::delete_record(*db, Table::settings, row_of(asking.id()));
    store::save_record(*db, Table::settings, new_row(next));
    const Json& asked_by = base::member(asking.task, "askedBy");
    change_task(*db, base::text(asked_by, "runId"), [&](Json& task) {
        if (!base::member(task, "askedAgents").is_array()) return;
        for (Json& entry : task["askedAgents"]) {
            if (base::is_text(entry, "taskId", asking.id())) entry["taskId"] = next;
        }
    });
    savepoint.release();
}

// Answers the agent that asked for the run, if any. A run that the user refused or stopped gives no answer.
void answer_if_asked(Asking& asking, const std::string& next = {}) {
    if (!base::member(asking.task, "askedBy").is_object()) return;
    const std::string_view status = base::text(asking.task, "status");
    if (status == "cancelled" || status == "rejected")
        return store::delete_record(*asking.profile.workspace.lock(), Table::settings, row_of(asking.id()));
    next.empty() ? answer(asking) : let_next_answer(asking, next);
}

// Whether the run was interrupted by the end of the app. The next start continues it.
bool ended_with_app(const Json& task) {
    return base::is_text(task, "status", "interrupted");
}

// Returns the ids of ended runs from before this start whose requests are not finished.
std::set<std::string> find_left(store::Profile& profile) {
    std::set<std::string> ids;
    for (const fs::path& folder : base::entries_of(agent_tools::request_folders(profile.folder)))
        if (base::is_plain_id(folder.filename().string())) ids.insert(folder.filename().string());
    const auto db = profile.workspace.lock();
    for (const std::string& row : store::find_ids(*db, Table::settings, {.id_prefix = row_prefix}))
        ids.insert(row.substr(row_prefix.size()));
    std::erase_if(ids, [&](const std::string& id) {
        const Record task = store::load_record(*db, Table::tasks, id);
        if (!store::has_record(*db, Table::tasks, id))
            store::delete_record(*db, Table::settings, row_of(id));  // deleted with its chat
        return !task || std::ranges::count(store::ended_task_states, base::text(*task, "status")) == 0;
    });
    return ids;
}

void carry_out_left(store::Profile& profile, runs::Queue& queue, const std::string& id) {
    Json task;
    Record row;
    {
        const auto db = profile.workspace.lock();
        row = store::load_needed(*db, Table::settings, row_of(id));
        const Record stored = store::load_needed(*db, Table::tasks, id);
        if (row && base::flag(*row, "restored")) {
            base::remove_whole(agent_tools::request_folder(profile.folder, id));
            return store::delete_record(*db, Table::settings, row_of(id));
        }
        if (!stored) return;
        task = *stored;
        if (fs::exists(agent_tools::request_folder(profile.folder, id) / agent_tools::private_mark)) {
            task[store::task::is_private] = true;
            store::save_record(*db, Table::tasks, task);
        }
    }
    Asking asking = read_asking(profile, queue, task);
    carry_out(asking);
    if (row) answer_if_asked(asking);  // without a row, the answer was already sent
    profile.events("quarn:task-progress", {{"id", id}, {"status", base::member(task, "status")}});
}

}  // namespace

void EndedRun::tell(const char* text, const std::vector<std::string>& names) {
    runs::post_note(db, task, base::localize_text(language, text, names));
}

void set_request_kinds(std::vector<RequestKind> all) {
    kinds = std::move(all);
}

void carry_out_requests(runs::Finished& run) {
    if (ended_with_app(run.task)) return;
    Asking asking = read_asking(run.profile, run.queue, run.task);
    carry_out(asking);
}

void answer_asking_agent(runs::Finished& run) {
    if (ended_with_app(run.task) || !base::member(run.task, "askedBy").is_object()) return;
    Asking asking = read_asking(run.profile, run.queue, run.task);
    answer_if_asked(asking, run.next);
}

std::function<void(const std::stop_token&)> requests_left(store::Profile& profile, runs::Queue& queue) {
    return [&profile, &queue, left = find_left(profile)](const std::stop_token& stop) {
        for (const std::string& id : left) {
            if (stop.stop_requested()) return;
            try {
                carry_out_left(profile, queue, id);
            } catch (const std::exception&) {
                // Its requests stay for the next start, and those of other runs may succeed.
            }
        }
        if (!left.empty()) queue.start_next();
    };
}

}  // namespace agents
