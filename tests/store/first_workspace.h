#pragma once

// A workspace as the first version wrote it, sealed with the key of TestWorkspace. Every later version has to
// open it, so it must never be changed.
inline constexpr const char* first_workspace = R"sql(
PRAGMA foreign_keys=OFF;
BEGIN TRANSACTION;
CREATE TABLE providers(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE accounts(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
INSERT INTO accounts VALUES('claude',X'e08e909b46a07c81afea7c7396c68194b12374f959a6381708b1f8d1f22a519308ace10049df8c9ca3283e167923754f0e65778c4a1e689000424503b8c0ae0a042c475325812fb4c2ea089c2e7f');
CREATE TABLE models(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE agents(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
INSERT INTO agents VALUES('ada',X'8073448dcad5400fccff9d443d58622ad8f1c2c7894c51aaad7abef9cb15cea9542b54316e4fd661029e0f15ffa2112d915940c2fb6c5b02bee11db835e2dd278e');
CREATE TABLE projects(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE settings(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
INSERT INTO settings VALUES('ui-language',X'e3839d61b5209060b2931b702bacde4016ecec569d4c9a8bca3c6af86cadc30d889bebb6302805ecbc1295b141a863e9b8f60ddfa9d25bdc177ef291989f3c46cfe7510562f85d15b86fefcd');
CREATE TABLE memory(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE tasks(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
INSERT INTO tasks VALUES('task',X'436ed78d0ca1bf17f97debac146109f2caa8c6e96cc65f38e17a4ed27605dde40e249cb9279f50de0ed05eedba475b50c43e7fcce12ed1380822a4d6cba45d07eb9436f34e3602ca0c63b6adf3a3f990fd5889e0b657273ea832ad8b8c2590d7e9452fad4c8c');
CREATE TABLE task_events(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE agent_runs(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE model_usage(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE approvals(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE attachments(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE import_jobs(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE source_imports(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
CREATE TABLE source_records(hash TEXT PRIMARY KEY,conversation_id TEXT NOT NULL,payload BLOB NOT NULL);
CREATE TABLE conversations(id TEXT PRIMARY KEY,account_id TEXT NOT NULL,provider TEXT NOT NULL,payload BLOB NOT NULL);
INSERT INTO conversations VALUES('chat','claude','anthropic',X'3acf738721ca2125f8bff62faedc04f2431973fa646944ba55485d28c0e87ad9228a387be8f4caa84592392c0be932e5dff996661d6c969fdb1403104365f132ac548e727440a81ac4b4f754fa3dde96523f2189e3a77d4b7f154966c955886677dff83bbc237d659d91b524b9521bda0ac71c8cadc1cfed868ee1fc554daa2b59e76d93b493dea2230c4d1146edea61cc313d306ab2d4b7de33c1fcf1d0fce7c0f72801215d2586bc9940b5763277a20673614fec8c6ce5c880f3cba0ab12398bb35da3b19444d81aa20e1cbe5169efaf39e6');
CREATE TABLE messages(id TEXT PRIMARY KEY,conversation_id TEXT NOT NULL REFERENCES conversations(id),position INTEGER NOT NULL,payload BLOB NOT NULL);
INSERT INTO messages VALUES('2293dc7a-758c-4bd2-a1ea-fed75e71b235','chat',0,X'18b3ea8579fb0b7cc07a7ba605c075dbc5c70726446c8815bababdefdc55e83f77055300b4cd891d3022301ce6dd909945c2b1e316c8a1cd947f81b4d03643f203c2029ccaf5229cc215dd7081fbff24ee30eed413bfdd72f1975be12f0d35702249f4d4746a4f5915a5f52c03793c9154232603c4ec4043ad0a688cd14643d5674ddcbd11eb0827ce74d2b21ed4f95f70970400c934ab8ba8d7045c9e2a280c2de09ba91640bbd9d8c789837c4c98db8623c0d7a0551df375d3aa5dbcb19c4cbad3474e08be7c6363a10702adbc8aab268f9cdf48e093bebda2d2c1babedcb76947b3888c98ec4cf8a6518291d4c673803c');
CREATE TABLE organization(conversation_id TEXT PRIMARY KEY REFERENCES conversations(id),payload BLOB NOT NULL);
INSERT INTO organization VALUES('chat',X'3f7cd128688934bf5adc3674cb5d0ebd62ece726c747ddeb6fb1cf5b1aa92e0ecd91aa27c6bf5e8f5f7380e42ff8524632bbefc7ee1fab6f1772625ff8adb1d26648a9082a2de9745ea5fc4779b41016c0994a225f7ea8640beb6a6448745e6ee516b3ed899852ab38874efa0c');
CREATE TABLE staged(job_id TEXT NOT NULL,id TEXT NOT NULL,payload BLOB NOT NULL,PRIMARY KEY(job_id,id));
CREATE INDEX messages_conversation ON messages(conversation_id,position);
CREATE INDEX conversation_accounts ON conversations(account_id,provider);
CREATE INDEX sources_conversation ON source_records(conversation_id);
PRAGMA user_version=1;
COMMIT;
)sql";
