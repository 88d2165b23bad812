#include "providers/agent_programs.h"

#include <algorithm>
#include <unistd.h>

#include "accounts/models.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/login_shell.h"
#include "providers/acp/acp.h"
#include "providers/claude/claude.h"
#include "providers/codex/codex.h"
#include "providers/gemini/gemini.h"
#include "store/chats/efforts.h"

namespace providers {

namespace {

using Path = std::filesystem::path;

Path without_wrapper(const AgentProgram& program, const Path& path) {
    return program.without_wrapper ? program.without_wrapper(path) : path;
}

struct Candidate {
    std::vector<std::uint64_t> version;  // empty if the path doesn't contain it
    std::filesystem::file_time_type modified;
    Path path;
};

class Candidates {
  public:
    void add(const Path& path, std::vector<std::uint64_t> version = {}) {
        if (!is_program(path)) return;
        std::error_code error;
        const auto modified = std::filesystem::last_write_time(path, error);
        all_.push_back({std::move(version), error ? decltype(modified)::min() : modified, path});
    }
    std::optional<Path> newest() {
        std::stable_sort(all_.begin(), all_.end(), [](const Candidate& a, const Candidate& b) {
            return std::tie(a.version, a.modified) < std::tie(b.version, b.modified);
        });
        if (all_.empty()) return std::nullopt;
        return all_.back().path;
    }

  private:
    std::vector<Candidate> all_;
};

std::string expected_file(const AgentProgram& program) {
    return program.method.program + ".exe";
}

Path selected_program(const AgentProgram& program, const Path& selected) {
    std::error_code error;
    const Path resolved = std::filesystem::canonical(selected, error);
    if (error || !is_program(resolved)) throw Failure{"CLI executable not found"};

    // Checks the name of the selected file, not of a symlink's target: installers link to files named after a
    // version.
    const std::string name = base::ascii_lower(selected.filename().string());
    if (name != program.method.program && name != expected_file(program)) {
        throw Failure{"Select the official codex.exe or claude.exe, not a shell wrapper"};
    }
    if (program.is_inside_application && program.is_inside_application(resolved)) {
        const auto installed = find_installed(program);
        if (installed && std::filesystem::last_write_time(*installed, error) >
                             std::filesystem::last_write_time(resolved, error)) {
            return *installed;
        }
    }
    return without_wrapper(program, std::filesystem::absolute(selected));
}

}  // namespace

// Whether the path leads to an executable file. Symlinks and scripts count, because package managers install
// them.
bool is_program(const Path& path) {
    std::error_code error;
    return std::filesystem::is_regular_file(path, error) && ::access(path.c_str(), X_OK) == 0;
}

const std::vector<AgentProgram>& agent_programs() {
    static const std::vector<AgentProgram> all = {claude_program(), codex_program(), gemini_program(),
                                                  acp_program()};
    return all;
}

const AgentProgram* find_agent_program(std::string_view method) {
    const auto found = std::ranges::find_if(
        agent_programs(), [&](const AgentProgram& program) { return program.method.name == method; });
    return found == agent_programs().end() ? nullptr : &*found;
}

std::optional<std::string_view> effort_name(const AgentProgram& program, std::string_view effort) {
    static_assert(std::size(store::efforts) == std::tuple_size_v<decltype(AgentProgram::efforts)>);
    const auto* const found = std::ranges::find(store::efforts, effort);
    if (found == std::end(store::efforts)) return std::nullopt;
    const std::string_view word = program.efforts[static_cast<std::size_t>(found - store::efforts)];
    if (word.empty()) return std::nullopt;
    return word;
}

std::optional<Path> find_installed(const AgentProgram& program) {
    const auto found = find_installed(program.method.program);
    if (!found) return std::nullopt;
    return without_wrapper(program, *found);
}

std::optional<Path> find_installed(const std::string& file) {
    platform::user_environment();  // waits for the user's search path after a start of the app
    if (const auto found = platform::find_program(file)) return found;

    Candidates candidates;
    for (const Path& folder : platform::installer_folders())
        candidates.add(folder / file);
    candidates.add(platform::data_folder() / file / "bin" / file);
    for (const Path& version : base::entries_of(platform::data_folder() / file / "versions")) {
        candidates.add(version, accounts::version_in(version.filename().string()));
    }
    return candidates.newest();
}

const AgentProgram& agent_program_of(const Json& account) {
    const AgentProgram* const program = find_agent_program(base::text(account, "method"));
    if (!program) throw Failure{"Unsupported account method"};
    return *program;
}

Path find_program_of(const Json& account) {
    const AgentProgram& program = agent_program_of(account);
    const auto selected = base::text(account, "executable");
    if (!selected.empty()) return selected_program(program, selected);
    if (const auto found = find_installed(program)) return *found;
    if (program.missing_message) throw Failure{program.missing_message()};
    throw Failure{expected_file(program) +
                  " was not found. Install the official CLI and select its executable."};
}

}  // namespace providers
