#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

namespace store {

// The tables whose rows are an id and a sealed JSON object.
enum class Table {
    providers,
    accounts,
    models,
    agents,
    projects,
    settings,
    memory,
    tasks,
    task_events,
    agent_runs,
    model_usage,
    approvals,
    attachments,
    import_jobs,
    source_imports
};
inline constexpr int table_count = 15;
const char* name_of(Table table);

// What cannot be opened is left out and noted (store/unreadable.h): it stops nobody who only reads.
Record load_record(Connection& db, Table table, std::string_view id);  // null when there is none
Record load_row(Connection& db, Table table, std::int64_t row);
std::vector<Record> load_records(Connection& db, Table table);  // all, oldest row first

// Fails when the record cannot be opened. For whoever changes it or needs exactly this one, and wherever
// "there is none" would open, send, repeat or remove something, or lead to another folder.
Record load_needed(Connection& db, Table table, std::string_view id);

Record load_if_sound(Connection& db, Table table, std::string_view id);  // the file itself may be damaged
bool has_record(Connection& db, Table table, std::string_view id);

// Writes the record under its `id`; a record that exists keeps its place. Neither touches what cannot be
// opened.
void save_record(Connection& db, Table table, const Json& record);
void delete_record(Connection& db, Table table, std::string_view id);

// These do: for what the app finds out anew by itself, and for what the person deletes.
void save_anew(Connection& db, Table table, const Json& record);
void delete_for_person(Connection& db, Table table, std::string_view id);

// Which records to open. Rows are chosen by what the record index knows, without opening a payload; what is
// left empty does not matter. Oldest row first.
struct Choice {
    std::string_view id_prefix;
    std::string_view kind;
    std::vector<std::string_view> statuses;  // any of them
    std::string_view conversation;           // the record's `conversationId`, and so on
    std::string_view context;                // `contextConversationId`: whose messages a task was given
    std::string_view agent;
    std::string_view project;
    bool without_project = false;
    std::string_view account;
    std::string_view task;
    std::int64_t since = 0;     // seconds: `createdAt`, or `at` where a record has none
    bool is_undecided = false;  // a run whose changes wait for the person's word
};
std::vector<Record> find_records(Connection& db, Table table, const Choice& choice);
std::vector<std::string> find_ids(Connection& db, Table table, const Choice& choice);
std::vector<std::int64_t> find_rows(Connection& db, Table table, const Choice& choice);

}  // namespace store
