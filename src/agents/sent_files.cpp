#include "agents/sent_files.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include "attachments/store.h"
#include "base/failure.h"
#include "base/files.h"
#include "platform/program_home.h"
#include "store/task_members.h"
#include "tools/source/deny_rules.h"
#include "tools/source/sensitive.h"

namespace agents {

namespace fs = std::filesystem;

namespace {

// Whether the file is inside the folder. False for an empty or relative folder, which would refer to the
// current folder of the app.
bool is_in_folder(const fs::path& file, const fs::path& folder) {
    std::error_code error;
    const fs::path resolved = folder.is_absolute() ? fs::canonical(folder, error) : fs::path{};
    return !resolved.empty() && !error && base::is_inside(file, resolved);
}

// Returns the resolved path, an empty one if there is no such file. Agents are asked for the full path, but
// some give one relative to their work folder.
fs::path resolve_path(const Json& task, const fs::path& path) {
    for (const char* const folder : {store::task::work_copy, store::task::work_folder}) {
        const fs::path full_path = fs::path{base::text(task, folder)} / path;
        std::error_code error;
        const fs::path file = full_path.is_absolute() ? fs::canonical(full_path, error) : fs::path{};
        if (!file.empty() && !error) return file;
    }
    return {};
}

// Whether the user's settings hide the file from agents. Attached files are never hidden, because the user
// meant them for agents.
bool is_denied(const Json& task, const fs::path& file) {
    const fs::path folder = base::text(task, store::task::work_folder);
    for (const fs::path& root : {fs::path{base::text(task, store::task::work_copy)}, folder})
        if (is_in_folder(file, root))
            return source::DeniedFiles{platform::claude_home.folder(), {root, folder}}.has(
                file.lexically_relative(fs::canonical(root)));
    return false;
}

}  // namespace

fs::path check_sent_file(const fs::path& profile, const Json& task, std::string_view path) {
    const fs::path file = resolve_path(task, path);
    if (file.empty()) throw Failure{fmt::format("File {} not found", path)};

    const std::string_view chat = base::text(task, "conversationId");
    for (const fs::path& root :
         {fs::path{base::text(task, store::task::work_copy)},
          fs::path{base::text(task, store::task::work_folder)},
          chat.empty() ? fs::path{} : attachments::conversation_folder(profile, chat)}) {
        if (!is_in_folder(file, root)) continue;
        if (source::is_sensitive(file.lexically_relative(fs::canonical(root))) || is_denied(task, file))
            throw Failure{"Credentials cannot be sent between agents"};
        struct stat status {};
        // Another hard link of the file may be anywhere.
        if (::lstat(file.c_str(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_nlink > 1)
            throw Failure{"This file cannot be sent between agents"};
        return file;
    }
    throw Failure{fmt::format("{} is outside the agent's work folder", path)};
}

}  // namespace agents
