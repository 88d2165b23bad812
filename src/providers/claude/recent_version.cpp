// Finds a Claude Code that can report an account's limits and renew its sign-in. Older versions can't.
#include <algorithm>

#include "accounts/record.h"
#include "accounts/reports.h"
#include "base/failure.h"
#include "base/text.h"
#include "providers/agent_process.h"
#include "providers/claude/claude.h"

namespace providers {

namespace {

using Path = std::filesystem::path;

std::vector<std::uint32_t> version_of(const Path& program, const std::stop_token& stop) {
    platform::Environment environment = agent_environment(program);
    environment["DISABLE_AUTOUPDATER"] = "1";
    try {
        const platform::Outcome outcome = platform::run_program(
            {.arguments = {program.string(), "--version"}, .environment = std::move(environment)}, {},
            {.timeout = std::chrono::seconds{15}, .stop = stop});
        const std::vector<std::string_view> words = base::words(outcome.output);
        if (outcome.end_reason != platform::Outcome::exited || outcome.status != 0 || words.empty())
            return {};
        return accounts::parse_version_numbers(words.front());
    } catch (const Failure&) {
        return {};  // treated like a missing program
    }
}

}  // namespace

// Checks the installed program first, because it is mostly newer than one that was selected long ago.
Json with_recent_claude(const Path& profile_folder, Json account, const std::stop_token& stop) {
    const std::vector<std::uint32_t> oldest = accounts::parse_version_numbers(claude_release_version);
    const auto installed = find_installed(agent_program_of(account));
    if (installed && version_of(*installed, stop) >= oldest) {
        account["executable"] = nullptr;
        return account;
    }
    const Path selected = base::text(account, "executable");
    if (!selected.empty() && selected != installed && version_of(selected, stop) >= oldest) return account;
    const auto release = find_claude_release(profile_folder, installed, claude_release_digest);
    if (!release)
        throw Failure{"The official Claude renewal tool is being downloaded", accounts::lacks_program};
    account["executable"] = release->string();
    return account;
}

}  // namespace providers
