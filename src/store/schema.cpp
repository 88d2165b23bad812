#include "store/schema.h"

#include <algorithm>

#include "store/records.h"
#include "store/workspace.h"

namespace store {

namespace {

constexpr const char* schema = R"(
    CREATE TABLE IF NOT EXISTS providers(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS accounts(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS models(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS agents(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS projects(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS settings(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS memory(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS tasks(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS task_events(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS agent_runs(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS model_usage(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS approvals(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS attachments(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS import_jobs(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS source_imports(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS source_records(hash TEXT PRIMARY KEY,conversation_id TEXT NOT NULL,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS conversations(id TEXT PRIMARY KEY,account_id TEXT NOT NULL,provider TEXT NOT NULL,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS messages(id TEXT PRIMARY KEY,conversation_id TEXT NOT NULL REFERENCES conversations(id),position INTEGER NOT NULL,payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS organization(conversation_id TEXT PRIMARY KEY REFERENCES conversations(id),payload BLOB NOT NULL);
    CREATE TABLE IF NOT EXISTS staged(job_id TEXT NOT NULL,id TEXT NOT NULL,payload BLOB NOT NULL,PRIMARY KEY(job_id,id));
    CREATE INDEX IF NOT EXISTS messages_conversation ON messages(conversation_id,position);
    CREATE INDEX IF NOT EXISTS conversation_accounts ON conversations(account_id,provider);
    CREATE INDEX IF NOT EXISTS sources_conversation ON source_records(conversation_id);
    PRAGMA user_version=1;)";

}  // namespace

std::int64_t schema_version(Connection& db) {
    Rows rows = db.query("PRAGMA main.user_version");
    return rows.next() ? rows.integer(0) : 0;
}

void enable_incremental_vacuum(Connection& db) {
    db.run("PRAGMA main.auto_vacuum=INCREMENTAL");
}

void complete_schema(Connection& db) {
    db.run_script(schema);
}

const std::vector<std::string>& workspace_tables() {
    static const std::vector<std::string> names = [] {
        std::vector<std::string> all;
        for (int i = 0; i < table_count; ++i)
            all.emplace_back(name_of(static_cast<Table>(i)));
        for (const char* const other :
             {"source_records", "conversations", "messages", "organization", "staged"})
            all.emplace_back(other);
        return all;
    }();
    return names;
}

std::string type_in_schema(Connection& db, std::string_view name) {
    Rows rows = db.query("SELECT type FROM main.sqlite_schema WHERE name=?1", name);
    return rows.next() ? rows.text_copy(0) : "";
}

bool has_schema(Connection& db) {
    return std::ranges::all_of(
        workspace_tables(), [&](const std::string& table) { return type_in_schema(db, table) == "table"; });
}

}  // namespace store
