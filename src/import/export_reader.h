#pragma once

#include <atomic>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "import/staging.h"

namespace imports {

// The file that a person has chosen, and what they say that it is.
struct Source {
    std::filesystem::path path;
    std::string provider;                              // as the page names it: "openai", "claude-code" …
    std::optional<std::vector<std::string>> sessions;  // chosen members of an archive of sessions
};

// Hands over every conversation in it, in the order of the file. Fails with the sentence that tells why the
// file cannot be imported; what was handed over before is then worth nothing.
void read_source(const Source& source, const std::atomic<bool>& cancelled, const Consumer& take);

// The conversations of a service's export, a ZIP or JSON file.
void read_chats(const std::filesystem::path& path, const Consumer& take);

}  // namespace imports
