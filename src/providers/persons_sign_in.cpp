#include "providers/persons_sign_in.h"

#include <algorithm>

#include "providers/agent_process.h"
#include "providers/claude/claude.h"
#include "providers/codex/codex.h"

namespace providers {

namespace {

struct Way {
    std::string_view method;
    void (*bring)(platform::Program& start, const std::filesystem::path& home);
};

constexpr Way ways[] = {{"claude-code", bring_claude_sign_in}, {"codex", bring_codex_sign_in}};

}  // namespace

void bring_persons_sign_in(platform::Program& start, const Json& account) {
    const Way* const way = std::ranges::find(ways, base::text(account, "method"), &Way::method);
    if (way != std::end(ways) && base::is_text(account, "profile", "default"))
        way->bring(start, agent_home({}, account));
}

bool needs_sign_in(const std::filesystem::path& profile_folder, const Json& account,
                   const std::stop_token& stop) {
    return !base::is_text(account, "method", "codex") || codex_needs_sign_in(profile_folder, account, stop);
}

}  // namespace providers
