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

// States of import jobs that can't continue after the app has ended.
inline const std::vector<std::string_view> unfinished_import_states = {"analyzing", "ready", "committing"};

// A message and a conversation as read from the source of an import. Times and source data keep their
// original form.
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
    std::optional<std::string> shown_title;  // only if it came without a title
    Json timestamp;
    std::optional<std::string> current_node;
    std::vector<ImportedMessage> messages;
    Json raw;
    std::vector<std::string> warnings;
};

// Stores a conversation until the user confirms the import. Staged conversations are deleted at the next
// start. Functions with a Workspace parameter take its lock themselves, for a few milliseconds at a time.
void stage_conversation(Workspace& workspace, std::string_view job, ImportedConversation conversation);
void delete_staged(Workspace& workspace, std::string_view job);
Json staged_samples(Connection& db, std::string_view job,
                    std::uint32_t offset);  // {samples, total}, 20 at most
// Sets the project of one conversation. Without one, it gets that of the whole import.
void map_staged(Connection& db, std::string_view job, std::string_view conversation,
                const std::optional<std::string>& project);

// Moves the staged conversations into the workspace, all or none, and merges them with existing ones. Saved
// messages are never shortened. Returns the report. The search index is updated in the background. Leaves
// nothing staged, even on failure.
Json commit_import(Workspace& workspace, std::string_view job, std::string_view project,
                   const std::atomic<bool>& cancelled);

std::vector<std::string> accounts_with_conversations(Connection& db, std::string_view provider);

}  // namespace store
