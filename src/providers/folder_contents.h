#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "providers/agent_run.h"

namespace providers {

// What the agent's program takes from the folder by itself, without its model or anybody else asking for it.
// A folder may come from a stranger.
struct FolderContents {
    std::vector<std::string> settings;  // they start programs, or say where the account's key is sent
    std::vector<std::string> files;  // that lie elsewhere, and would go to the service with the first message
};

struct Taker {
    std::string program;          // the words with which it is started, in small letters
    bool is_free = false;         // else it is told to take little
    bool can_go_without = false;  // works there, too, when it is told to take none of the settings
};
Taker taker_of(const AgentRun& agent);

FolderContents contents_taken(const Taker& taker, const std::filesystem::path& folder);

}  // namespace providers
