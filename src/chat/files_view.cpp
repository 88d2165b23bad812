#include "chat/files_view.h"

#include <algorithm>
#include <fmt/core.h>
#include <set>

#include "attachments/folder_scan.h"
#include "attachments/store.h"
#include "base/accents.h"
#include "base/displayed_path.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "chat/folder_items.h"
#include "chat/open_files.h"
#include "chat/project_folders.h"
#include "pictures/convert.h"
#include "store/chats/conversations.h"
#include "store/project_slug.h"
#include "store/records.h"

namespace chat {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

struct ChatFiles {
    std::string id;
    std::string title;
    fs::path folder;
};

// The folders that contain a project's files.
struct ProjectFiles {
    std::string project;  // empty: files without a project
    std::string name;
    fs::path folder;
    fs::path work_folder;     // where agents work for it; empty if that is `folder` or missing
    bool has_chosen = false;  // whether the user has chosen `work_folder`
    std::vector<ChatFiles> chats;
};

fs::path chat_files_folder(const store::Profile& profile) {
    return profile.folder / "attachments" / "conversations";
}

fs::path common_folder(Connection& db) {
    const Record setting = store::load_record(db, Table::settings, "workspace-folder");
    return setting ? base::text(*setting, "path") : std::string_view{};
}

fs::path chosen_folder(const Json& project) {
    return base::trim(base::text(project, "folder"));
}

fs::path work_folder_of(const Json& project, const fs::path& common) {
    if (common.empty() || !chosen_folder(project).empty()) return {};
    try {
        return common / store::saved_work_slug(project);
    } catch (const Failure&) {
        return {};
    }
}

using Projects = std::set<std::string, std::less<>>;

void add_chats(std::vector<ProjectFiles>& all_project_files, const Projects& projects, const fs::path& folder,
               const store::RowList<store::Conversation>& conversations) {
    std::set<std::string> present;
    for (const fs::path& entry : base::entries_of(folder))
        present.insert(entry.filename());
    for (const auto& chat : conversations) {
        if (chat->is_hidden || !present.contains(chat->id)) continue;
        const std::string_view named = base::text(*chat->organization, "projectId");
        const std::string_view project = projects.contains(named) ? named : std::string_view{};
        const auto project_files = std::ranges::find(all_project_files, project, &ProjectFiles::project);
        if (project_files == all_project_files.end()) continue;
        const std::string_view title = store::shown_title(*chat->header, *chat->organization, "");
        project_files->chats.push_back({chat->id, std::string{title}, folder / chat->id});
    }
}

// Returns one project, or all of them followed by the files without a project.
std::vector<ProjectFiles> load_project_files(const store::Profile& profile,
                                             const std::optional<std::string>& only) {
    std::vector<ProjectFiles> all_project_files;
    Projects known;
    std::shared_ptr<const store::RowList<store::Conversation>> conversations;
    {
        const auto db = profile.workspace.lock();
        const fs::path root = files_root(*db);
        const fs::path common = common_folder(*db);
        std::vector<Record> projects = store::load_records(*db, Table::projects);
        for (const Record& project : projects)
            known.emplace(base::text(*project, "id"));
        if (only) std::erase_if(projects, [&](const Record& project) { return (*project)["id"] != *only; });
        const auto names = assign_folder_names(*db, projects);
        for (const Record& project : projects) {
            const std::string id = (*project)["id"];
            all_project_files.push_back({id, std::string{base::text(*project, "name")}, root / names.at(id),
                                         work_folder_of(*project, common)});
            // The overview reads every folder, so it omits those that the user has chosen: they may be huge.
            const fs::path chosen = only ? chosen_folder(*project) : fs::path{};
            if (chosen.empty()) continue;
            all_project_files.back().work_folder = chosen;
            all_project_files.back().has_chosen = true;
        }
        if (!only || only->empty())
            all_project_files.push_back(
                {"", other_files, root / other_files, work_folder_of({{"id", ""}}, common)});
        conversations = store::readable_conversations(*db).conversations;
    }
    if (all_project_files.empty()) throw Failure{"Project not found"};
    for (ProjectFiles& project_files : all_project_files) {
        if (project_files.work_folder == project_files.folder) project_files.work_folder.clear();
    }
    add_chats(all_project_files, known, chat_files_folder(profile), *conversations);
    return all_project_files;
}

// Appends `subfolder`, but adds no separator if that is empty.
fs::path join_path(const fs::path& folder, const fs::path& subfolder) {
    return subfolder.empty() ? folder : folder / subfolder;
}

// Visits a folder and everything below it. `visit` gets the path relative to the top and the items there, can
// remove subfolders that it doesn't need, and returns whether to continue.
template <class Visit>
void walk(const fs::path& top, Visit&& visit) {
    std::vector<fs::path> waiting = {{}};
    while (!waiting.empty()) {
        const fs::path subfolder = std::move(waiting.back());
        waiting.pop_back();
        std::vector<FolderItem> items = read_folder(top / subfolder);
        if (!visit(subfolder, items)) return;
        for (const FolderItem& item : items) {
            if (item.is_folder) waiting.push_back(subfolder / item.name);
        }
    }
}

// Overview of all projects

void add_entries(Json& files, const fs::path& top, const Json& source) {
    constexpr std::size_t max_count = 400;
    walk(top, [&](const fs::path& subfolder, const std::vector<FolderItem>& items) {
        for (const FolderItem& item : items) {
            if (files.size() == max_count) return false;
            if (item.is_folder) continue;
            Json file = source;
            file.update({{"folder", subfolder.string()},
                         {"name", item.name},
                         {"path", (top / subfolder / item.name).string()},
                         {"size", item.bytes},
                         {"modified", item.modified_at}});
            files.push_back(std::move(file));
        }
        return true;
    });
}

Json list_all(const store::Profile& profile) {
    Json projects = Json::array();
    for (const ProjectFiles& project_files : load_project_files(profile, std::nullopt)) {
        Json files = Json::array();
        add_entries(files, project_files.folder, {{"source", "folder"}});
        if (!project_files.work_folder.empty())
            add_entries(files, project_files.work_folder, {{"source", "folder"}});
        for (const ChatFiles& chat : project_files.chats)
            add_entries(files, chat.folder,
                        {{"source", "chat"}, {"conversationId", chat.id}, {"conversationTitle", chat.title}});
        projects.push_back({{"projectId", project_files.project},
                            {"name", project_files.name},
                            {"folder", project_files.folder.string()},
                            {"files", std::move(files)}});
    }
    return {{"root", files_root(*profile.workspace.lock()).string()}, {"projects", std::move(projects)}};
}

// Contents of one folder

bool is_hidden(const FolderItem& item) {
    return item.name.starts_with('.');
}

// Values of `place`. With a path relative to its top, a place identifies a folder of the project.
constexpr const char* whole_place = "all";    // own_place and work_place in one list
constexpr const char* own_place = "own";      // the project's folder among Tavrel's files
constexpr const char* work_place = "work";    // the folder in which agents work
constexpr const char* chats_place = "chats";  // files sent with messages, by the id of the chat

Json folder_to_json(const char* place, const fs::path& subfolder, const fs::path& path,
                    std::vector<FolderItem>& items, std::string_view chat = {}) {
    sort_by_name(items);
    return {{"place", place},
            {"folder", subfolder.string()},
            {"path", path.string()},
            {"items", serialize_items(items)},
            {"title", chat}};
}

// Returns the folder at the relative path `subfolder`. Fails if it leads out of `top`.
fs::path folder_in(const fs::path& top, std::string_view subfolder) {
    if (subfolder.empty()) return top;
    return base::or_fail("The file no longer exists", [&] {
        fs::path folder = base::find_displayed_path(top / subfolder);
        if (!base::is_inside(folder, fs::canonical(top))) throw Failure{"Outside"};
        return folder;
    });
}

bool has_entries(const fs::path& folder) {
    std::error_code error;
    return !folder.empty() && !fs::is_empty(folder, error) && !error;
}

Json list_folder(const store::Profile& profile, const ProjectFiles& project_files, const Json& payload) {
    const std::string_view place = base::text(payload, "place");
    const std::string_view subfolder = base::text(payload, "folder");
    Json folders = Json::array();
    const auto add = [&](const char* name, const fs::path& relative_path, const fs::path& folder,
                         std::string_view chat = {}) {
        std::vector<FolderItem> items = read_folder(folder);
        std::erase_if(items, is_hidden);
        folders.push_back(folder_to_json(name, relative_path, folder, items, chat));
    };
    if (place == chats_place && subfolder.empty()) {
        for (const ChatFiles& chat : project_files.chats)
            add(chats_place, chat.id, chat.folder, chat.title);
    } else if (place == chats_place) {
        add(chats_place, subfolder, folder_in(chat_files_folder(profile), subfolder));
    } else if (place == work_place) {
        add(work_place, subfolder, folder_in(project_files.work_folder, subfolder));
    } else if (place == whole_place) {
        // The folder that the user regards as the project's comes first.
        if (project_files.has_chosen && !project_files.work_folder.empty())
            add(work_place, {}, project_files.work_folder);
        add(own_place, {}, project_files.folder);
        if (!project_files.has_chosen && has_entries(project_files.work_folder))
            add(work_place, {}, project_files.work_folder);
    } else {
        add(own_place, subfolder, folder_in(project_files.folder, subfolder));
    }
    std::error_code error;
    return {{"folders", std::move(folders)},
            {"gone", project_files.has_chosen && !project_files.work_folder.empty() &&
                         !fs::is_directory(project_files.work_folder, error)},
            {"chats", std::ranges::any_of(project_files.chats, has_entries, &ChatFiles::folder)}};
}

// Search by file name

class FileSearch {
  public:
    explicit FileSearch(std::string_view name)
        : name_(base::normalize_for_search(base::collapse_spaces(name))) {
        words_ = base::words(name_);
    }
    void search_folder(const char* place, const fs::path& top, const fs::path& relative_path = {},
                       std::string_view chat = {}) {
        if (top.empty()) return;
        walk(top, [&](const fs::path& subfolder, std::vector<FolderItem>& items) {
            std::erase_if(items, [](const FolderItem& item) {
                return is_hidden(item) || (item.is_folder && attachments::is_unlisted(item.name));
            });
            std::vector<FolderItem> matching;
            std::ranges::copy_if(items, std::back_inserter(matching),
                                 [&](const FolderItem& item) { return matches(item.name); });
            scanned_ += items.size();
            found_ += matching.size();
            if (!matching.empty())
                folders_.push_back(folder_to_json(place, join_path(relative_path, subfolder),
                                                  join_path(top, subfolder), matching, chat));
            return found_ < max_found && scanned_ < max_scanned;
        });
    }
    Json result() && {
        return {{"folders", std::move(folders_)}, {"more", found_ >= max_found || scanned_ >= max_scanned}};
    }

  private:
    static constexpr std::size_t max_found = 1000;
    static constexpr std::size_t max_scanned = 500'000;
    bool matches(const std::string& name) const {
        const std::string text = base::normalize_for_search(name);
        return std::ranges::all_of(words_,
                                   [&](std::string_view word) { return text.find(word) != text.npos; });
    }
    std::string name_;
    std::vector<std::string_view> words_;
    Json folders_ = Json::array();
    std::size_t found_ = 0;
    std::size_t scanned_ = 0;
};

Json find_files(const ProjectFiles& project_files, std::string_view name) {
    FileSearch search{name};
    search.search_folder(own_place, project_files.folder);
    search.search_folder(work_place, project_files.work_folder);
    for (const ChatFiles& chat : project_files.chats)
        search.search_folder(chats_place, chat.folder, chat.id, chat.title);
    return std::move(search).result();
}

// Adding files

fs::path copy_into(const fs::path& folder, const fs::path& source) {
    while (true) {
        const fs::path target = attachments::free_path(folder, source.filename());
        std::error_code error;
        try {
            const fs::path file = fs::canonical(source);
            base::copy_file(file, target, std::numeric_limits<std::int64_t>::max());
            fs::permissions(target, fs::status(file).permissions() | fs::perms::owner_write, error);
            return target;
        } catch (const std::exception&) {
            if (fs::exists(fs::symlink_status(target, error))) continue;  // the name has just been taken
            throw Failure{base::valid_utf8(source.filename().native()) + " could not be copied"};
        }
    }
}

fs::path ensure_project_folder(const store::Profile& profile, const Json& payload) {
    fs::path folder = project_folder(*profile.workspace.lock(), base::text(payload, "projectId"));
    base::or_fail("The project folder could not be created", [&] { fs::create_directories(folder); });
    return folder;
}

// Returns the folder for added files: the one that is shown or, at the top, the one that the user has chosen
// for the project.
fs::path target_folder(const store::Profile& profile, const Json& payload) {
    const std::string_view subfolder = base::text(payload, "folder");
    const std::string_view place = base::text(payload, "place");
    if (place != work_place && place != whole_place)
        return folder_in(ensure_project_folder(profile, payload), subfolder);
    const ProjectFiles project_files =
        load_project_files(profile, std::string{base::text(payload, "projectId")}).front();
    if (project_files.work_folder.empty() || (place == whole_place && !project_files.has_chosen))
        return folder_in(ensure_project_folder(profile, payload), subfolder);
    std::error_code error;
    if (!fs::is_directory(project_files.work_folder, error)) throw Failure{"The project has no folder yet"};
    return folder_in(project_files.work_folder, subfolder);
}

// Opening files

// Returns the path with all links resolved. Fails unless the file is in one of Tavrel's folders or, with a
// `projectId`, in the folder that was chosen for the project.
fs::path resolve_own_file(const store::Profile& profile, const Json& payload) {
    const fs::path path = base::or_fail(
        "The file no longer exists", [&] { return base::find_displayed_path(base::text(payload, "path")); });
    std::vector<fs::path> allowed_folders = {chat_files_folder(profile)};
    {
        const auto db = profile.workspace.lock();
        allowed_folders.push_back(files_root(*db));
        allowed_folders.push_back(common_folder(*db));
        const std::string_view id = base::text(payload, "projectId");
        const Record project = id.empty() ? nullptr : store::load_record(*db, Table::projects, id);
        if (project) allowed_folders.push_back(chosen_folder(*project));
    }
    for (const fs::path& place : allowed_folders) {
        std::error_code error;
        const fs::path folder = fs::canonical(place, error);
        if (!error && base::is_inside(path, folder)) return path;
    }
    throw Failure{"Only Tavrel's own files can be opened here"};
}

void reveal(const store::Profile& profile, const fs::path& path) {
    if (!profile.desktop.reveal(path)) throw Failure{"The folder could not be opened"};
}

}  // namespace

Json list_files(const store::Profile& profile, const Json& payload) {
    const std::optional<std::string> project = base::optional_text(payload, "projectId");
    if (!project) return list_all(profile);
    const ProjectFiles project_files = load_project_files(profile, project).front();
    const std::string_view name = base::text(payload, "find");
    return base::trim(name).empty() ? list_folder(profile, project_files, payload)
                                    : find_files(project_files, name);
}

Json add_files(const store::Profile& profile, const Json& payload) {
    constexpr std::size_t max_count = 50;
    const fs::path folder = target_folder(profile, payload);
    std::vector<std::string> sources = base::texts(payload, "paths");
    sources.resize(std::min(sources.size(), max_count));
    Json copies = Json::array();
    for (const std::string& source : sources) {
        std::error_code error;
        if (fs::is_regular_file(source, error)) copies.push_back(copy_into(folder, source).string());
    }
    return copies;
}

Json open_file(const store::Profile& profile, const Json& payload) {
    const fs::path path = resolve_own_file(profile, payload);
    if (may_start_program(path)) {
        reveal(profile, path);
        return {{"shown", true}};
    }
    if (!profile.desktop.open(path.string())) throw Failure{"The file could not be opened"};
    return true;
}

Json show_file(const store::Profile& profile, const Json& payload) {
    reveal(profile, resolve_own_file(profile, payload));
    return true;
}

Json preview_file(const store::Profile& profile, const Json& payload) {
    constexpr int longest_side = 400;
    const auto jpeg = pictures::convert_to_jpeg(resolve_own_file(profile, payload), longest_side);
    return jpeg ? Json(base::base64(*jpeg)) : Json();
}

Json open_project_folder(const store::Profile& profile, const Json& payload) {
    const std::string folder = ensure_project_folder(profile, payload).string();
    if (!profile.desktop.open(folder)) throw Failure{"The folder could not be opened"};
    return {{"folder", folder}};
}

}  // namespace chat
