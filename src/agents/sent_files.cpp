#include "agents/sent_files.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include "attachments/store.h"
#include "base/failure.h"
#include "base/files.h"
#include "platform/program_home.h"
#include "store/task_members.h"
#include "tools/source/forbidden.h"
#include "tools/source/sensitive.h"

namespace agents {

namespace fs = std::filesystem;

namespace {

// Whether the file is inside the folder. False for an empty or relative folder, which would refer to the
// current folder of the app.
bool lies_in(const fs::path& file, const fs::path& folder) {
    std::error_code error;
    const fs::path resolved = folder.is_absolute() ? fs::canonical(folder, error) : fs::path{};
    return !resolved.empty() && !error && base::is_inside(file, resolved);
}

// Returns the resolved path, an empty one if there is no such file. Agents are asked for the full path, but
// some give one relative to their work folder.
fs::path find(const Json& task, const fs::path& path) {
    for (const char* const folder : {store::task::work_copy, store::task::work_folder}) {
        const fs::path whole = fs::path{base::text(task, folder)} / path;
        std::error_code error;
        const fs::path file = whole.is_absolute() ? fs::canonical(whole, error) : fs::path{};
        if (!file.empty() && !error) return file;
    }
    return {};
}

// Whether the user's settings hide the file from agents. Attached files are never hidden, because the user
// meant them for agents.
bool is_withheld(const Json& task, const fs::path& file) {
    const fs::path folder = base::text(task, store::task::work_folder);
    for (const fs::path& root : {fs::path{base::text(task, store::task::work_copy)}, folder})
        if (lies_in(file, root))
            return source::Forbidden{platform::claude_home.folder(), {root, folder}}.has(
                file.lexically_relative(fs::canonical(root)));
    return false;
}

}  // namespace

fs::path check_sent_file(const fs::path& profile, const Json& task, std::string_view path) {
    const fs::path file = find(task, path);
    if (file.empty()) throw Failure{fmt::format("File {} not found", path)};

    const std::string_view chat = base::text(task, "conversationId");
    for (const fs::path& root :
         {fs::path{base::text(task, store::task::work_copy)},
          fs::path{base::text(task, store::task::work_folder)},
          chat.empty() ? fs::path{} : attachments::conversation_folder(profile, chat)}) {
        if (!lies_in(file, root)) continue;
        if (source::is_sensitive(file.lexically_relative(fs::canonical(root))) || is_withheld(task, file))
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
