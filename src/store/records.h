#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

namespace store {

// Tables whose rows consist of an id and a sealed JSON object. The front end's bridge/records.ts describes
// the members of most records. The unused tables belong to the file format.
enum class Table {
    providers,  // names of AI companies, unused
    accounts,
    models,  // unused
    agents,
    projects,
    settings,     // also schedules, channels, boards and all other records without a table (settings_rows.h)
    memory,       // notes for agents, and summaries of runs and chats
    tasks,        // runs; members: task_members.h
    task_events,  // one for each new status of a task
    agent_runs,   // copies of finished tasks, unused
    model_usage,  // tokens of each finished run, unused
    approvals,    // by the id of their task
    attachments,  // posts, the media library, its jobs, and documents for agents, but no files of messages
    import_jobs,
    source_imports  // copies of completed import jobs, unused
};
inline constexpr int table_count = 15;
const char* name_of(Table table);

// Records that can't be opened are skipped and marked (store/unreadable_records.h), so that they don't block
// readers.
Record load_record(Connection& db, Table table, std::string_view id);  // null when there is none
Record load_row(Connection& db, Table table, std::int64_t row);
std::vector<Record> load_records(Connection& db, Table table);  // all, oldest row first

// Fails if the record can't be opened. Use it to change the record, and wherever treating it as missing would
// open, send, repeat or delete something, or lead to another folder.
Record load_record_strict(Connection& db, Table table, std::string_view id);

Record load_if_intact(Connection& db, Table table, std::string_view id);  // also null if the file is damaged
bool has_record(Connection& db, Table table, std::string_view id);

// Writes the record under its `id`; an existing one keeps its row. Both fail for records that can't be
// opened.
void save_record(Connection& db, Table table, const Json& record);
void delete_record(Connection& db, Table table, std::string_view id);

// Like save_record() and delete_record(), but also for records that can't be opened. For data that the app
// can find out again, and for deletions by the user.
void force_save_record(Connection& db, Table table, const Json& record);
void force_delete_record(Connection& db, Table table, std::string_view id);

// Selects records by the record index, without opening payloads. Empty members match everything. Results are
// in the order of their rows, oldest first.
struct RecordFilter {
    std::string_view id_prefix;
    std::string_view kind;
    std::vector<std::string_view> statuses;  // one of them
    std::string_view conversation;           // `conversationId`, and likewise below
    std::string_view context;  // `contextConversationId`: the chat whose messages the task received
    std::string_view agent;
    std::string_view project;
    bool without_project = false;
    std::string_view account;
    std::string_view task;
    std::int64_t since = 0;     // in seconds; `createdAt`, or `at` if that is missing
    bool is_undecided = false;  // its changes wait for the user's decision
};
std::vector<Record> find_records(Connection& db, Table table, const RecordFilter& filter);
std::vector<std::string> find_ids(Connection& db, Table table, const RecordFilter& filter);
std::vector<std::int64_t> find_rows(Connection& db, Table table, const RecordFilter& filter);

}  // namespace store
