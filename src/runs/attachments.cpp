#include "runs/attachments.h"

#include "attachments/file_types.h"
#include "attachments/store.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/parallel.h"
#include "base/time.h"
#include "pictures/convert.h"
#include "runs/new_status.h"
#include "store/records.h"
#include "store/task_members.h"

namespace runs {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_pictures = 20;
constexpr std::uintmax_t max_picture_bytes = 100 << 20;
constexpr std::uintmax_t max_total_bytes = 20 << 20;  // total of the copies for one request
constexpr const char* cannot_read = "Cannot read an attached image";

// Task member: its files in the conversation's folder.
constexpr const char* attached_copies = "attachedCopies";

fs::path folder_before_approval(const fs::path& profile, std::string_view task) {
    return profile / "attachments" / task / "apart";
}

// Moves the files, updates their paths in the task, and returns the new paths.
Json move_files(Json& task, const Paths& files, const fs::path& folder) {
    Json paths = Json::array();
    for (const fs::path& file : files) {
        const std::string path = attachments::move_into(folder, file);
        for (Json& entry : task["attachments"])
            if (base::text_equals(entry, "path", file.native())) entry["path"] = path;
        paths.push_back(path);
    }
    if (!files.empty()) base::sync_folder(folder);
    return paths;
}

bool path_exists(const fs::path& path) {
    std::error_code error;
    return fs::exists(path, error);
}

AddToLibrary media_library = nullptr;

// Stores a copy of the picture, as JPEG if it can be converted, and returns its path.
fs::path store_picture(const fs::path& source, const fs::path& folder, std::size_t number) {
    if (base::or_fail(cannot_read, [&] { return fs::file_size(source); }) > max_picture_bytes)
        throw Failure{"Each image must be 100 MB or smaller"};
    const auto jpeg = pictures::convert_to_jpeg(source);
    const fs::path copy =
        folder / (std::to_string(number) + "." + (jpeg ? "jpg" : attachments::extension_of(source)));
    base::or_fail("Cannot copy an attached image", [&] {
        jpeg ? base::write_file(copy, *jpeg) : base::copy_file(source, copy, max_picture_bytes);
        base::sync_file(copy);
    });
    return copy;
}

Json store_pictures(const fs::path& folder, const Paths& pictures) {
    std::vector<Json> entries(pictures.size());
    std::atomic<std::uintmax_t> bytes = 0;
    base::in_parallel(pictures.size(), [&](std::size_t i) {
        const fs::path source =
            base::or_fail("An attached image no longer exists", [&] { return fs::canonical(pictures[i]); });
        if (!attachments::is_picture(source)) throw Failure{"Attach PNG, JPEG, WebP or GIF images"};
        const fs::path copy = store_picture(source, folder, i);
        bytes += base::or_fail(cannot_read, [&] { return fs::file_size(copy); });
        if (bytes > max_total_bytes)
            throw Failure{"Images in one message can have at most 20 MB together; send them in parts"};
        entries[i] = {{"name", source.filename().string()}, {"path", copy.string()}};
    });
    return entries;
}

// The files stored for a request: pictures for the model, and in `files_folder` every file for the agent's
// tools. The destructor deletes them unless keep() was called.
class StoredFiles {
  public:
    StoredFiles(const fs::path& profile, std::string_view owner, fs::path files_folder)
        : profile_(profile),
          pictures_(profile / "attachments" / owner),
          files_folder_(std::move(files_folder)) {}
    ~StoredFiles() {
        if (kept_) return;
        attachments::remove_attachments(stored_);
        std::error_code ignored;
        fs::remove_all(pictures_, ignored);
    }
    StoredFiles(const StoredFiles&) = delete;
    void keep() { kept_ = true; }

    // Returns the entries for the task's `attachments`.
    Json add(const Paths& files) {
        Paths pictures;
        Paths others;
        for (const fs::path& file : files)
            (attachments::is_picture(file) ? pictures : others).push_back(file);
        if (pictures.size() > max_pictures) throw Failure{"Attach at most 20 images"};
        base::or_fail("Cannot store attachments", [&] { base::make_private_folder(pictures_); });
        Json entries = store_pictures(pictures_, pictures);
        for (const auto& attachment : add_to_files_folder(others))
            entries.push_back(attachments::to_json(attachment));
        add_to_files_folder(pictures);
        return entries;
    }

  private:
    std::vector<attachments::StoredAttachment> add_to_files_folder(const Paths& files) {
        auto added = attachments::store_attachments(profile_, files_folder_, files);
        stored_.insert(stored_.end(), added.begin(), added.end());
        return added;
    }

    fs::path profile_;
    fs::path pictures_;
    fs::path files_folder_;
    std::vector<attachments::StoredAttachment> stored_;
    bool kept_ = false;
};

// Adds the files to the media library if the agent does promotion. It then works with the originals, not only
// with small pictures.
void add_media_to_library(const store::Profile& profile, Json& task, const Paths& files) {
    if (!base::flag(task, "mediaAgent")) return;
    const Json ids = add_to_library(profile, std::string{base::text(task, "projectId")},
                                    std::string{base::text(task, "id")}, files);
    if (ids.empty()) return;
    for (const char* const list : {"mediaAssets", "mediaChatAssets"}) {
        Json assets = base::array(task, list);
        assets.insert(assets.end(), ids.begin(), ids.end());
        task[list] = std::move(assets);
    }
    task["mediaPreparation"] = true;
}

// Saves the outcome in the task. Throws if the request has been decided or deleted in the meantime.
void save_outcome(store::Connection& db, Json& task) {
    const std::string_view id = base::text(task, "id");
    const store::Record stored = store::load_record_strict(db, store::Table::tasks, id);
    if (!stored) throw Failure{"The attachment request was removed"};
    if (!base::text_equals(*stored, "status", "preparing-attachments"))
        throw Failure{"The attachment request is no longer active"};
    const store::Record approval = store::load_record_strict(db, store::Table::approvals, id);
    if (!approval) throw Failure{"Attachment approval is unavailable"};

    Json decided = *approval;
    decided["status"] = base::text_equals(task, "status", "failed") ? "rejected" : "pending";
    store::Savepoint savepoint{db, "attachment_ready"};
    save_new_status(db, task);
    store::save_record(db, store::Table::approvals, decided);
    savepoint.release();
}

}  // namespace

Json store_files(const fs::path& profile, std::string_view owner, std::string_view conversation,
                 const Paths& files) {
    StoredFiles stored{profile, owner, attachments::conversation_folder(profile, conversation)};
    Json entries = stored.add(files);
    stored.keep();
    return entries;
}

void move_files_to_chat(const fs::path& profile, Json& task) {
    if (base::array(task, "attachments").empty()) return;
    const fs::path waiting_folder = folder_before_approval(profile, base::text(task, "id"));
    const fs::path folder = attachments::conversation_folder(profile, base::text(task, "conversationId"));
    if (Json paths = move_files(task, files_before_approval(profile, task), folder); !paths.empty())
        task[attached_copies] = std::move(paths);
    // The files may already be there: if the task could not be saved after moving them, or was restored from
    // a backup.
    for (Json& entry : task["attachments"]) {
        const fs::path path = base::text(entry, "path");
        if (path.parent_path() == waiting_folder) entry["path"] = (folder / path.filename()).string();
    }
}

void move_files_from_chat(const fs::path& profile, Json& task) {
    Paths files;
    for (const std::string& copy : base::texts(task, attached_copies))
        if (path_exists(copy)) files.emplace_back(copy);
    if (!files.empty()) move_files(task, files, folder_before_approval(profile, base::text(task, "id")));
    task.erase(attached_copies);
}

Paths files_before_approval(const fs::path& profile, const Json& task) {
    Paths files = base::entries_of(folder_before_approval(profile, base::text(task, "id")));
    std::ranges::sort(files);
    return files;
}

void set_media_library(AddToLibrary add) {
    media_library = add;
}

Json add_to_library(const store::Profile& profile, const std::string& project, const std::string& run,
                    const Paths& files) {
    Json ids = Json::array();
    if (!media_library) return ids;
    for (const Json& copy : media_library(profile, project, run, files))
        ids.push_back(copy["id"]);
    return ids;
}

Json prepare_attachments(const store::Profile& profile, Json task, const Paths& files) {
    if (files.empty()) return task;
    if (!base::text_equals(task, "status", "preparing-attachments"))
        throw Failure{"The attachment request is not being prepared"};
    const std::string_view id = base::text(task, "id");
    if (id.empty()) throw Failure{"Invalid attachment request"};
    StoredFiles stored{profile.folder, id, folder_before_approval(profile.folder, id)};
    std::string error;
    try {
        task["attachments"] = stored.add(files);
        add_media_to_library(profile, task, files);
        task["status"] = "waiting-approval";
        task.erase(store::task::chosen_files);
    } catch (const std::exception& failure) {
        error = failure.what();
        task["status"] = "failed";
        task["error"] = error;
        task["finishedAt"] = base::now_seconds();
    }
    save_outcome(*profile.workspace.lock(), task);
    if (!error.empty()) throw Failure{error};
    stored.keep();
    return task;
}

}  // namespace runs
