#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

namespace store {

class Workspace;

// Of a job that nothing more comes of when the app ends.
inline const std::vector<std::string_view> unfinished_import_states = {"analyzing", "ready", "committing"};

// A message and a conversation as an import reads them from its source. Times and source data are carried
// along as the source wrote them.
struct ImportedMessage {
    std::string id;
    std::string source_id;
    std::optional<std::string> parent_id;  // in a history that branches
    std::string role;
    std::string text;
    Json timestamp;
    Json metadata;
};

struct ImportedConversation {
    std::string id;
    std::string source_id;
    std::string provider;
    std::string account_id;
    std::string title;
    std::optional<std::string> shown_title;  // for one that came without a title
    Json timestamp;
    std::optional<std::string> current_node;
    std::vector<ImportedMessage> messages;
    Json raw;
    std::vector<std::string> warnings;
};

// Until the person confirms an import, its conversations wait beside the workspace. They do not outlive the
// next start. What takes the whole workspace takes its lock too, a few milliseconds at a time.
void stage_conversation(Workspace& workspace, std::string_view job, ImportedConversation conversation);
void delete_staged(Workspace& workspace, std::string_view job);
Json staged_samples(Connection& db, std::string_view job,
                    std::uint32_t offset);  // {samples, total}, 20 at most
// Chooses the project of one conversation; without one it goes where the others go.
void map_staged(Connection& db, std::string_view job, std::string_view conversation,
                const std::optional<std::string>& project);

// Moves the staged conversations into the workspace, all or none, and merges them with what is there: nothing
// that was saved is ever shortened. Gives the report. Their words are indexed afterwards, in the background.
// Once begun, it leaves nothing staged, however it ends.
Json commit_import(Workspace& workspace, std::string_view job, std::string_view project,
                   const std::atomic<bool>& cancelled);

// The accounts that hold conversations of that provider.
std::vector<std::string> accounts_with_conversations(Connection& db, std::string_view provider);

}  // namespace store
