#include "chat/files_view.h"

#include <algorithm>
#include <fmt/core.h>
#include <set>

#include "attachments/folder_scan.h"
#include "attachments/store.h"
#include "base/accents.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/told_paths.h"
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
struct Group {
    std::string project;  // empty: files without a project
    std::string name;
    fs::path folder;
    fs::path work_folder;     // where agents work for it; empty if that is `folder` or missing
    bool has_chosen = false;  // whether the user has chosen `work_folder`
    std::vector<ChatFiles> chats;
};

fs::path chat_files(const store::Profile& profile) {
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

void add_chats(std::vector<Group>& groups, const Projects& projects, const fs::path& folder,
               const store::RowList<store::Conversation>& conversations) {
    std::set<std::string> present;
    for (const fs::path& entry : base::entries_of(folder))
        present.insert(entry.filename());
    for (const auto& chat : conversations) {
        if (chat->is_hidden || !present.contains(chat->id)) continue;
        const std::string_view named = base::text(*chat->organization, "projectId");
        const std::string_view project = projects.contains(named) ? named : std::string_view{};
        const auto group = std::ranges::find(groups, project, &Group::project);
        if (group == groups.end()) continue;
        const std::string_view title = store::shown_title(*chat->header, *chat->organization, "");
        group->chats.push_back({chat->id, std::string{title}, folder / chat->id});
    }
}

// Returns one project, or all of them followed by the files without a project.
std::vector<Group> read_groups(const store::Profile& profile, const std::optional<std::string>& only) {
    std::vector<Group> groups;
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
        const auto names = name_folders(*db, projects);
        for (const Record& project : projects) {
            const std::string id = (*project)["id"];
            groups.push_back({id, std::string{base::text(*project, "name")}, root / names.at(id),
                              work_folder_of(*project, common)});
            // The overview reads every folder, so it omits those that the user has chosen: they may be huge.
            const fs::path chosen = only ? chosen_folder(*project) : fs::path{};
            if (chosen.empty()) continue;
            groups.back().work_folder = chosen;
            groups.back().has_chosen = true;
        }
        if (!only || only->empty())
            groups.push_back({"", other_files, root / other_files, work_folder_of({{"id", ""}}, common)});
        conversations = store::readable_conversations(*db).conversations;
    }
    if (groups.empty()) throw Failure{"Project not found"};
    for (Group& group : groups) {
        if (group.work_folder == group.folder) group.work_folder.clear();
    }
    add_chats(groups, known, chat_files(profile), *conversations);
    return groups;
}

// Appends `below`, but adds no separator if that is empty.
fs::path joined(const fs::path& folder, const fs::path& below) {
    return below.empty() ? folder : folder / below;
}

// Visits a folder and everything below it. `visit` gets the path relative to the top and the items there, can
// remove subfolders that it doesn't need, and returns whether to continue.
template <class Visit>
void walk(const fs::path& top, Visit&& visit) {
    std::vector<fs::path> waiting = {{}};
    while (!waiting.empty()) {
        const fs::path below = std::move(waiting.back());
        waiting.pop_back();
        std::vector<Item> items = read_folder(top / below);
        if (!visit(below, items)) return;
        for (const Item& item : items) {
            if (item.is_folder) waiting.push_back(below / item.name);
        }
    }
}

// Overview of all projects

void add_entries(Json& files, const fs::path& top, const Json& source) {
    constexpr std::size_t most = 400;
    walk(top, [&](const fs::path& below, const std::vector<Item>& items) {
        for (const Item& item : items) {
            if (files.size() == most) return false;
            if (item.is_folder) continue;
            Json file = source;
            file.update({{"folder", below.string()},
                         {"name", item.name},
                         {"path", (top / below / item.name).string()},
                         {"size", item.bytes},
                         {"modified", item.changed}});
            files.push_back(std::move(file));
        }
        return true;
    });
}

Json list_all(const store::Profile& profile) {
    Json projects = Json::array();
    for (const Group& group : read_groups(profile, std::nullopt)) {
        Json files = Json::array();
        add_entries(files, group.folder, {{"source", "folder"}});
        if (!group.work_folder.empty()) add_entries(files, group.work_folder, {{"source", "folder"}});
        for (const ChatFiles& chat : group.chats)
            add_entries(files, chat.folder,
                        {{"source", "chat"}, {"conversationId", chat.id}, {"conversationTitle", chat.title}});
        projects.push_back({{"projectId", group.project},
                            {"name", group.name},
                            {"folder", group.folder.string()},
                            {"files", std::move(files)}});
    }
    return {{"root", files_root(*profile.workspace.lock()).string()}, {"projects", std::move(projects)}};
}

// Contents of one folder

bool is_hidden(const Item& item) {
    return item.name.starts_with('.');
}

// Values of `place`. With a path relative to its top, a place identifies a folder of the project.
constexpr const char* whole_place = "all";  // the top of the next two together
constexpr const char* own_place = "own";
constexpr const char* work_place = "work";    // where agents work
constexpr const char* chats_place = "chats";  // files sent with messages, by the id of the chat

Json folder_row(const char* place, const fs::path& below, const fs::path& path, std::vector<Item>& items,
                std::string_view chat = {}) {
    sort_by_name(items);
    return {{"place", place},
            {"folder", below.string()},
            {"path", path.string()},
            {"items", write_items(items)},
            {"title", chat}};
}

// Returns the folder at the relative path `below`. Fails if it leads out of `top`.
fs::path folder_in(const fs::path& top, std::string_view below) {
    if (below.empty()) return top;
    return base::or_say("The file no longer exists", [&] {
        fs::path folder = base::find_told(top / below);
        if (!base::is_inside(folder, fs::canonical(top))) throw Failure{"Outside"};
        return folder;
    });
}

bool has_entries(const fs::path& folder) {
    std::error_code error;
    return !folder.empty() && !fs::is_empty(folder, error) && !error;
}

Json list_folder(const store::Profile& profile, const Group& group, const Json& payload) {
    const std::string_view place = base::text(payload, "place");
    const std::string_view below = base::text(payload, "folder");
    Json folders = Json::array();
    const auto add = [&](const char* name, const fs::path& way, const fs::path& folder,
                         std::string_view chat = {}) {
        std::vector<Item> items = read_folder(folder);
        std::erase_if(items, is_hidden);
        folders.push_back(folder_row(name, way, folder, items, chat));
    };
    if (place == chats_place && below.empty()) {
        for (const ChatFiles& chat : group.chats)
            add(chats_place, chat.id, chat.folder, chat.title);
    } else if (place == chats_place) {
        add(chats_place, below, folder_in(chat_files(profile), below));
    } else if (place == work_place) {
        add(work_place, below, folder_in(group.work_folder, below));
    } else if (place == whole_place) {
        // The folder that the user regards as the project's comes first.
        if (group.has_chosen && !group.work_folder.empty()) add(work_place, {}, group.work_folder);
        add(own_place, {}, group.folder);
        if (!group.has_chosen && has_entries(group.work_folder)) add(work_place, {}, group.work_folder);
    } else {
        add(own_place, below, folder_in(group.folder, below));
    }
    std::error_code error;
    return {{"folders", std::move(folders)},
            {"gone",
             group.has_chosen && !group.work_folder.empty() && !fs::is_directory(group.work_folder, error)},
            {"chats", std::ranges::any_of(group.chats, has_entries, &ChatFiles::folder)}};
}

// Search by file name

class Finder {
  public:
    explicit Finder(std::string_view name) : name_(base::as_searched(base::collapse(name))) {
        words_ = base::words(name_);
    }
    void look_into(const char* place, const fs::path& top, const fs::path& way = {},
                   std::string_view chat = {}) {
        if (top.empty()) return;
        walk(top, [&](const fs::path& below, std::vector<Item>& items) {
            std::erase_if(items, [](const Item& item) {
                return is_hidden(item) || (item.is_folder && attachments::is_unlisted(item.name));
            });
            std::vector<Item> fitting;
            std::ranges::copy_if(items, std::back_inserter(fitting),
                                 [&](const Item& item) { return fits(item.name); });
            seen_ += items.size();
            found_ += fitting.size();
            if (!fitting.empty())
                folders_.push_back(folder_row(place, joined(way, below), joined(top, below), fitting, chat));
            return found_ < most_found && seen_ < most_seen;
        });
    }
    Json result() && {
        return {{"folders", std::move(folders_)}, {"more", found_ >= most_found || seen_ >= most_seen}};
    }

  private:
    static constexpr std::size_t most_found = 1000;
    static constexpr std::size_t most_seen = 500'000;
    bool fits(const std::string& name) const {
        const std::string text = base::as_searched(name);
        return std::ranges::all_of(words_,
                                   [&](std::string_view word) { return text.find(word) != text.npos; });
    }
    std::string name_;
    std::vector<std::string_view> words_;
    Json folders_ = Json::array();
    std::size_t found_ = 0;
    std::size_t seen_ = 0;
};

Json find_files(const Group& group, std::string_view name) {
    Finder finder{name};
    finder.look_into(own_place, group.folder);
    finder.look_into(work_place, group.work_folder);
    for (const ChatFiles& chat : group.chats)
        finder.look_into(chats_place, chat.folder, chat.id, chat.title);
    return std::move(finder).result();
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

fs::path made_folder(const store::Profile& profile, const Json& payload) {
    fs::path folder = project_folder(*profile.workspace.lock(), base::text(payload, "projectId"));
    base::or_say("The project folder could not be created", [&] { fs::create_directories(folder); });
    return folder;
}

// Returns the folder for added files: the one that is shown or, at the top, the one that the user has chosen
// for the project.
fs::path folder_to_fill(const store::Profile& profile, const Json& payload) {
    const std::string_view below = base::text(payload, "folder");
    const std::string_view place = base::text(payload, "place");
    if (place != work_place && place != whole_place) return folder_in(made_folder(profile, payload), below);
    const Group group = read_groups(profile, std::string{base::text(payload, "projectId")}).front();
    if (group.work_folder.empty() || (place == whole_place && !group.has_chosen))
        return folder_in(made_folder(profile, payload), below);
    std::error_code error;
    if (!fs::is_directory(group.work_folder, error)) throw Failure{"The project has no folder yet"};
    return folder_in(group.work_folder, below);
}

// Opening files

// Returns the path with all links resolved. Fails unless the file is in one of Tavrel's folders or, with a
// `projectId`, in the folder that was chosen for the project.
fs::path own_file(const store::Profile& profile, const Json& payload) {
    const fs::path path = base::or_say("The file no longer exists",
                                       [&] { return base::find_told(base::text(payload, "path")); });
    std::vector<fs::path> places = {chat_files(profile)};
    {
        const auto db = profile.workspace.lock();
        places.push_back(files_root(*db));
        places.push_back(common_folder(*db));
        const std::string_view id = base::text(payload, "projectId");
        const Record project = id.empty() ? nullptr : store::load_record(*db, Table::projects, id);
        if (project) places.push_back(chosen_folder(*project));
    }
    for (const fs::path& place : places) {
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
    const Group group = read_groups(profile, project).front();
    const std::string_view name = base::text(payload, "find");
    return base::trim(name).empty() ? list_folder(profile, group, payload) : find_files(group, name);
}

Json add_files(const store::Profile& profile, const Json& payload) {
    constexpr std::size_t most = 50;
    const fs::path folder = folder_to_fill(profile, payload);
    std::vector<std::string> sources = base::texts(payload, "paths");
    sources.resize(std::min(sources.size(), most));
    Json copies = Json::array();
    for (const std::string& source : sources) {
        std::error_code error;
        if (fs::is_regular_file(source, error)) copies.push_back(copy_into(folder, source).string());
    }
    return copies;
}

Json open_file(const store::Profile& profile, const Json& payload) {
    const fs::path path = own_file(profile, payload);
    if (could_run(path)) {
        reveal(profile, path);
        return {{"shown", true}};
    }
    if (!profile.desktop.open(path.string())) throw Failure{"The file could not be opened"};
    return true;
}

Json show_file(const store::Profile& profile, const Json& payload) {
    reveal(profile, own_file(profile, payload));
    return true;
}

Json preview_file(const store::Profile& profile, const Json& payload) {
    constexpr int longest_side = 400;
    const auto jpeg = pictures::convert_to_jpeg(own_file(profile, payload), longest_side);
    return jpeg ? Json(base::base64(*jpeg)) : Json();
}

Json open_project_folder(const store::Profile& profile, const Json& payload) {
    const std::string folder = made_folder(profile, payload).string();
    if (!profile.desktop.open(folder)) throw Failure{"The folder could not be opened"};
    return {{"folder", folder}};
}

}  // namespace chat
