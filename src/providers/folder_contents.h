#pragma once

#include <filesystem>
#include <stop_token>
#include <string>
#include <vector>

#include "providers/agent_run.h"

namespace providers {

// Contents of a folder that an agent program reads by itself, without a request by its model or the user. The
// folder may come from a stranger.
struct FolderContents {
    std::vector<std::string> settings;  // they start programs, or decide where the account's key is sent
    std::vector<std::string> files;     // outside the folder; sent to the service with the first message
};

// The agent program that works in the folder. Its settings for the run decide which contents it reads.
struct FolderReader {
    std::string program;               // command that starts it, in lower case
    bool is_unrestricted = false;      // false if it is told to read little
    bool can_ignore_settings = false;  // can also work there without the folder's settings
};
FolderReader folder_reader_of(const AgentRun& agent);

// Searches all subfolders, too: about 0.1 seconds for 100,000 files. Incomplete if stopped.
FolderContents scan_folder_contents(const FolderReader& reader, const std::filesystem::path& folder,
                                    const std::stop_token& stop = {});

}  // namespace providers
