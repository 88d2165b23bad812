#include "programs/find.h"

#include <algorithm>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/login_shell.h"
#include "programs/policy_folder.h"

namespace programs {

namespace {

namespace fs = std::filesystem;

fs::path resolved(const fs::path& path) {
    std::error_code error;
    const fs::path target = fs::canonical(path, error);
    return error ? path : target;
}

// Whether the folder contains only launchers, which select one of the installed versions at each start. They
// would look for these in the user's home folder, which confined programs can't see.
bool is_shim_folder(const fs::path& folder) {
    constexpr std::string_view shim_folders[] = {"/.asdf/shims", "/mise/shims", "/.volta/bin"};
    return std::ranges::any_of(shim_folders,
                               [&](std::string_view shims) { return folder.native().ends_with(shims); });
}

std::vector<fs::path> search_folders() {
    std::vector<fs::path> folders;
    const std::string search_path =
        platform::user_environment_variable("PATH").value_or("/usr/local/bin:/usr/bin:/bin");
    for (const std::string_view folder : base::split(search_path, ':'))
        if (folder.starts_with('/')) folders.emplace_back(folder);
    std::ranges::copy(platform::installer_folders(), std::back_inserter(folders));
    std::ranges::stable_partition(folders, [](const fs::path& one) { return !is_shim_folder(one); });
    return folders;
}

// Finds a program by its name in lowercase, even if the file has capitals, such as Rscript.
std::optional<fs::path> find_program(const std::string& name) {
    const std::vector<fs::path> folders = search_folders();
    for (const fs::path& folder : folders)
        if (const auto found = platform::find_program(name, folder)) return found;
    for (const fs::path& folder : folders) {
        for (const fs::path& entry : base::entries_of(folder)) {
            std::error_code error;
            if (base::ascii_lower(entry.filename().string()) == name && fs::is_regular_file(entry, error) &&
                ::access(entry.c_str(), X_OK) == 0)
                return entry;
        }
    }
    return std::nullopt;
}

// Returns the closest folder with this name above the path; empty if there is none.
fs::path find_parent_named(const fs::path& path, std::string_view name) {
    for (fs::path folder = path.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
        if (folder.filename() == name) return folder;
    }
    return {};
}

// Returns the folder of the Node.js package to which the script belongs; empty if there is none.
fs::path package_of(const fs::path& script) {
    const fs::path packages = find_parent_named(script, "node_modules");
    if (packages.empty()) return {};
    const fs::path inner = script.lexically_relative(packages);
    auto step = inner.begin();
    fs::path package = packages / *step;
    if (step->native().starts_with('@')) package /= *++step;
    return package;
}

std::string read_settings(const fs::path& file) {
    try {
        return base::read_file(file, 64 * 1024);
    } catch (const std::exception&) {
        return {};
    }
}

class DependencyCollector {
  public:
    explicit DependencyCollector(const Policy& policy) : root_(policy.root) {}

    void add(const ApprovedProgram& program) {
        const fs::path target = resolved(program.file);
        add_search_folder(program.file.parent_path());
        add_readable(program.file.parent_path());
        add_readable(target.parent_path());
        for (const std::string& argument : program.prefix_arguments)
            add_package(argument);
        add_package(target);
        add_versions(target);
        add_python(target.parent_path().parent_path());
    }
    Dependencies result() { return std::move(dependencies_); }

  private:
    void add_readable(const fs::path& path) {
        const bool is_visible = path.empty() || base::is_inside(path, "/usr") || base::is_inside(path, root_);
        if (!is_visible && std::ranges::find(dependencies_.readable, path) == dependencies_.readable.end())
            dependencies_.readable.push_back(path);
    }
    void add_search_folder(const fs::path& folder) {
        if (folder.native().find(':') != std::string::npos) throw Failure{"Invalid program path"};
        if (std::ranges::find(dependencies_.search_path, folder) == dependencies_.search_path.end())
            dependencies_.search_path.push_back(folder);
    }
    void add_package(const fs::path& script) {
        const fs::path package = package_of(script);
        if (package.empty()) return;
        add_readable(package);
        if (const auto node = find_program("node")) {
            add_search_folder(node->parent_path());
            add_readable(node->parent_path());
            add_readable(resolved(*node).parent_path());
        }
    }
    // Launchers that select an installed version keep the versions in another folder.
    void add_versions(const fs::path& target) {
        if (target.filename() == "rustup") {
            const fs::path home = platform::user_environment_variable("RUSTUP_HOME")
                                      .value_or(platform::home_folder() / ".rustup");
            add_readable(home);
            dependencies_.variables["RUSTUP_HOME"] = home.string();
        }
        if (const fs::path home = find_parent_named(target, ".pyenv"); !home.empty()) {
            add_readable(home);
            dependencies_.variables["PYENV_ROOT"] = home.string();
        }
    }

    // Adds the virtual environment with its packages, and the Python installation for which it was created.
    // The path to that may be a symlink, so the target is added, too.
    void add_python(const fs::path& environment) {
        const std::string settings = read_settings(environment / "pyvenv.cfg");
        if (settings.empty()) return;
        add_readable(environment);
        for (const std::string_view line : base::lines(settings)) {
            const std::size_t sign = line.find('=');
            if (sign == line.npos || base::trim(line.substr(0, sign)) != "home") continue;
            const fs::path programs = base::trim(line.substr(sign + 1));
            if (programs != "/bin") add_readable(programs.parent_path());
            add_readable(resolved(programs).parent_path());
        }
    }

    const fs::path root_;
    Dependencies dependencies_;
};

bool exposes_private_files(const fs::path& folder, const Policy& policy) {
    if (!folder.has_relative_path() || base::is_inside(policy.home, folder)) return true;
    if (base::is_inside(policy.root, folder) && policy.root != folder) return true;
    const fs::path home = platform::home_folder();
    const fs::path private_folders[] = {home, platform::data_folder(),
                                        platform::environment("XDG_CONFIG_HOME").value_or(home / ".config"),
                                        platform::environment("XDG_CACHE_HOME").value_or(home / ".cache")};
    return std::ranges::any_of(private_folders, [&](const fs::path& one) { return resolved(one) == folder; });
}

}  // namespace

ApprovedProgram find_approved(const std::string& name) {
    auto found = find_program(name);
    if (!found && name == "python") found = find_program("python3");
    if (name == "npm" || name == "npx") {
        const auto node = find_program("node");
        if (!node) throw Failure{"Node.js was not found"};
        if (!found) throw Failure{"The approved program " + name + " was not found"};
        // Through its link, npm would look for its script next to the link.
        const fs::path script = real_path(*found);
        if (script.extension() == ".js") return {*node, {script.string()}};
    }
    if (!found) throw Failure{"The approved program " + name + " was not found"};
    return {*found, {}};
}

Dependencies find_dependencies(const Policy& policy) {
    DependencyCollector collector{policy};
    for (const auto& [name, program] : policy.programs)
        collector.add(program);
    return collector.result();
}

void check_program_locations(const Policy& policy) {
    for (const fs::path& folder : find_dependencies(policy).readable) {
        if (exposes_private_files(folder, policy))
            throw Failure{
                "Install approved programs in their own program directory; a drive, profile or parent "
                "project "
                "directory cannot receive a runtime read grant"};
    }
}

}  // namespace programs
