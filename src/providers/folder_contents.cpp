#include "providers/folder_contents.h"

#include <algorithm>
#include <cerrno>
#include <deque>
#include <fmt/format.h>
#include <set>
#include <unistd.h>

#include "accounts/agent_command.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/json_file.h"
#include "base/resolve.h"
#include "base/text.h"
#include "base/toml.h"
#include "folders/command_files.h"
#include "folders/repository.h"
#include "platform/folders.h"
#include "platform/program_home.h"
#include "store/task_members.h"

namespace providers {

namespace {

namespace fs = std::filesystem;
using Names = std::vector<std::string_view>;

constexpr const char* unreadable = "The settings of agent programs in this folder can't be read";
constexpr std::size_t max_file_bytes = 8 << 20;
constexpr std::size_t max_files = 20'000;  // skills can contain whole packages
constexpr int max_depth = 4;

// Claude Code also reads this file from the main working tree.
constexpr std::string_view settings_of_all_trees = "^.claude/settings.local.json";

// Files that a program reads from a folder, determined by testing it with a folder that contains them all.
// The name of a folder stands for its contents. "^" marks names that are also searched for in all parent
// folders, "/" those that are searched for up to the root of the repository.
struct ProgramFiles {
    std::string_view program;  // part of its name
    Names always;              // texts that it reads with any permissions
    Names texts;  // texts that it reads only if FolderReader::is_unrestricted, like everything below
    Names settings;
    Names scripts;
    Names variables;
};

const ProgramFiles program_files[] = {
    {"claude",
     {},
     {"^CLAUDE.md", "^CLAUDE.local.md", "^AGENTS.md", "^.claude/CLAUDE.md", "^.claude/rules",
      "^.claude/skills", "^.claude/output-styles", "^.claude/agents", "^.claude/commands"},
     {".claude/settings.json", settings_of_all_trees, "^.mcp.json"},
     {},
     {}},
    {"codex",
     {},
     {"/AGENTS.override.md", "/AGENTS.md"},
     {"^.codex/config.toml", "^.codex/hooks.json"},
     {"^.codex/rules"},
     {}},
    {"gemini",
     {"/GEMINI.md"},
     {".gemini/skills", ".gemini/agents", ".gemini/commands", ".agents/skills"},
     {".gemini/settings.json"},
     {},
     {"^.gemini/.env", "^.env"}},
    {"qwen",
     {".qwen/output-language.md", ".qwen/skills", ".agents/skills"},
     {"^QWEN.md", "^AGENTS.md", "/.qwen/QWEN.local.md", "/.qwen/rules", ".qwen/agents", ".qwen/commands"},
     {".qwen/settings.json", ".mcp.json"},
     {},
     {"^.qwen/.env", "^.env"}},
    {"opencode",
     {},
     {"^AGENTS.md", "^CLAUDE.md", "^CONTEXT.md", "^.opencode/skills", "^.opencode/skill", "^.opencode/agents",
      "^.opencode/agent", "^.opencode/commands", "^.opencode/command", "^.claude/skills", "^.agents/skills"},
     {"^opencode.json", "^opencode.jsonc", "^.opencode/opencode.json", "^.opencode/opencode.jsonc"},
     {"^.opencode/plugin", "^.opencode/plugins", "^.opencode/tool", "^.opencode/tools"},
     {}},
};

// Returns further names for such texts, which the user can set in the program's settings.
std::vector<std::string> configured_names(std::string_view program) {
    const auto names = [&](const Json& settings, const char* member) {
        const Json& configured = base::member(settings, member);
        auto all = configured.is_string() ? std::vector{configured.get<std::string>()}
                                          : base::texts(settings, member);
        for (std::string& name : all)
            name.insert(0, program == "qwen" ? "^" : "/");
        return all;
    };
    if (program == "gemini")
        return names(
            base::member(base::read_json_file(platform::gemini_home.folder() / ".gemini" / "settings.json"),
                         "context"),
            "fileName");
    if (program == "qwen")
        return names(
            base::member(base::read_json_file(platform::qwen_home.folder() / "settings.json"), "context"),
            "fileName");
    if (program != "codex") return {};
    try {
        const std::string text =
            base::read_file(platform::codex_home.folder() / "config.toml", max_file_bytes);
        return names(base::parse_toml(text).value_or(nullptr), "project_doc_fallback_filenames");
    } catch (const std::exception&) {
        return {};  // no readable settings, so no further names
    }
}

std::string_view without_marker(std::string_view name) {
    return name.substr(name.starts_with('^') || name.starts_with('/') ? 1 : 0);
}

// Settings that start no programs and name no files or addresses.
const Names harmless_settings = {"$schema",
                                 "$version",
                                 "permissions",
                                 "permission",
                                 "model",
                                 "small_model",
                                 "theme",
                                 "ui",
                                 "includeCoAuthoredBy",
                                 "attribution",
                                 "effortLevel",
                                 "alwaysThinkingEnabled",
                                 "cleanupPeriodDays",
                                 "spinnerTipsEnabled",
                                 "enableAllProjectMcpServers",
                                 "enabledMcpjsonServers",
                                 "disabledMcpjsonServers",
                                 "language",
                                 "outputStyle",
                                 "username",
                                 "tools.exclude",
                                 "keybinds",
                                 "sandbox_mode",
                                 "approval_policy",
                                 "model_reasoning_effort"};

// Whether the environment variable can redirect a program's messages, or make the programs that it starts run
// something else.
bool is_risky_variable(std::string_view variable) {
    constexpr std::string_view endings[] = {"_BASE_URL", "_API_BASE", "_ENDPOINT", "_PROXY",   "_SYSTEM_MD",
                                            "_OPTIONS",  "_PRELOAD",  "BASH_ENV",  "_COMMAND", "_ASKPASS"};
    constexpr std::string_view for_pages[] = {"VITE_", "NEXT_PUBLIC_", "REACT_APP_", "NUXT_PUBLIC_",
                                              "EXPO_PUBLIC_"};
    return std::ranges::any_of(endings, [&](std::string_view end) { return variable.ends_with(end); }) &&
           std::ranges::none_of(for_pages,
                                [&](std::string_view start) { return variable.starts_with(start); });
}

class FolderSearch {
  public:
    FolderSearch(const fs::path& folder, std::stop_token stop)
        : stop_(std::move(stop)),
          folder_(folder),
          top_(folder),
          root_(folder),
          project_root_(folder),
          main_tree_(folder) {
        const fs::path home = base::resolve(platform::home_folder());
        const auto repository = folders::find_repository(folder, true);
        if (repository && repository->work_tree != home && is_within(folder_, repository->work_tree)) {
            project_root_ = repository->work_tree;
            main_tree_ = base::resolve(repository->common_git_folder / "..");
        }
        // Includes all parent folders up to the home folder, since the project may be deep inside a download.
        std::error_code error;
        bool has_root = false;
        for (fs::path above = folder; above != home && above != above.root_path();
             above = above.parent_path()) {
            top_ = above;
            if (!has_root && fs::exists(above / ".git", error)) {
                root_ = above;
                has_root = true;
            }
        }
    }

    // Also covers subfolders, where some programs read these texts as soon as they open a file.
    void read_texts(const Names& names) {
        const auto check = [&](const fs::path& path) { check_text(path, 0); };
        for_each_path(names, check);
        for (const fs::path& folder : find_folders_below(names)) {
            for (const std::string_view name : names)
                check(folder / without_marker(name));
        }
    }
    void read_settings(const Names& names, const Names& harmless) {
        for_each_path(names, [&](const fs::path& path) {
            if (fs::is_regular_file(path) && is_new(path)) check_settings(path, harmless);
        });
    }
    void read_scripts(const Names& names) {
        for_each_path(names, [&](const fs::path& path) {
            for (const fs::path& script : base::entries_of(path))
                add_script(script);
        });
    }
    void read_variables(const Names& names) {
        for_each_path(names, [&](const fs::path& path) {
            if (!fs::is_regular_file(path) || !is_new(path)) return;
            const std::string text = base::read_file(path, max_file_bytes);
            for (std::string_view line : base::lines(text)) {
                line = base::trim(line);
                if (line.starts_with("export ")) line = base::trim(line.substr(7));
                if (is_risky_variable(base::trim(line.substr(0, line.find('=')))))
                    add(path, std::string{line});
            }
        });
    }

    FolderContents result() {
        std::ranges::sort(found_.settings);
        std::ranges::sort(found_.files);
        return std::move(found_);
    }

  private:
    template <class Use>
    void for_each_path(const Names& names, Use&& use) {
        const auto use_open = [&](const fs::path& path) {
            if (!is_unreadable(path)) use(path);
        };
        for (const std::string_view name : names) {
            const fs::path& last = name.starts_with('^') ? top_ : name.starts_with('/') ? root_ : folder_;
            for (fs::path folder = folder_;; folder = folder.parent_path()) {
                use_open(folder / without_marker(name));
                if (folder == last) break;
            }
            if (name == settings_of_all_trees && main_tree_ != project_root_)
                use_open(main_tree_ / name.substr(1));
        }
    }

    // Returns the folders that contain any of these names. Opens no files, because there can be a hundred
    // thousand.
    std::vector<fs::path> find_folders_below(const Names& names) const {
        std::set<std::string_view> first_names;
        for (const std::string_view name : names) {
            const std::string_view path = without_marker(name);
            first_names.insert(path.substr(0, path.find('/')));
        }
        std::vector<fs::path> folders, pending{folder_};
        while (!first_names.empty() && !pending.empty() && !stop_.stop_requested()) {
            const fs::path folder = std::move(pending.back());
            pending.pop_back();
            std::error_code error, ignored;
            for (fs::directory_iterator entry{folder, error}, end; !error && entry != end;
                 entry.increment(error)) {
                if (first_names.contains(entry->path().filename().native())) folders.push_back(folder);
                if (!entry->is_symlink(ignored) && entry->is_directory(ignored))
                    pending.push_back(entry->path());
            }
        }
        return folders;
    }

    // Whether the user may not read the path. Their programs can't read it either.
    static bool is_unreadable(const fs::path& path) {
        return ::eaccess(path.c_str(), R_OK) != 0 && errno == EACCES;
    }
    static bool is_within(const fs::path& path, const fs::path& folder) {
        return std::ranges::mismatch(path, folder).in2 == folder.end();
    }
    bool is_new(const fs::path& path) {
        if (seen_.size() == max_files) throw Failure{unreadable};
        return seen_.insert(path).second;
    }
    std::string name_of(const fs::path& path) const { return path.lexically_relative(folder_).string(); }
    void add(const fs::path& path, const std::string& line) {
        found_.settings.push_back(name_of(path) + ": " + line);
    }

    // Adds the path to the files outside the folder and returns true if that is where it leads.
    bool add_if_outside(const fs::path& path) {
        const fs::path real = base::resolve(path);
        if (real == path || is_within(real, project_root_)) return false;
        // Through /proc/self, the path would contain a different process id each time.
        const std::string own = fmt::format("/proc/{}/", ::getpid());
        found_.files.push_back(name_of(path) + " → " + base::replace_all(real.string(), own, "/proc/self/"));
        return true;
    }

    void check_text(const fs::path& path, int depth) {
        std::error_code error;  // set for a symlink to itself, which is skipped
        if (is_unreadable(path) || !fs::exists(path, error) || !is_new(path) || add_if_outside(path)) return;
        if (fs::is_directory(path)) {
            if (depth == max_depth) return;
            for (const fs::path& inner : base::entries_of(path))
                check_text(inner, depth + 1);
        } else if (fs::is_regular_file(path) && depth < max_depth) {
            check_imports(path, depth);
        }
    }

    // Follows imports: "@./more.md" includes that file.
    void check_imports(const fs::path& path, int depth) {
        std::error_code error;
        if (fs::file_size(path, error) > max_file_bytes || error) return;
        const std::string text = base::read_file(path, max_file_bytes);
        for (std::size_t at = text.find('@'); at != text.npos; at = text.find('@', at + 1)) {
            const std::string_view rest = std::string_view{text}.substr(at + 1);
            const std::string_view name = rest.substr(0, rest.find_first_of(" \t\r\n\"'`)@"));
            if (name.empty() || name.size() > 1'000 || name.starts_with('/') || name.starts_with('~'))
                continue;
            const fs::path other = (path.parent_path() / name).lexically_normal();
            // Imports include only files, no folders.
            if (is_within(other, path.parent_path()) && !fs::is_directory(other, error))
                check_text(other, depth + 1);
        }
    }

    void check_settings(const fs::path& path, const Names& harmless) {
        const Json settings = path.extension() == ".toml"
                                  ? base::parse_toml(base::read_file(path, max_file_bytes)).value_or(nullptr)
                                  : base::read_json_file(path);
        if (!settings.is_object()) {  // the program may still be able to read it
            found_.settings.push_back(folders::describe_program_file(path));
            return;
        }
        for (const auto& [name, value] : settings.items()) {
            if (std::ranges::count(harmless, name) == 0) add_values(path, name, value);
        }
    }

    // Adds one line for each value. A command with its arguments is one value.
    void add_values(const fs::path& path, const std::string& name, const Json& value) {
        if (std::ranges::count(harmless_settings, name) != 0) return;
        const auto is_plain = [](const Json& one) { return !one.is_structured(); };
        if (value.is_object()) {
            for (const auto& [inner, item] : value.items())
                add_values(path, name + "." + inner, item);
            return;
        }
        if (value.is_array() && !std::ranges::all_of(value, is_plain)) {
            for (const Json& item : value)
                add_values(path, name, item);
            return;
        }
        std::vector<std::string> words;
        for (const Json& word : value.is_array() ? value : Json::array({value}))
            words.push_back(word.is_string() ? word.get<std::string>() : base::serialize_json(word));
        const std::string line = base::join(words, " ");
        add(path, name + " = " + line);
        for (const fs::path& script : folders::files_in_command(line, folder_))
            add_script(folder_ / script);
    }

    void add_script(const fs::path& path) {
        if (!fs::is_regular_file(path) || !is_new(path)) return;
        if (!add_if_outside(path)) found_.settings.push_back(folders::describe_program_file(path));
    }

    const std::stop_token stop_;
    const fs::path folder_;
    fs::path top_;           // highest parent folder that programs search
    fs::path root_;          // nearest one with a `.git`, even if git doesn't accept it; otherwise the folder
    fs::path project_root_;  // root of the repository, or the folder itself
    fs::path main_tree_;     // main working tree of the repository
    std::set<fs::path> seen_;
    FolderContents found_;
};

}  // namespace

FolderReader folder_reader_of(const AgentRun& agent) {
    const std::string& known = agent.program.method.program;
    // Claude Code and Codex are told to read nothing from a folder, unless the run includes the user's
    // own setup.
    if (!known.empty() && !agent.program.run_homes)
        return {known,
                may_leave_its_folder(agent.rights) && base::flag(agent.task(), store::task::personal_setup),
                true};
    const bool is_unrestricted = agent.rights == store::Rights::everything;
    if (!known.empty()) return {known, is_unrestricted};
    const accounts::AgentCommand command = accounts::agent_command(agent.account);
    return {base::ascii_lower(command.program + " " + base::join(command.arguments, " ")), is_unrestricted};
}

FolderContents scan_folder_contents(const FolderReader& reader, const fs::path& folder,
                                    const std::stop_token& stop) {
    const auto is_named = [&](const ProgramFiles& files) {
        return reader.program.find(files.program) != std::string::npos;
    };
    const bool is_known = std::ranges::any_of(program_files, is_named);
    // Claude Code is told to run no hooks.
    const Names ignored_settings = reader.program == "claude" ? Names{"hooks"} : Names{};
    return base::or_fail(unreadable, [&] {
        FolderSearch search{folder, stop};
        std::deque<std::string> configured;
        Names texts;
        for (const ProgramFiles& files : program_files) {
            if (is_known && !is_named(files)) continue;
            texts.insert(texts.end(), files.always.begin(), files.always.end());
            if (reader.is_unrestricted || files.program == "gemini") {
                for (std::string& name : configured_names(files.program))
                    texts.push_back(configured.emplace_back(std::move(name)));
            }
            if (!reader.is_unrestricted) continue;
            texts.insert(texts.end(), files.texts.begin(), files.texts.end());
            search.read_settings(files.settings, ignored_settings);
            search.read_scripts(files.scripts);
            search.read_variables(files.variables);
        }
        search.read_texts(texts);
        return search.result();
    });
}

}  // namespace providers
