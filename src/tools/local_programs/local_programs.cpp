#include "tools/local_programs/local_programs.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/folders.h"
#include "platform/login_shell.h"

namespace local_programs {

namespace {

constexpr Entry entries[] = {
    {"python", "Python", "python.exe", "python3", "Python.Python.3.14", "https://www.python.org/downloads/"},
    {"blender", "Blender", "blender.exe", "blender", "BlenderFoundation.Blender",
     "https://www.blender.org/download/"},
    {"node", "Node.js LTS", "node.exe", "node", "OpenJS.NodeJS.LTS", "https://nodejs.org/en/download"},
    {"git", "Git", "git.exe", "git", "Git.Git", "https://git-scm.com/downloads"},
    {"gh", "GitHub CLI", "gh.exe", "gh", "GitHub.cli", "https://cli.github.com/"},
};

// Returns the search path with the usual folders added, because that of a desktop session is often short.
std::string search_path() {
    std::string path = platform::user_environment_variable("PATH").value_or("");
    for (const std::filesystem::path& folder : platform::installer_folders())
        path += ':' + folder.string();
    return path + ":/usr/local/bin:/usr/bin:/snap/bin";
}

}  // namespace

const Entry& find_entry(std::string_view id) {
    const Entry* const found = std::ranges::find(entries, id, &Entry::id);
    if (found == std::end(entries)) throw Failure{"Unsupported program"};
    return *found;
}

std::optional<std::filesystem::path> locate(const Entry& entry) {
    if (const auto found = platform::find_program(entry.file)) return found;
    return platform::find_program(entry.program, search_path());
}

Json inventory() {
    Json tools = Json::array();
    for (const Entry& entry : entries) {
        const auto path = locate(entry);
        tools.push_back({{"id", entry.id},
                         {"name", entry.name},
                         {"packageId", entry.package},
                         {"url", entry.page},
                         {"path", path ? Json(base::valid_utf8(path->string())) : Json()},
                         {"status", path ? "found" : "not-found"},
                         {"executionTested", false}});
    }
    return {{"checkedAt", base::now_seconds()},
            {"wingetAvailable", platform::find_program("winget.exe").has_value()},
            {"tools", std::move(tools)}};
}

}  // namespace local_programs
