#include "import/chatgpt_projects.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/failure.h"
#include "base/parallel.h"
#include "base/text.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/quick_record.h"
#include "store/records.h"

namespace imports {

namespace {

using store::Connection;
using store::Table;

constexpr std::string_view id_prefix = "g-p-";

struct Chat {
    std::string id;
    std::string sealed;   // the sealed original record, cleared by read_project()
    std::string project;  // ChatGPT's project id, empty if there is none
    std::string title;
};

void read_project(Chat& chat) {
    try {
        const store::QuickRecord record{chat.sealed};
        const bool has_own = record.value("gizmo_id").is_string();
        const std::string_view project = record.text(has_own ? "gizmo_id" : "conversation_template_id");
        if (project.starts_with(id_prefix)) chat.project = project;
        chat.title = base::trim(record.text("title"));
    } catch (const Failure&) {
        // An unreadable record counts as one without a project.
    }
    chat.sealed = {};
}

// Reads through a connection of its own, since large exports take long, and opens only a few chats at a time.
std::vector<Chat> chats_of_projects(Connection& reader) {
    constexpr std::size_t batch_size = 64;
    std::vector<Chat> found;
    std::vector<Chat> batch;
    const auto process_batch = [&] {
        base::in_parallel(batch.size(), [&](std::size_t i) { read_project(batch[i]); });
        std::ranges::copy_if(batch, std::back_inserter(found),
                             [](const Chat& chat) { return !chat.project.empty(); });
        batch.clear();
    };
    base::or_fail("History search failed", [&] {
        store::Rows rows = reader.query(
            "SELECT conversation_id,payload FROM source_records WHERE conversation_id IN "
            "(SELECT id FROM conversations)");
        while (rows.next()) {
            batch.push_back({rows.text_copy(0), rows.text_copy(1)});
            if (batch.size() == batch_size) process_batch();
        }
        process_batch();
    });
    return found;
}

// Whether the chat is in no project. False if that can't be read, so that the chat stays where the user may
// have moved it.
bool is_unfiled(Connection& db, const std::string& chat) {
    try {
        return store::conversation_exists(db, chat) &&
               base::text(*store::load_organization_strict(db, chat), "projectId").empty();
    } catch (const Failure&) {
        return false;
    }
}

std::string project_id(std::string_view chatgpt_id) {
    constexpr std::size_t max_length = 40;
    while (chatgpt_id.starts_with(id_prefix))
        chatgpt_id.remove_prefix(id_prefix.size());
    std::string id;
    for (const char c : base::ascii_lower(chatgpt_id))
        if (id.size() < max_length && ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'))) id += c;
    return "chatgpt-" + id;
}

}  // namespace

Json list_chatgpt_projects(store::Workspace& workspace) {
    constexpr std::size_t max_titles = 5;
    Connection reader{workspace.file(), Connection::read_only};
    std::map<std::string, Json> projects;
    std::set<std::pair<std::string, std::string>> seen;  // later exports contain the same chats again
    for (const Chat& chat : chats_of_projects(reader)) {
        if (!seen.emplace(chat.project, chat.id).second || !is_unfiled(reader, chat.id)) continue;
        Json& project = projects[chat.project];
        if (project.is_null())
            project = {{"id", chat.project},
                       {"count", 0},
                       {"titles", Json::array()},
                       {"conversations", Json::array()}};
        project["conversations"].push_back(chat.id);
        project["count"] = project["conversations"].size();
        if (project["titles"].size() < max_titles) project["titles"].push_back(chat.title);
    }
    Json list = Json::array();
    for (auto& [id, project] : projects)
        list.push_back(std::move(project));
    return list;
}

Json file_chatgpt_project(store::Workspace& workspace, std::string_view chatgpt_id, std::string_view name) {
    const std::string_view title = base::first_characters(base::trim(name), 120);
    if (title.empty()) throw Failure{"Name the project"};
    const Json projects = list_chatgpt_projects(workspace);
    const auto chosen = std::ranges::find_if(
        projects, [&](const Json& project) { return base::text_equals(project, "id", chatgpt_id); });
    if (chosen == projects.end()) throw Failure{"This ChatGPT project has no unfiled conversations"};
    const std::string id = project_id(chatgpt_id);
    const auto db = workspace.lock();
    store::Savepoint savepoint{*db, "chatgpt_project"};
    if (!has_record(*db, Table::projects, id))
        save_record(*db, Table::projects,
                    {{"id", id},
                     {"name", title},
                     {"description", "Z projektu v ChatGPT"},
                     {"folder", ""},
                     {"instructions", ""},
                     {"icon", ""},
                     {"url", ""},
                     {"source", {{"provider", "openai"}, {"gizmo", chatgpt_id}}}});
    int moved = 0;
    for (const std::string& chat : base::texts(*chosen, "conversations")) {
        if (!is_unfiled(*db, chat)) continue;  // it was deleted or moved meanwhile
        store::set_project(*db, chat, id);
        ++moved;
    }
    savepoint.release();
    return {{"projectId", id}, {"conversations", moved}};
}

}  // namespace imports
