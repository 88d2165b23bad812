#include "runs/attachments.h"

#include "attachments/kinds.h"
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

constexpr std::size_t most_pictures = 20;
constexpr std::uintmax_t largest_picture = 100 << 20;
constexpr std::uintmax_t most_picture_bytes = 20 << 20;  // of a request's stored copies together
constexpr const char* cannot_read = "Cannot read an attached image";

constexpr const char* copies = "attachedCopies";  // in the task: all that lies in its conversation's folder

fs::path withdrawn(const fs::path& profile, std::string_view task) {
    return profile / "attachments" / task / "withdrawn";
}

void note_place(Json& task, const fs::path& from, const fs::path& to) {
    for (Json& entry : task["attachments"])
        if (base::is_text(entry, "path", from.native())) entry["path"] = to.string();
}

AddToLibrary media_library = nullptr;

// Gives the copy: a JPEG where the picture can be made one.
fs::path store_picture(const fs::path& source, const fs::path& folder, std::size_t number) {
    if (base::or_say(cannot_read, [&] { return fs::file_size(source); }) > largest_picture)
        throw Failure{"Each image must be 100 MB or smaller"};
    const auto jpeg = pictures::convert_to_jpeg(source);
    const fs::path copy =
        folder / (std::to_string(number) + "." + (jpeg ? "jpg" : attachments::extension_of(source)));
    base::or_say("Cannot copy an attached image", [&] {
        jpeg ? base::write_file(copy, *jpeg) : base::copy_file(source, copy, largest_picture);
    });
    return copy;
}

Json store_pictures(const fs::path& folder, const Paths& pictures) {
    std::vector<Json> entries(pictures.size());
    std::atomic<std::uintmax_t> bytes = 0;
    base::in_parallel(pictures.size(), [&](std::size_t i) {
        const fs::path source =
            base::or_say("An attached image no longer exists", [&] { return fs::canonical(pictures[i]); });
        if (!attachments::is_picture(source)) throw Failure{"Attach PNG, JPEG, WebP or GIF images"};
        const fs::path copy = store_picture(source, folder, i);
        bytes += base::or_say(cannot_read, [&] { return fs::file_size(copy); });
        if (bytes > most_picture_bytes)
            throw Failure{"Images in one message can have at most 20 MB together; send them in parts"};
        entries[i] = {{"name", source.filename().string()}, {"path", copy.string()}};
    });
    return entries;
}

// Everything that is stored for one request. Goes again unless it was kept.
class StoredFiles {
  public:
    StoredFiles(const fs::path& profile, std::string_view owner, std::string_view conversation)
        : profile_(profile), pictures_(profile / "attachments" / owner), conversation_(conversation) {}
    ~StoredFiles() {
        if (kept_) return;
        attachments::remove_attachments(stored_);
        std::error_code ignored;
        fs::remove_all(pictures_, ignored);
    }
    StoredFiles(const StoredFiles&) = delete;
    void keep() { kept_ = true; }
    Json copies_in_conversation() const {
        Json paths = Json::array();
        for (const attachments::StoredAttachment& copy : stored_)
            paths.push_back(copy.path.string());
        return paths;
    }

    // Gives the entries of the request.
    Json add(const Paths& files) {
        Paths pictures;
        Paths others;
        for (const fs::path& file : files)
            (attachments::is_picture(file) ? pictures : others).push_back(file);
        if (pictures.size() > most_pictures) throw Failure{"Attach at most 20 images"};
        base::or_say("Cannot store attachments", [&] { base::make_private_folder(pictures_); });
        Json entries = store_pictures(pictures_, pictures);
        for (const auto& attachment : add_to_conversation(others))
            entries.push_back(attachments::to_json(attachment));
        add_to_conversation(pictures);  // the agent's tools find them beside the others
        return entries;
    }

  private:
    std::vector<attachments::StoredAttachment> add_to_conversation(const Paths& files) {
        auto added = attachments::store_attachments(profile_, conversation_, files);
        stored_.insert(stored_.end(), added.begin(), added.end());
        return added;
    }

    fs::path profile_;
    fs::path pictures_;
    std::string conversation_;
    std::vector<attachments::StoredAttachment> stored_;
    bool kept_ = false;
};

// An agent that does promotion gets what it is to work on as it came, not only a small picture to look at.
void give_media(const store::Profile& profile, Json& task, const Paths& files) {
    if (!base::flag(task, "mediaAgent")) return;
    const Json ids = add_to_library(profile, std::string{base::text(task, "projectId")},
                                    std::string{base::text(task, "id")}, files);
    if (ids.empty()) return;
    for (const char* const list : {"mediaAssets", "mediaChatAssets"}) {
        Json given = base::array(task, list);
        given.insert(given.end(), ids.begin(), ids.end());
        task[list] = std::move(given);
    }
    task["mediaPreparation"] = true;
}

// Takes the outcome into the stored task, unless somebody has decided about it meanwhile.
void save_outcome(store::Connection& db, Json& task) {
    const std::string_view id = base::text(task, "id");
    const store::Record stored = store::load_record(db, store::Table::tasks, id);
    if (!stored) throw Failure{"The attachment request was removed"};
    if (!base::is_text(*stored, "status", "preparing-attachments"))
        throw Failure{"The attachment request is no longer active"};
    const store::Record approval = store::load_record(db, store::Table::approvals, id);
    if (!approval) throw Failure{"Attachment approval is unavailable"};

    Json decided = *approval;
    decided["status"] = base::is_text(task, "status", "failed") ? "rejected" : "pending";
    store::Savepoint savepoint{db, "attachment_ready"};
    save_new_status(db, task);
    store::save_record(db, store::Table::approvals, decided);
    savepoint.release();
}

}  // namespace

Json store_files(const fs::path& profile, std::string_view owner, std::string_view conversation,
                 const Paths& files) {
    StoredFiles stored{profile, owner, conversation};
    Json entries = stored.add(files);
    stored.keep();
    return entries;
}

Json withdraw_files(const store::Profile& profile, std::string_view id) {
    const auto db = profile.workspace.lock();
    Json task = *store::load_record(*db, store::Table::tasks, id);
    if (!task.contains(copies)) return task;
    const fs::path place = withdrawn(profile.folder, id);
    base::make_private_folder(place);
    std::error_code error;
    for (const fs::path copy : base::texts(task, copies))
        if (fs::exists(copy, error)) note_place(task, copy, attachments::move_into(place, copy));
    task.erase(copies);
    store::save_record(*db, store::Table::tasks, task);
    return task;
}

void give_back_files(const fs::path& profile, Json& task) {
    const fs::path folder = attachments::conversation_folder(profile, base::text(task, "conversationId"));
    Json places = Json::array();
    for (const fs::path& copy : withdrawn_files(profile, task)) {
        const fs::path place = attachments::move_into(folder, copy);
        note_place(task, copy, place);
        places.push_back(place.string());
    }
    if (!places.empty()) task[copies] = std::move(places);
}

Paths withdrawn_files(const fs::path& profile, const Json& task) {
    Paths files = base::entries_of(withdrawn(profile, base::text(task, "id")));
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
    if (!base::is_text(task, "status", "preparing-attachments"))
        throw Failure{"The attachment request is not being prepared"};
    if (base::text(task, "id").empty()) throw Failure{"Invalid attachment request"};
    StoredFiles stored{profile.folder, base::text(task, "id"), base::text(task, "conversationId")};
    std::string refusal;
    try {
        task["attachments"] = stored.add(files);
        task[copies] = stored.copies_in_conversation();
        give_media(profile, task, files);
        task["status"] = "waiting-approval";
        task.erase(store::task::chosen_files);
    } catch (const std::exception& failure) {
        refusal = failure.what();
        task["status"] = "failed";
        task["error"] = refusal;
        task["finishedAt"] = base::now_seconds();
    }
    save_outcome(*profile.workspace.lock(), task);
    if (!refusal.empty()) throw Failure{refusal};
    stored.keep();
    return task;
}

}  // namespace runs
