#include "providers/attached_files.h"

#include <algorithm>
#include <fmt/core.h>

#include "attachments/prompt_section.h"
#include "attachments/store.h"
#include "attachments/text.h"

namespace providers {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_listed = 21;  // one more than the prompt names

struct AttachedFiles {
    fs::path folder;
    std::vector<attachments::ListedFile> files;
    std::string_view header = "The user attached files to this conversation";
    std::string note;
    bool is_new = false;  // attached to the current message
};

// Returns the files and folders attached to the current message, relative to `folder`.
std::vector<fs::path> new_paths(const Json& task, const fs::path& folder) {
    std::vector<fs::path> paths;
    for (const Json& attachment : base::array(task, "attachments")) {
        const fs::path path = fs::path{base::text(attachment, "path")}.lexically_relative(folder);
        if (!path.empty() && path != "." && *path.begin() != "..") paths.push_back(path);
    }
    return paths;
}

bool is_among(const fs::path& file, const std::vector<fs::path>& paths) {
    return std::ranges::any_of(paths, [&](const fs::path& path) {
        return std::mismatch(path.begin(), path.end(), file.begin(), file.end()).first == path.end();
    });
}

// Whether the file is a copy of one of the message's pictures. These are stored elsewhere, and again among
// the chat's files for the agent's tools.
bool is_picture_of(const Json& task, const fs::path& file) {
    return std::ranges::any_of(base::array(task, "attachments"), [&](const Json& attachment) {
        return !attachment.contains("kind") && file == base::text(attachment, "name");
    });
}

// Returns the files of the current message, if it has any, and only the number of older ones. Otherwise
// returns all files of the chat.
AttachedFiles find_attached_files(const AgentRun& agent) {
    const Json& task = agent.task();
    const std::string conversation{base::text(task, "filesConversation", base::text(task, "conversationId"))};
    if (!agent.purpose.has_tools || conversation.empty()) return {};
    AttachedFiles attached{attachments::conversation_folder(agent.profile_folder(), conversation)};
    attachments::list_files(attached.folder, "", attached.files, max_listed);
    const std::vector<fs::path> paths = new_paths(task, attached.folder);
    if (attached.files.empty() || paths.empty()) return attached;

    const auto older = std::ranges::count_if(attached.files, [&](const attachments::ListedFile& file) {
        return !is_among(file.path, paths) && !is_picture_of(task, file.path);
    });
    if (older > 0) {
        attached.note = fmt::format(
            " Answer about these files only. The chat also has {}{} older attached file(s) (list_attachments "
            "shows all of them); read those only when the user asks about them.",
            attached.files.size() == max_listed ? "at least " : "", older);
    }
    attached.header = "The user attached to the latest message";
    attached.is_new = true;
    attached.files.clear();
    for (const fs::path& path : paths)
        attachments::list_files(attached.folder, path, attached.files, max_listed);
    return attached;
}

}  // namespace

std::string describe_attached_files(const AgentRun& agent) {
    const AttachedFiles attached = find_attached_files(agent);
    if (agent.session.resumes() && !attached.is_new) return {};
    const bool has_commands = may_leave_its_folder(agent.rights) && agent.program.method.files;
    return attachments::prompt_section(
        attached.folder, attached.files, attached.header, attached.note, has_commands,
        attachments::legacy_text_language(base::text(agent.task(), "language", "en")));
}

fs::path attached_files_folder(const AgentRun& agent) {
    const AttachedFiles attached = find_attached_files(agent);
    return attached.files.empty() ? fs::path{} : attached.folder;
}

}  // namespace providers
