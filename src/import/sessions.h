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

// The kind of the failure where nobody said anything.
inline constexpr const char* nothing_said = "nothing-said";

// What Claude Code or Codex has logged of one session, as a plain conversation: what the person and the agent
// said. Fails with the sentence that tells why it cannot be read, or "Import cancelled".
Json read_session(const Stream& lines, std::string_view provider, const std::atomic<bool>& cancelled,
                  const std::optional<std::string>& id_by_name);

// Opened and unpacked as its name tells; a log that nobody could keep so long fails.
Json read_session_log(const std::filesystem::path& path, std::string_view provider,
                      const std::atomic<bool>& cancelled);

void read_session_file(const Source& source, const std::atomic<bool>& cancelled, const Consumer& take);
void read_session_archive(const Source& source, const std::atomic<bool>& cancelled, const Consumer& take);

}  // namespace imports
