#include "providers/agent_programs.h"

#include <algorithm>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/folders.h"
#include "providers/claude/claude.h"
#include "providers/codex/codex.h"

namespace providers {

namespace {

using Path = std::filesystem::path;

const std::vector<AgentProgram>& programs() {
    static const std::vector<AgentProgram> all = {
        {.method = "claude-code",
         .name = "Claude Code",
         .file = "claude",
         .provider = "anthropic",
         .home_variable = "CLAUDE_CONFIG_DIR",
         .home_folder = ".claude",
         .instructions = "CLAUDE.md",
         .economy_model = "haiku",
         .status = {"auth", "status"},
         .sign_in = {"auth", "login"},
         .takes_code = true,
         .tells_identity = true,
         .efforts = {"low", "medium", "high", "xhigh", "max", "max"},
         .session_folder = "projects",
         .names_sessions = true,
         .takes_messages = true,
         .prompt_file_option = "--exclude-dynamic-system-prompt-sections",
         .add_arguments = add_claude_arguments,
         .read_event = read_claude_event,
         .heartbeat = "keep_alive",
         .setup_note = claude_setup_note},
        {.method = "codex",
         .name = "Codex",
         .file = "codex",
         .provider = "openai",
         .home_variable = "CODEX_HOME",
         .home_folder = ".codex",
         .instructions = "AGENTS.md",
         .economy_model = "",
         .status = {"login", "status"},
         .sign_in = {"login", "--device-auth"},
         .takes_code = false,
         .tells_identity = false,
         .efforts = {"low", "medium", "high", "xhigh", "xhigh", "xhigh"},
         .session_folder = "sessions",
         .session_files = store::SessionKind::codex,
         .takes_text = true,
         .draws_pictures = true,
         .left_folders = {".agents", ".aws", ".codex", ".git"},
         .needs_file_tools = true,
         .add_arguments = add_codex_arguments,
         .read_event = read_codex_event,
         .count_turn = count_codex_turn,
         .setup_note = codex_note},
    };
    return all;
}

constexpr std::string_view effort_names[] = {"low", "medium", "high", "xhigh", "max", "ultra"};

#ifdef __aarch64__
constexpr const char* codex_package = "codex-linux-arm64";
constexpr const char* codex_target = "aarch64-unknown-linux-musl";
#else
constexpr const char* codex_package = "codex-linux-x64";
constexpr const char* codex_target = "x86_64-unknown-linux-musl";
#endif

// Package managers install links and scripts, so only what a path leads to counts.
bool is_program(const Path& path) {
    std::error_code error;
    return std::filesystem::is_regular_file(path, error) && ::access(path.c_str(), X_OK) == 0;
}

// npm's `codex` is a script that starts Node.js only to start the real program out of a package beside it.
Path without_wrapper(const Path& path) {
    std::error_code error;
    const Path script = std::filesystem::canonical(path, error);
    if (error || script.filename() != "codex.js") return path;
    const Path package = script.parent_path().parent_path();
    for (const Path& root : {package / "node_modules" / "@openai" / codex_package,
                             package.parent_path() / codex_package, package}) {
        for (const char* const folder : {"bin", "codex"}) {
            const Path program = root / "vendor" / codex_target / folder / "codex";
            if (is_program(program)) return program;
        }
    }
    return path;
}

struct Candidate {
    std::vector<std::uint64_t> version;  // empty where the place does not tell it
    std::filesystem::file_time_type modified;
    Path path;
};

// "2.1.30" is 2, 1, 30, and so newer than "2.1.4".
std::vector<std::uint64_t> version_in(const std::string& name) {
    std::vector<std::uint64_t> numbers;
    for (std::size_t at = 0; (at = name.find_first_of("0123456789", at)) != std::string::npos;) {
        const std::size_t end = std::min(name.find_first_not_of("0123456789", at), name.size());
        if (end - at < 20) numbers.push_back(std::stoull(name.substr(at, end - at)));
        at = end;
    }
    return numbers;
}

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
    return std::string{program.file} + ".exe";
}

// A Codex that belongs to another application's installation, which updates it at its own pace.
bool is_inside_application(const Path& program) {
    std::vector<std::string> parts;
    for (const Path& part : program)
        parts.push_back(base::ascii_lower(part.string()));
    const std::size_t count = parts.size();
    return count >= 5 && parts[count - 5] == "openai" && parts[count - 4] == "codex" &&
           parts[count - 3] == "bin";
}

Path selected_program(const AgentProgram& program, const Path& selected) {
    std::error_code error;
    const Path resolved = std::filesystem::canonical(selected, error);
    if (error || !is_program(resolved)) throw Failure{"CLI executable not found"};

    // The selected name counts, not what it leads to: installers link to files named after a version.
    const std::string name = base::ascii_lower(selected.filename().string());
    if (name != program.file && name != expected_file(program)) {
        throw Failure{"Select the official codex.exe or claude.exe, not a shell wrapper"};
    }
    if (program.method == "codex" && is_inside_application(resolved)) {
        const auto installed = find_installed(program);
        if (installed && std::filesystem::last_write_time(*installed, error) >
                             std::filesystem::last_write_time(resolved, error)) {
            return *installed;
        }
    }
    return without_wrapper(std::filesystem::absolute(selected));
}

}  // namespace

const AgentProgram* find_agent_program(std::string_view method) {
    const auto found = std::find_if(programs().begin(), programs().end(),
                                    [&](const AgentProgram& program) { return program.method == method; });
    return found == programs().end() ? nullptr : &*found;
}

std::optional<std::string_view> effort_word(const AgentProgram& program, std::string_view effort) {
    const auto found = std::find(std::begin(effort_names), std::end(effort_names), effort);
    if (found == std::end(effort_names)) return std::nullopt;
    const std::string_view word = program.efforts[found - std::begin(effort_names)];
    if (word.empty()) return std::nullopt;
    return word;
}

std::optional<Path> find_installed(const AgentProgram& program) {
    if (const auto found = platform::find_program(std::string{program.file})) return without_wrapper(*found);

    Candidates candidates;
    const Path home = platform::home_folder();
    for (const char* const folder :
         {".local/bin", ".claude/local", ".npm-global/bin", ".bun/bin", ".volta/bin"}) {
        candidates.add(home / folder / program.file);
    }
    for (const Path& node : base::entries_of(home / ".nvm/versions/node")) {
        candidates.add(node / "bin" / program.file);
    }
    for (const Path& version : base::entries_of(platform::data_folder() / program.file / "versions")) {
        candidates.add(version, version_in(version.filename().string()));
    }
    const auto newest = candidates.newest();
    if (!newest) return std::nullopt;
    return without_wrapper(*newest);
}

const AgentProgram& agent_program_of(const Json& account) {
    const AgentProgram* const program = find_agent_program(base::text(account, "method"));
    return program ? *program : *find_agent_program("claude-code");
}

Path find_program_of(const Json& account) {
    const AgentProgram& program = agent_program_of(account);
    const auto selected = base::text(account, "executable");
    if (!selected.empty()) return selected_program(program, selected);
    if (base::is_text(account, "method", program.method)) {
        if (const auto found = find_installed(program)) return *found;
    }
    throw Failure{expected_file(program) +
                  " was not found. Install the official CLI and select its executable."};
}

}  // namespace providers
