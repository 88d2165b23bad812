#pragma once

#include <atomic>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "import/export_reader.h"
#include "import/streams.h"

namespace imports {

bool is_session_source(std::string_view provider);  // "codex" or "claude-code"

// Failure kind of a session without messages.
inline constexpr const char* no_messages = "no-messages";

// Converts a session log of Claude Code or Codex to a plain conversation with the messages of the user
// and the agent. Fails with a message that tells the reason, or with "Import cancelled".
Json read_session(const Stream& lines, std::string_view provider, const std::atomic<bool>& cancelled,
                  const std::optional<std::string>& id_by_name);

// Like read_session(), for a file, which is decompressed if necessary. Fails above 2 GiB.
Json read_session_log(const std::filesystem::path& path, std::string_view provider,
                      const std::atomic<bool>& cancelled);

void read_session_file(const Source& source, const std::atomic<bool>& cancelled, const Consumer& consume);
void read_session_archive(const Source& source, const std::atomic<bool>& cancelled, const Consumer& consume);

}  // namespace imports
