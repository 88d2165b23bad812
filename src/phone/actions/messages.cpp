#include "phone/actions/messages.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "phone/uploads.h"
#include "phone/views/chat.h"
#include "runs/chat_account.h"
#include "runs/new_run.h"
#include "runs/request_text.h"
#include "store/agent_record.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/records.h"
#include "store/task_members.h"

namespace phone {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_text_bytes = 16'000;

// Returns the attached files. Each must be alone in a subfolder of upload_folder(), which send() deletes.
std::vector<std::string> uploaded_files(const fs::path& profile, const Json& body) {
    std::error_code failed;
    const fs::path folder = fs::canonical(upload_folder(profile), failed);
    std::vector<std::string> files;
    for (const Json& path : base::array(body, "files")) {
        std::error_code missing;
        const fs::path file = fs::canonical(path.is_string() ? path.get<std::string>() : "", missing);
        if (missing) throw Failure{"Přiložený soubor už na počítači není."};
        if (failed || file.parent_path().parent_path() != folder || !fs::is_regular_file(file))
            throw Failure{"Tento soubor nejde přiložit."};
        files.push_back(file.string());
    }
    return files;
}

std::string text_of(const Json& body, bool has_files) {
    const std::string_view text = base::trim(base::text(body, "text"));
    if (text.empty() && has_files) return "Podívej se na přiložené soubory a řekni mi, co v nich je.";
    if (text.empty() || text.size() > max_text_bytes) throw Failure{"Napiš 1 až 16 000 znaků."};
    return std::string{text};
}

// Returns the run that the user wants to repeat, null for a new message.
Record find_run_to_retry(Connection& db, const Json& body) {
    const std::string_view id = base::text(body, "again");
    if (id.empty()) return nullptr;
    Record earlier = store::load_record_strict(db, Table::tasks, id);
    if (!earlier || base::member(*earlier, "agentId") != base::member(body, "agentId"))
        throw Failure{"Task not found"};
    return earlier;
}

std::vector<std::string> files_of(const Json& task) {
    std::vector<std::string> files;
    for (const Json& file : base::array(task, "attachments"))
        files.emplace_back(base::text(file, "path"));
    return files.empty() ? base::texts(task, store::task::chosen_files) : files;
}

Record find_agent(Connection& db, const Json& body) {
    Record agent = store::load_record_strict(db, Table::agents, base::text(body, "agentId"));
    if (!agent) throw Failure{"Agent nenalezen."};
    return agent;
}

std::string create_chat(Connection& db, const Json& agent, std::string_view requested_project,
                        const std::string& id = "") {
    const bool is_agent_project =
        std::ranges::count(base::array(agent, "projects"), Json(requested_project)) > 0;
    return runs::new_conversation(db, "", is_agent_project ? requested_project : store::first_project(agent),
                                  base::text(agent, "id"), "", id);
}

// Removes the messages that were sent along. They can be long, and the phone may have a slow connection.
Json without_messages(Json task) {
    task.erase(store::task::messages);
    task.erase(store::task::earlier_messages);
    return task;
}

// Whether the run failed because its files could not be stored. It may be sent again, since the user may have
// freed disk space.
bool failed_before_start(const Json& task) {
    return base::text_equals(task, "status", "failed") && base::member(task, "startedAt").is_null();
}

}  // namespace

// The task gets the id of the request, and so does a message that is added to a running task. So nothing is
// sent twice, even after a crash.
Json send(Computer& computer, const Request& request) {
    store::Profile& profile = computer.profile;
    const std::string message = request.record_id();
    const Record sent = store::load_record_strict(*profile.workspace.lock(), Table::tasks, message);
    if (sent && !failed_before_start(*sent)) return without_messages(*sent);
    if (store::message_exists(*profile.workspace.lock(), message)) return Json::object();
    const std::string id{base::text(request.body, "agentId")};
    const Record earlier = find_run_to_retry(*profile.workspace.lock(), request.body);
    const std::vector<std::string> files = uploaded_files(profile.folder, request.body);
    runs::Request run_request{
        .agent = id,
        .prompt = earlier ? runs::original_request(*earlier) : text_of(request.body, !files.empty()),
        .include_context = true,
        .files = earlier ? files_of(*earlier) : files,
        .id = message};
    const Record agent = find_agent(*profile.workspace.lock(), request.body);
    run_request.conversation =
        find_chat(profile.workspace, id, std::string{base::text(request.body, "conversationId")});
    if (run_request.conversation.empty())
        run_request.conversation = create_chat(*profile.workspace.lock(), *agent, "");
    Json task = runs::create_run(
        profile, computer.queue,
        {.request = run_request, .retry_of = std::string{base::text(request.body, "again")}});
    for (const fs::path file : files) {
        std::error_code ignored;
        fs::remove_all(file.parent_path(), ignored);
    }
    return without_messages(std::move(task));
}

Json start_chat(Connection& db, const Request& request) {
    const std::string id = request.record_id();
    if (store::conversation_exists(db, id)) return {{"conversationId", id}};
    const Record agent = find_agent(db, request.body);
    return {{"conversationId", create_chat(db, *agent, base::text(request.body, "projectId"), id)}};
}

}  // namespace phone
