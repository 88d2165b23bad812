// The command workspace_call, whose actions cover most of what the page does with the workspace.
#include <algorithm>
#include <limits>
#include <tuple>

#include "app/commands/areas.h"
#include "app/commands/backups.h"
#include "app/commands/documents.h"
#include "app/services.h"
#include "app/start.h"
#include "base/failure.h"
#include "browser/programs.h"
#include "calendar/connected_calendars.h"
#include "chat/deletion.h"
#include "chat/record_checks.h"
#include "folders/cloud_folders.h"
#include "folders/source_folders.h"
#include "import/chatgpt_projects.h"
#include "import/export_parts.h"
#include "net/hosts.h"
#include "planning/todos.h"
#include "platform/folders.h"
#include "promotion/connected_accounts/accounts.h"
#include "promotion/media_files.h"
#include "promotion/references.h"
#include "providers/acp/acp.h"
#include "providers/agent_programs.h"
#include "providers/prompt_additions.h"
#include "runs/chat_account.h"
#include "runs/folder_commands.h"
#include "runs/routing.h"
#include "skills/library.h"
#include "skills/packs.h"
#include "skills/user_setup.h"
#include "store/chats/conversations.h"
#include "store/chats/export.h"
#include "store/chats/listing.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/chats/search.h"
#include "store/chats/snippets.h"
#include "store/deletion.h"
#include "store/health/storage_space.h"
#include "store/imports/imports.h"
#include "store/page/run_lists.h"
#include "store/page/snapshot.h"
#include "store/page/workspace_changes.h"
#include "store/records.h"
#include "store/unreadable_records.h"

namespace app {

namespace {

using store::Connection;
using store::Table;

std::string text_of(const Json& payload, const char* key) {
    return std::string{base::text(payload, key)};
}

std::string id_of(const Json& payload) {
    return text_of(payload, "id");
}

// Records

// `trimmed`: without the members that only the task's own page shows.
Json task(Services& services, const Json& payload) {
    const store::Record record =
        store::load_record_strict(*services.workspace->lock(), Table::tasks, id_of(payload));
    if (!record) throw Failure{"Unknown run"};
    return base::flag(payload, "trimmed") ? store::summarize_task(*record) : *record;
}

// Returns what the agent would be told of the user's records if the waiting request started now.
Json preview_record_additions(Connection& db, const Json& payload) {
    const store::Record record = store::load_record_strict(db, Table::tasks, id_of(payload));
    return record ? providers::build_record_additions(db, *record) : "";
}

Json ended_runs(Services& services, const Json& payload) {
    const store::EndedSearch search = store::read_ended_search(payload);
    const store::EndedRuns found = store::find_ended_runs(*services.workspace->lock(), search);
    return {
        {"total", found.total}, {"items", store::serialize_runs(found.page)}, {"indexing", found.indexing}};
}

Json task_events(Connection& db, const Json& payload) {
    const std::string id = id_of(payload);
    Json events = Json::array();
    if (id.empty()) return events;
    for (const store::Record& event : store::find_records(db, Table::task_events, {.task = id}))
        events.push_back(*event);
    return events;
}

// Whether the build has a vendor address. Without one, nothing can be sent there, and there are no updates.
Json has_vendor(Services&, const Json&) {
    return net::vendor_url().has_value();
}

Json hide_run(Connection& db, const Json& payload) {
    chat::hide_run(db, id_of(payload));
    return true;
}

Json preview_revert(Services& services, const Json& payload) {
    return runs::preview_revert(services.profile, text_of(payload, "id"), base::flag(payload, "undo"));
}

Json save(Services& services, const Json& payload) {
    if (base::text_equals(payload, "kind", "projects"))
        chat::check_project_folder(base::member(payload, "value"));
    const auto db = services.workspace->lock();
    chat::save_checked_record(*db, payload);
    return true;
}

void delete_project(Connection& db, const std::string& id) {
    store::Savepoint savepoint{db, "delete_project"};
    std::ignore = store::delete_with_references(db, "projects", id);
    promotion::delete_project_media(db, id);
    promotion::delete_project_references(db, id);
    connected_accounts::unassign_project(db, id);
    planning::unassign_project(db, id);
    savepoint.release();
}

void delete_agent(Connection& db, const std::string& id) {
    store::Savepoint savepoint{db, "delete_agent"};
    std::ignore = store::delete_with_references(db, "agents", id);
    planning::unassign_agent(db, id);
    savepoint.release();
}

Json delete_entity(Services& services, const Json& payload) {
    const std::string kind = required_text(payload, "kind", "Missing entity type");
    if (kind == "projects") {
        delete_project(*services.workspace->lock(), id_of(payload));
        return true;
    }
    if (kind == "agents") {
        delete_agent(*services.workspace->lock(), id_of(payload));
        services.browsers.close(id_of(payload));
        return true;
    }
    accounts::AccountLocks::Lock account;  // ends what is in progress with the account first
    if (kind == "accounts")
        account =
            services.accounts.locks.lock_for_deletion(required_text(payload, "id", "Missing account id"));
    const std::filesystem::path leftover =
        store::delete_with_references(*services.workspace->lock(), kind, id_of(payload));
    if (!leftover.empty()) base::remove_recursively(leftover);  // a later start deletes leftovers
    return true;
}

Json delete_memory(Connection& db, const Json& payload) {
    base::or_fail("Cannot delete note", [&] { store::delete_note(db, id_of(payload)); });
    return true;
}

Json delete_reference(Connection& db, const Json& payload) {
    promotion::delete_reference(db, id_of(payload));
    return true;
}

// The whole workspace

void record_startup(Connection& db) {
    try {
        record_startup_duration(db);
    } catch (const Failure&) {
        // Ignored: the page doesn't depend on it.
    }
}

Json load_snapshot(Services& services, const Json& payload) {
    store::Snapshot snapshot;
    {
        const auto db = services.workspace->lock();
        snapshot = store::take_snapshot(*db, payload);
        record_startup(*db);
    }
    return store::serialize_snapshot(snapshot);
}

Json load_changes(Services& services, const std::string& since) {
    store::WorkspaceChanges changes;
    std::vector<std::string> ask_mode_accounts;
    {
        const auto db = services.workspace->lock();
        changes = store::find_workspace_changes(*db, since);
        ask_mode_accounts = runs::accounts_for_ask_mode(*db);
        record_startup(*db);
    }
    Json reply = store::serialize_workspace_changes(changes);
    reply["accountsForAsking"] = ask_mode_accounts;
    return reply;
}

// Returns the records of the workspace. With `short`, the cursor of the last reply or an empty text, only the
// data that the page caches, as far as it has changed.
Json bootstrap(Services& services, const Json& payload) {
    services.updates.confirm_start();
    const std::optional<std::string> since = base::optional_text(payload, "short");
    Json reply = since ? load_changes(services, *since) : load_snapshot(services, payload);
    const std::filesystem::path& profile = services.profile.folder;
    if (profile.parent_path().filename() == "workspaces")
        reply["workspaceProfile"] = profile.filename().string();
    return reply;
}

Json startup_times(Connection& db, const Json&) {
    const store::Record times = store::load_record(db, Table::settings, "startup-times");
    return times ? base::member(*times, "recent") : Json();
}

// Conversations

Json search(Services& services, const Json& payload) {
    const store::Search search = store::read_search(payload);
    const store::SearchResults found = store::find_conversations(*services.workspace->lock(), search);
    Json list = store::list_conversations(found, search);
    if (search.lines && found.hits) {
        store::ReadConnection reader{*services.workspace};
        store::add_snippets(*reader, search.query, list["items"], [&](const auto& conversations) {
            return store::find_matching_rows(*services.workspace->lock(), search.query, conversations);
        });
    }
    return list;
}

Json conversation(Services& services, const Json& payload) {
    store::ReadConnection reader{*services.workspace};
    const std::int64_t count = std::max<std::int64_t>(base::integer(payload, "newest"), 0);
    return store::load_newest_messages(*reader, id_of(payload), static_cast<std::size_t>(count),
                                       base::flag(payload, "passOver"));
}

Json runs_of_conversation(Services& services, const Json& payload) {
    const auto rows = find_rows(*services.workspace->lock(), Table::tasks, {.conversation = id_of(payload)});
    store::ReadConnection reader{*services.workspace};
    return store::serialize_runs(store::load_runs(*reader, {rows.begin(), rows.end()}));
}

Json new_conversation(Connection& db, const Json& payload) {
    const std::string account{base::text(payload, "accountId", "auto")};
    return {{"id", runs::new_conversation(db, account, text_of(payload, "projectId"),
                                          text_of(payload, "agentId"), text_of(payload, "title"))}};
}

Json organize(Connection& db, const Json& payload) {
    const std::string id = id_of(payload);
    if (payload.is_object() && payload.contains("patch"))
        return store::patch_organization(db, id, payload["patch"]);
    store::replace_organization(db, id, base::member(payload, "value"));
    return store::load_conversation(db, id);
}

// `patches` maps ids to patches. The result has the same form and undoes them.
Json organize_many(Connection& db, const Json& payload) {
    return store::patch_organizations(db, base::member(payload, "patches"));
}

std::vector<std::string> selection(const Json& payload) {
    const Json& ids = base::member(payload, "ids");
    if (!ids.is_array() || !std::ranges::all_of(ids, [](const Json& id) { return id.is_string(); }))
        throw Failure{"Invalid selection"};
    return base::texts(payload, "ids");
}

Json assign_conversations(Connection& db, const Json& payload) {
    store::assign_conversations(db, selection(payload), text_of(payload, "projectId"));
    return true;
}

Json delete_conversation(Services& services, const Json& payload) {
    chat::delete_conversations(services.profile, {id_of(payload)});
    return true;
}

Json delete_conversations(Services& services, const Json& payload) {
    chat::delete_conversations(services.profile, selection(payload));
    return true;
}

Json export_preview(Services& services, const Json& payload) {
    store::ReadConnection reader{*services.workspace};
    return store::export_conversation(*reader, id_of(payload));
}

Json activity_overview(Services& services, const Json&) {
    const store::SearchResults found =
        store::find_conversations(*services.workspace->lock(), {.by_use = true});
    return store::activity_overview(found);
}

// Calendars

Json calendar_agenda(Services& services, const Json&) {
    constexpr std::size_t limit = 20;
    const auto calendars = calendar::load_connected_calendars(*services.workspace->lock(), limit);
    return calendar::fetch_calendars_overview(calendars, services.schedules.stop_token());
}

// Imports

// Returns a page of imported conversations for a preview. `titles`: without their messages, which can be
// long.
Json preview(Services& services, const Json& payload) {
    constexpr std::int64_t limit = std::numeric_limits<std::uint32_t>::max();
    const std::int64_t offset = std::clamp<std::int64_t>(base::integer(payload, "offset"), 0, limit);
    store::ReadConnection reader{*services.workspace};
    Json page = store::staged_samples(*reader, id_of(payload), static_cast<std::uint32_t>(offset));
    if (!base::flag(payload, "titles")) return page;
    for (Json& sample : page["samples"])
        sample = {{"id", sample["id"]},
                  {"title", base::text(sample, "shownTitle", base::text(sample, "title"))},
                  {"project", base::member(sample, "destinationProject")}};
    return page;
}

Json map_import(Connection& db, const Json& payload) {
    const std::string conversation = required_text(payload, "conversationId", "Choose a conversation");
    const bool uses_import_project = payload.contains("projectId") && payload["projectId"].is_null();
    store::map_staged(db, id_of(payload), conversation,
                      uses_import_project ? std::nullopt : std::optional{text_of(payload, "projectId")});
    return true;
}

std::string export_path(const Json& payload) {
    return required_text(payload, "path", "Choose the export");
}

Json preview_export_parts(Services& services, const Json& payload) {
    return imports::preview_export_parts(*services.workspace, export_path(payload));
}

Json import_export_parts(Services& services, const Json& payload) {
    return imports::import_export_parts(*services.workspace, export_path(payload));
}

Json chatgpt_projects(Services& services, const Json&) {
    return imports::list_chatgpt_projects(*services.workspace);
}

Json file_chatgpt_project(Services& services, const Json& payload) {
    return imports::file_chatgpt_project(*services.workspace, id_of(payload), text_of(payload, "name"));
}

// Programs

// Returns where the program for this kind of account is installed, null if it is not.
Json detect_program(Services&, const Json& payload) {
    const std::string_view method = base::text(payload, "method");
    std::optional<std::filesystem::path> program;
    if (const providers::AgentProgram* const agent = providers::find_agent_program(method)) {
        program = providers::find_installed(*agent);
    } else if (const std::string& file = accounts::method_of(payload).program; !file.empty()) {
        program = platform::find_program(file);
    }
    return program ? Json(program->string()) : Json();
}

// Like detect_program(), but for an account that names its own agent program.
Json detect_acp(Services&, const Json& payload) {
    try {
        const auto program = providers::find_acp_program(payload);
        return program ? Json(program->string()) : Json();
    } catch (const Failure&) {
        return nullptr;  // the account names no program yet
    }
}

// Skills

Json apply_role_pack(Connection& db, const Json& payload) {
    return skills::apply_role_pack(db, payload);
}

Json built_in_skills(Services&, const Json&) {
    Json list = Json::array();
    for (const skills::BuiltInSkill& skill : skills::library())
        list.push_back({{"name", skill.name}, {"description", skill.description()}, {"text", skill.text}});
    return list;
}

Json user_servers(Services&, const Json&) {
    return skills::user_tool_servers();
}

Json available_plugins(Services&, const Json&) {
    return skills::available_claude_plugins();
}

// Folders

Json cloud_folders(Services&, const Json&) {
    return folders::cloud_folders();
}

Json agent_folders(Services& services, const Json& payload) {
    const store::Record chosen =
        store::load_record_strict(*services.workspace->lock(), Table::settings, "agent-folders");
    return folders::list_source_folders(chosen ? *chosen : Json(), text_of(payload, "base"));
}

Json save_agent_folders(Services& services, const Json& payload) {
    const Json chosen =
        folders::choose_source_folders(text_of(payload, "base"), base::texts(payload, "allowed"));
    store::save_record(*services.workspace->lock(), Table::settings, chosen);
    return true;
}

// Disk space

Json space_usage(Services& services, const Json&) {
    return health::space_usage(services.profile.folder, browser::is_in_use);
}

Json free_space(Services& services, const Json&) {
    return health::free_space(services.profile.folder, browser::is_in_use);
}

}  // namespace

std::vector<Command> workspace_commands() {
    return {
        {"workspace_call", action_and_payload,
         Actions{"Unsupported workspace operation",
                 {
                     {"activityOverview", activity_overview},
                     {"addDocument", add_document},
                     {"agentFolders", agent_folders},
                     {"applyRolePack", apply_role_pack},
                     {"assignConversations", assign_conversations},
                     {"backup", make_backup},
                     {"backupPolicy", backup_policy},
                     {"backups", list_backups},
                     {"bootstrap", bootstrap},
                     {"builtInSkills", built_in_skills},
                     {"calendarAgenda", calendar_agenda},
                     {"chatgptProjects", chatgpt_projects},
                     {"cloudFolders", cloud_folders},
                     {"conversation", conversation},
                     {"deleteConversation", delete_conversation},
                     {"deleteConversations", delete_conversations},
                     {"deleteDocument", delete_document},
                     {"deleteEntity", delete_entity},
                     {"deleteMemory", delete_memory},
                     {"deleteReference", delete_reference},
                     {"detectCli", detect_program},
                     {"detectAcp", detect_acp},
                     {"documentPreview", preview_document},
                     {"documents", list_documents},
                     {"endedRuns", ended_runs},
                     {"exportPreview", export_preview},
                     {"fileChatgptProject", file_chatgpt_project},
                     {"hasMaker", has_vendor},
                     {"hideRun", hide_run},
                     {"importExportParts", import_export_parts},
                     {"mapImport", map_import},
                     {"mendBackup", repair_backup},
                     {"moveDocument", move_document},
                     {"newConversation", new_conversation},
                     {"offeredPlugins", available_plugins},
                     {"organize", organize},
                     {"organizeMany", organize_many},
                     {"ownServers", user_servers},
                     {"preview", preview},
                     {"previewBackup", preview_backup},
                     {"previewExportParts", preview_export_parts},
                     {"previewRevert", preview_revert},
                     {"remembered", list_memory_entries},
                     {"restoreBackup", restore_backup},
                     {"runsOfConversation", runs_of_conversation},
                     {"save", save},
                     {"saveBackupPolicy", save_backup_policy},
                     {"saveAgentFolders", save_agent_folders},
                     {"search", search},
                     {"startupTimes", startup_times},
                     {"task", task},
                     {"taskEvents", task_events},
                     {"toldAtStart", preview_record_additions},
                 }}},
        {"storage_space",
         {{"action", Kind::text}},
         Actions{"Unsupported action", {{"usage", space_usage}, {"free", free_space}}}},
    };
}

}  // namespace app
