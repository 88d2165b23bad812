#include "runs/attachments.h"

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "chat/attachments/kinds.h"
#include "chat/attachments/picture.h"
#include "chat/attachments/store.h"
#include "store/records.h"

namespace runs {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t most_pictures = 20;
constexpr std::uintmax_t largest_picture = 100 << 20;
constexpr std::uintmax_t most_picture_bytes = 20 << 20;  // of a request's stored copies together
constexpr const char* cannot_read = "Cannot read an attached image";

// Gives the copy: a JPEG where the picture can be made one.
fs::path store_picture(const fs::path& source, const fs::path& folder, std::size_t number) {
    if (base::or_say(cannot_read, [&] { return fs::file_size(source); }) > largest_picture)
        throw Failure{"Each image must be 100 MB or smaller"};
    const auto jpeg = attachments::convert_to_jpeg(source);
    const fs::path copy =
        folder / (std::to_string(number) + "." + (jpeg ? "jpg" : attachments::extension_of(source)));
    base::or_say("Cannot copy an attached image", [&] {
        jpeg ? base::write_file(copy, *jpeg) : base::copy_file(source, copy, largest_picture);
    });
    return copy;
}

Json store_pictures(const fs::path& folder, const Paths& pictures) {
    Json entries = Json::array();
    std::uintmax_t bytes = 0;
    for (const fs::path& picture : pictures) {
        const fs::path source =
            base::or_say("An attached image no longer exists", [&] { return fs::canonical(picture); });
        if (!attachments::is_picture(source)) throw Failure{"Attach PNG, JPEG, WebP or GIF images"};
        const fs::path copy = store_picture(source, folder, entries.size());
        bytes += base::or_say(cannot_read, [&] { return fs::file_size(copy); });
        if (bytes > most_picture_bytes)
            throw Failure{"Images in one message can have at most 20 MB together; send them in parts"};
        entries.push_back({{"name", source.filename().string()}, {"path", copy.string()}});
    }
    return entries;
}

// What is stored goes again unless it was kept.
class StoredFiles {
  public:
    StoredFiles(const fs::path& profile, std::string_view conversation, fs::path pictures)
        : profile_(profile), conversation_(conversation), pictures_(std::move(pictures)) {}
    ~StoredFiles() {
        if (kept_) return;
        attachments::remove_attachments(stored_);
        std::error_code ignored;
        fs::remove_all(pictures_, ignored);
    }
    StoredFiles(const StoredFiles&) = delete;

    std::vector<attachments::StoredAttachment> add(const Paths& files) {
        auto added = attachments::store_attachments(profile_, conversation_, files);
        stored_.insert(stored_.end(), added.begin(), added.end());
        return added;
    }
    void keep() { kept_ = true; }

  private:
    const fs::path& profile_;
    std::string_view conversation_;
    fs::path pictures_;
    std::vector<attachments::StoredAttachment> stored_;
    bool kept_ = false;
};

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
    store::save_record(db, store::Table::tasks, task);
    store::save_record(db, store::Table::approvals, decided);
    store::save_record(
        db, store::Table::task_events,
        {{"id", base::new_uuid()}, {"taskId", id}, {"status", task["status"]}, {"at", base::now_seconds()}});
    savepoint.release();
}

}  // namespace

Json store_request_files(const fs::path& profile, std::string_view task, std::string_view conversation,
                         const Paths& files) {
    Paths pictures;
    Paths others;
    for (const fs::path& file : files)
        (attachments::is_picture(file) ? pictures : others).push_back(file);
    if (pictures.size() > most_pictures) throw Failure{"Attach at most 20 images"};
    const fs::path folder = profile / "attachments" / task;
    base::or_say("Cannot store attachments", [&] { base::make_private_folder(folder); });
    StoredFiles stored{profile, conversation, folder};
    Json entries = store_pictures(folder, pictures);
    for (const auto& attachment : stored.add(others))
        entries.push_back(attachments::to_json(attachment));
    stored.add(pictures);  // the agent's tools find them beside the others
    stored.keep();
    return entries;
}

Json prepare_attachments(const store::Profile& profile, Json task, const Paths& files) {
    if (files.empty()) return task;
    if (!base::is_text(task, "status", "preparing-attachments"))
        throw Failure{"The attachment request is not being prepared"};
    if (base::text(task, "id").empty()) throw Failure{"Invalid attachment request"};
    try {
        task["attachments"] = store_request_files(profile.folder, base::text(task, "id"),
                                                  base::text(task, "conversationId"), files);
        task["status"] = "waiting-approval";
    } catch (const std::exception& failure) {
        task["status"] = "failed";
        task["error"] = failure.what();
        task["finishedAt"] = base::now_seconds();
    }
    const auto db = profile.workspace.lock();
    save_outcome(*db, task);
    if (base::is_text(task, "status", "failed")) throw Failure{std::string{base::text(task, "error")}};
    return task;
}

}  // namespace runs
