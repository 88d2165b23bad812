#pragma once

#include <atomic>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "import/staging.h"

namespace imports {

// The file that the user has chosen, and its origin as the user has specified it.
struct Source {
    std::filesystem::path path;
    std::string provider;                              // as the page names it: "openai", "claude-code" …
    std::optional<std::vector<std::string>> sessions;  // chosen members of an archive of sessions
};

// Passes each conversation in the file to `consume`, in order. Fails with a message if the file can't be
// imported; the conversations passed so far must then be discarded.
void read_source(const Source& source, const std::atomic<bool>& cancelled, const Consumer& consume);

// Reads the conversations of a provider's export, a ZIP or JSON file.
void read_chats(const std::filesystem::path& path, const Consumer& consume);

}  // namespace imports
