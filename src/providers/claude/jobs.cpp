#include "base/text.h"
#include "providers/claude/claude.h"
#include "providers/sessions.h"

namespace providers {

void remove_claude_job(const std::filesystem::path& home, const std::string& session) {
    constexpr std::size_t length = 8;
    const std::string_view name = std::string_view{session}.substr(0, length);
    std::error_code error;
    if (name.size() == length && name.find('-') == std::string_view::npos && is_session_id(name))
        std::filesystem::remove_all(home / "jobs" / name, error);
}

}  // namespace providers
