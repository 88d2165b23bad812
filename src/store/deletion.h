#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

namespace store {

// Deletes an agent, project, account or memory note and removes it from all records that refer to it, except
// tasks. Refused while unfinished tasks use it. Returns a folder to delete, or an empty path. The folder can
// be large, so delete it without the workspace lock.
[[nodiscard]] std::filesystem::path delete_with_references(Connection& db, std::string_view kind,
                                                           std::string_view id);

// Restores the sign-in of accounts whose deletion was interrupted. Called at startup.
void restore_sign_ins(Connection& db);

// Migration, run once at startup: deletes notes that the app made for other agents from chats that no longer
// exist.
void delete_notes_of_deleted_chats(Connection& db);

void delete_note(Connection& db, std::string_view id);

// Deletes the conversation with its messages, its tasks and the notes that the app made from them for other
// agents. Returns the ids of the deleted tasks, whose files can be removed.
std::vector<std::string> delete_conversation(Connection& db, std::string_view id);

}  // namespace store
