#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

namespace store {

// Deletes an agent, project, account or memory note and takes it out of every record that names it; tasks
// keep the name. Refused while unfinished tasks use it. Gives the folder that nobody needs any more, empty
// for none: it can be large, so it is to be removed without the lock.
[[nodiscard]] std::filesystem::path delete_with_references(Connection& db, std::string_view kind,
                                                           std::string_view id);

// At the start: an account whose deletion was cut off is still there, and keeps its sign-in.
void bring_back_sign_ins(Connection& db);

// At the start, once: earlier versions left what they had noted of a chat for other agents.
void forget_notes_of_deleted_chats(Connection& db);

// Deletes what agents were told to remember, if it is there.
void delete_note(Connection& db, std::string_view id);

// Deletes the conversation with its messages, its tasks and what the app noted of them for other agents.
// Gives the ids of those tasks: their files can go.
std::vector<std::string> delete_conversation(Connection& db, std::string_view id);

}  // namespace store
