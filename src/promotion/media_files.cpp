#include "promotion/media_files.h"

#include <algorithm>
#include <fcntl.h>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "pictures/convert.h"
#include "promotion/media_jobs.h"
#include "promotion/small_pictures.h"
#include "store/records.h"
#include "store/task_states.h"

namespace promotion {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

constexpr std::uint64_t max_file_bytes = 512 << 20;
constexpr std::size_t max_dropped_bytes = 16 << 20;
constexpr std::size_t max_files = 20;
constexpr std::string_view picture_types[] = {"jpg", "jpeg", "png", "webp"};
constexpr std::string_view video_types[] = {"mp4", "mov", "webm"};
constexpr std::string_view phone_types[] = {"heic", "heif", "avif"};  // no network accepts these

std::string lowercase_extension(const fs::path& file) {
    const std::string extension = file.extension();
    return extension.empty() ? "" : base::ascii_lower(extension.substr(1));
}

bool is_picture_type(std::string_view type) {
    return std::ranges::count(picture_types, type) > 0;
}

std::uint64_t checked_size(const fs::path& file) {
    // O_NONBLOCK, because opening a pipe without a writer would hang before its type is known.
    const base::Descriptor opened{::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    if (!opened) throw Failure{"Cannot read selected media"};
    struct stat status {};
    if (::fstat(opened.get(), &status) != 0 || !S_ISREG(status.st_mode))
        throw Failure{"Cannot inspect selected media"};
    const auto size = static_cast<std::uint64_t>(status.st_size);
    if (size == 0 || size > max_file_bytes)
        throw Failure{"Media file must be non-empty and no larger than 512 MB"};
    return size;
}

void copy_unchanged(const fs::path& file, const fs::path& copy, std::uint64_t size) {
    base::or_fail("Cannot copy selected media", [&] {
        base::copy_file(fs::canonical(file), copy, max_file_bytes);
        base::sync_file(copy);  // the original may be deleted afterwards
    });
    if (fs::file_size(copy) == size) return;
    base::remove_recursively(copy);
    throw Failure{"Media changed while it was being copied"};
}

// Returns the extension of a picture or video in lower case. Fails for other files.
std::string check_media_file_type(const fs::path& file) {
    if (!is_media(file)) throw Failure{"Choose a JPG, PNG, WebP, MP4, MOV or WebM file"};
    return lowercase_extension(file);
}

void check_chosen_file(const fs::path& file) {
    check_media_file_type(file);
    if (!file.is_absolute()) throw Failure{"Drop local files, not web addresses or relative paths"};
    struct stat status {};
    if (::stat(file.c_str(), &status) != 0)
        throw Failure{"Dropped file is unavailable; save the attachment locally first"};
    const auto size = static_cast<std::uint64_t>(status.st_size);
    if (!S_ISREG(status.st_mode) || size == 0 || size > max_file_bytes)
        throw Failure{"Media must be non-empty files no larger than 512 MB"};
}

void check_dropped_name(const std::string& name) {
    const auto is_unfit = [](char32_t c) {
        return c == '/' || c == ':' || c == '\\' || c < 0x20 || (c >= 0x7f && c <= 0x9f);
    };
    bool is_fit = !name.empty() && name.size() <= 240;
    for (std::string_view rest = name; is_fit && !rest.empty();)
        is_fit = !is_unfit(base::next_character(rest));
    if (!is_fit) throw Failure{"Invalid dropped file name"};
}

bool lists_id(const Json& record, const char* list, std::string_view id) {
    return std::ranges::any_of(base::array(record, list), [&](const Json& entry) { return entry == id; });
}

// Whether the post still needs the file. Posts refer to a copy by its file name, which is unique. Sent posts
// need only their text and address, and rejected ones are never sent.
bool needs_file(const Json& post, const fs::path& file) {
    const std::string_view status = base::text(post, "status");
    if (status == "sent" || status == "rejected") return false;
    return std::ranges::any_of(base::texts(post, "media"), [&](const std::string& media) {
        return fs::path{media}.filename() == file.filename();
    });
}

bool is_used(Connection& db, std::string_view id, const fs::path& file) {
    const auto posts = find_records(db, Table::attachments, {.id_prefix = "post-"});
    const auto jobs = working_media_jobs(db);
    const auto tasks = find_records(db, Table::tasks, {.statuses = store::blocking_task_states});
    return std::ranges::any_of(posts, [&](const Record& post) { return needs_file(*post, file); }) ||
           std::ranges::any_of(jobs, [&](const Record& job) { return lists_id(*job, "sources", id); }) ||
           std::ranges::any_of(tasks, [&](const Record& task) { return lists_id(*task, "mediaAssets", id); });
}

Record load_copy(Connection& db, std::string_view id) {
    Record copy = load_record_strict(db, Table::attachments, id);
    if (!is_library_copy(copy)) throw Failure{"Media not found"};
    return copy;
}

// Whether the file is missing, for example left on another computer. Then only the record is removed.
bool is_file_missing(const Json& copy) {
    std::error_code error;
    const std::string_view path = base::text(copy, "path");
    return !path.empty() && !fs::exists(path, error) && !error;
}

bool is_disk_full(const fs::path& folder) {
    constexpr std::uintmax_t min_free_bytes = 1 << 20;
    std::error_code error;
    return fs::space(folder, error).available < min_free_bytes;
}

// Temporary folder for content that has no file yet, until it has been copied into the library.
struct ImportFolder {
    explicit ImportFolder(const store::Profile& profile)
        : path(profile.folder / "promotion-media" / "imports" / base::new_uuid()) {}
    ~ImportFolder() { base::remove_recursively(path); }

    fs::path save(const fs::path& name, std::string_view bytes) const {
        const fs::path folder = path / base::new_uuid();
        base::or_fail("Cannot prepare attachment import", [&] { base::make_private_folder(folder); });
        base::or_fail("Cannot save dropped attachment", [&] { base::write_file(folder / name, bytes); });
        return folder / name;
    }

    const fs::path path;
};

fs::path convert_phone_photo(const fs::path& file, const ImportFolder& folder) {
    std::error_code ignored;
    const bool is_file = file.is_absolute() && fs::is_regular_file(file, ignored);
    const auto jpeg = is_file ? phone_photo_to_jpeg(file) : std::nullopt;
    return jpeg ? folder.save(file.filename().replace_extension("jpg"), *jpeg) : file;
}

// Returns the project's copies if agents may use its library, otherwise none.
std::vector<Record> load_agent_copies(const store::Profile& profile, const std::string& project) {
    const auto db = profile.workspace.lock();
    return project_media_access_enabled(*db, project) ? project_copies(*db, project) : std::vector<Record>{};
}

// Whether both paths lead to the same file. Files taken from the library are links with other names.
bool is_same_file(const fs::path& file, const fs::path& other) {
    std::error_code error;
    return fs::equivalent(file, other, error) && !error;
}

}  // namespace

bool is_media(const fs::path& file) {
    const std::string type = lowercase_extension(file);
    return is_picture_type(type) || std::ranges::count(video_types, type) > 0;
}

bool is_phone_photo(const fs::path& file) {
    return std::ranges::count(phone_types, lowercase_extension(file)) > 0;
}

std::optional<std::string> phone_photo_to_jpeg(const fs::path& file) {
    constexpr int any_side = 1 << 16;
    return is_phone_photo(file) ? pictures::convert_to_jpeg(file, any_side) : std::nullopt;
}

std::string title_of(const Json& copy) {
    const fs::path name{base::text(copy, "name", "photo")};
    const fs::path title = is_media(name) ? name.stem() : name;
    return title.empty() ? "photo" : title.string();
}

std::string file_name_of(const Json& copy) {
    std::string name{base::text(copy, "name", "media")};
    if (!is_media(name)) name += fs::path{base::text(copy, "path")}.extension().string();
    return name;
}

Json import_selected_media(const WorkspaceAccess& workspace, const std::string& project, const fs::path& file,
                           const Json& run, const Json& more) {
    workspace.with_connection([&](Connection& db) { require_existing_project(db, project); });
    const std::string type = check_media_file_type(file);
    const std::uint64_t size = checked_size(file);
    const fs::path folder = library_folder(workspace.profile());
    base::or_fail("Cannot create media library", [&] { base::make_private_folder(folder); });
    const Json agent = workspace.with_connection([&](Connection& db) {
        check_media_library_limit(db, project, size);
        return agent_of_run(db, run);
    });

    const std::string id = "media-" + base::new_uuid();
    const fs::path path = folder / (id + '.' + type);
    copy_unchanged(file, path, size);
    const std::string name = file.filename();
    Json copy = {{"id", id},
                 {"kind", library_copy_kind},
                 {"projectId", project},
                 {"path", path.string()},
                 {"name", base::is_utf8(name) ? name : "media"},
                 {"bytes", size},
                 {"type", is_picture_type(type) ? "image" : "video"},
                 {"createdAt", base::now_seconds()},
                 {"runId", run}};
    if (!agent.is_null()) copy["agentId"] = agent;
    copy.update(more);
    try {
        workspace.with_connection([&](Connection& db) { save_media_asset_within_limit(db, copy); });
    } catch (...) {
        base::remove_recursively(path);
        throw;
    }
    return copy;
}

Json import_chosen_media_files(const store::Profile& profile, const std::string& project,
                               const std::vector<fs::path>& files) {
    require_existing_project(*profile.workspace.lock(), project);
    if (files.empty() || files.size() > max_files) throw Failure{"Choose between one and twenty media files"};
    const ImportFolder folder{profile};
    std::vector<fs::path> converted;
    for (const fs::path& file : files)
        converted.push_back(convert_phone_photo(file, folder));
    std::ranges::for_each(converted, check_chosen_file);
    Json copies = Json::array();
    for (const fs::path& file : converted)
        copies.push_back(import_selected_media(profile, project, file));
    return copies;
}

Json choose_local_media_files(const store::Profile& profile, const std::string& project) {
    platform::FileDialog dialog{.kind = platform::FileDialog::open_files, .filter_name = "Media"};
    dialog.extensions.assign(std::begin(picture_types), std::end(picture_types));
    dialog.extensions.insert(dialog.extensions.end(), std::begin(video_types), std::end(video_types));
    const std::vector<fs::path> chosen = profile.desktop.choose(dialog);
    return chosen.empty() ? Json::array() : import_chosen_media_files(profile, project, chosen);
}

Json import_dropped_media(const store::Profile& profile, const std::string& project, const std::string& name,
                          const std::string& base64) {
    require_existing_project(*profile.workspace.lock(), project);
    check_dropped_name(name);
    const auto bytes = base::decode_base64(base64);
    if (!bytes) throw Failure{"Cannot read dropped attachment"};
    if (bytes->empty() || bytes->size() > max_dropped_bytes)
        throw Failure{"Dropped attachment must be non-empty and at most 16 MiB"};
    const ImportFolder folder{profile};
    return import_selected_media(profile, project, convert_phone_photo(folder.save(name, *bytes), folder));
}

std::vector<Json> store_chat_media_attachment(const store::Profile& profile, const std::string& project,
                                              const std::string& run, const std::vector<fs::path>& files) {
    const ImportFolder folder{profile};
    const std::vector<Record> shared = load_agent_copies(profile, project);
    std::vector<Json> copies;
    for (const fs::path& given : files) {
        const auto existing = std::ranges::find_if(
            shared, [&](const Record& copy) { return is_same_file(given, base::text(*copy, "path")); });
        if (existing != shared.end()) {
            copies.push_back(**existing);
            continue;
        }
        const fs::path file = convert_phone_photo(given, folder);
        if (is_media(file))
            copies.push_back(import_selected_media(profile, project, file, run, {{"chatMedia", true}}));
    }
    return copies;
}

// Deletes the record first: a crash in between leaves an unknown file, never a record without its file.
void remove_media_library_copy(const store::Profile& profile, const std::string& id) {
    Record copy;
    fs::path file;
    {
        const auto db = profile.workspace.lock();
        copy = load_copy(*db, id);
        file = is_file_missing(*copy) ? fs::path{} : check_media_asset_path(profile.folder, *copy);
        MediaWrite write{*db};
        if (is_used(*db, id, std::string{base::text(*copy, "path")})) {
            throw Failure{
                "This copy is used by a post or active task; keep it until those references are removed"};
        }
        base::or_fail("Cannot remove media record",
                      [&] { force_delete_record(*db, Table::attachments, id); });
        // On a full disk, this change can be saved only after the file has been deleted.
        if (is_disk_full(profile.folder)) ::unlink(file.c_str());
        write.release();
    }
    ::unlink(small_picture_file(profile.folder, id).c_str());
    if (::unlink(file.c_str()) == 0 || errno == ENOENT) return;
    base::or_fail(("Media removal could not roll back. The copy is preserved at " + file.string()).c_str(),
                  [&] { save_record(*profile.workspace.lock(), Table::attachments, *copy); });
    throw Failure{"Close the media preview before removing this copy"};
}

void delete_project_media(Connection& db, std::string_view project) {
    std::set<fs::path> files_of_posts;
    for (const Record& post : find_records(db, Table::attachments, {.id_prefix = "post-"})) {
        for (const std::string& media : base::texts(*post, "media"))
            files_of_posts.insert(fs::path{media}.filename());
    }
    for (const Record& record : media_records(db)) {
        if (!base::text_equals(*record, "projectId", project)) continue;
        if (is_library_copy(record) &&
            files_of_posts.contains(fs::path{base::text(*record, "path")}.filename()))
            continue;
        force_delete_record(db, Table::attachments, base::text(*record, "id"));
    }
}

std::optional<fs::path> export_media_library_copy(const store::Profile& profile, const std::string& id) {
    const Record copy = load_copy(*profile.workspace.lock(), id);
    const fs::path file = check_media_asset_path(profile.folder, *copy);
    const auto chosen =
        profile.desktop.choose({.kind = platform::FileDialog::save_file, .file_name = file_name_of(*copy)});
    if (chosen.empty()) return std::nullopt;
    const fs::path& target = chosen.front();
    std::error_code error;
    if (fs::equivalent(file, target, error)) throw Failure{"Choose a new destination for the copy"};
    // Written to a temporary file first, so that a failure leaves an existing target intact.
    const fs::path temporary_path = target.parent_path() / (".tavrel-" + base::new_uuid() + ".part");
    base::or_fail("Cannot export media copy", [&] {
        base::copy_file(file, temporary_path, max_file_bytes);
        fs::rename(temporary_path, target, error);
        if (!error) return;
        fs::remove(temporary_path);
        throw Failure{error.message()};
    });
    return target;
}

}  // namespace promotion
