#include "attachments/store.h"

#include <cstdlib>
#include <fmt/core.h>
#include <mutex>
#include <set>

#include "attachments/documents/documents.h"
#include "attachments/file_names.h"
#include "attachments/file_types.h"
#include "attachments/folder_scan.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/parallel.h"
#include "base/text.h"

namespace attachments {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_sources = 20;
constexpr const char* cannot_store = "Cannot store attachments";

// Whether the name is taken, even if only by a dangling symlink.
bool is_name_taken(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

fs::path find_free_path(const fs::path& folder, const fs::path& name, int number) {
    if (number == 1 && !is_name_taken(folder / name)) return folder / name;
    constexpr std::size_t max_name_bytes = 255;
    constexpr std::size_t max_extension_bytes = 240;  // "1. A whole sentence" has a long extension
    const std::string stem = name.stem().empty() ? "file" : name.stem().string();
    for (number = std::max(number, 2);; ++number) {
        const std::string end =
            fmt::format(" ({}){}", number, base::first_bytes(name.extension().native(), max_extension_bytes));
        const std::size_t max_stem_bytes = max_name_bytes - std::min(end.size(), max_name_bytes);
        const fs::path path = folder / std::string{base::first_bytes(stem, max_stem_bytes)}.append(end);
        if (!is_name_taken(path)) return path;
    }
}

// Temporary folder in which one call prepares its copies. The destructor removes everything that is left in
// it.
class Batch {
  public:
    explicit Batch(const fs::path& staging) {
        base::make_private_folder(staging);
        remove_leftovers(staging);
        std::string pattern = staging / "batch-XXXXXX";
        if (!::mkdtemp(pattern.data())) throw Failure{cannot_store};
        folder_ = pattern;
    }
    ~Batch() {
        std::error_code ignored;
        fs::remove_all(folder_, ignored);
    }
    Batch(const Batch&) = delete;

    // Returns an empty folder for the next item, so that equal names meet only in the conversation's folder.
    fs::path next() {
        const fs::path destination = folder_ / std::to_string(count_++);
        base::make_private_folder(destination);
        return destination;
    }

  private:
    // Removes the batches of killed processes, once per process. Only one process at a time has the profile
    // open.
    static void remove_leftovers(const fs::path& staging) {
        static std::mutex mutex;
        static std::set<fs::path> cleaned;
        const std::lock_guard lock{mutex};
        if (!cleaned.insert(staging).second) return;
        for (const fs::path& entry : base::entries_of(staging)) {
            std::error_code ignored;
            if (entry.filename().native().starts_with("batch-")) fs::remove_all(entry, ignored);
        }
    }

    fs::path folder_;
    int count_ = 0;
};

// The profile's databases, which must not be copied: if this process opens and closes such a file a second
// time, SQLite loses its locks on the open database.
class OpenDatabases {
  public:
    explicit OpenDatabases(const fs::path& profile) : folder_(fs::canonical(profile)) {}
    bool contain(const fs::path& file) const {
        return file.parent_path() == folder_ &&
               file.filename().native().find(".sqlite3") != std::string::npos;
    }

  private:
    fs::path folder_;
};

// Runs `work`, which copies `bytes` bytes. Its failure names the file, unless the disk is full.
template <class Work>
void copy(const std::string& name, const fs::path& destination, std::uint64_t bytes, Work&& work) {
    try {
        work();
    } catch (const std::exception&) {
        std::error_code error;
        const fs::space_info disk = fs::space(destination, error);
        throw Failure{!error && disk.available < bytes ? cannot_store : fmt::format("Cannot copy {}", name)};
    }
}

void copy_folder(const fs::path& source, const fs::path& target, const OpenDatabases& databases) {
    const FolderScan scan = scan_folder(source);
    copy(source.filename(), target.parent_path(), scan.bytes, [&] {
        base::make_private_folder(target);
        for (const fs::path& file : scan.files) {
            if (databases.contain(source / file)) continue;
            fs::path folder = target;
            for (const fs::path& part : file.parent_path())
                folder /= sanitize_file_name(part.native());
            base::make_private_folder(folder);
            base::copy_file(source / file, free_path(folder, sanitize_file_name(file.filename().native())),
                            max_file_bytes);
        }
    });
}

// Returns a free path for this name. A name that listings omit gets a number, otherwise agents would never
// see the attachment.
fs::path free_listed_path(const fs::path& folder, const fs::path& name) {
    return find_free_path(folder, name, is_unlisted(name.native()) ? 2 : 1);
}

// Unpacks a ZIP file and renames the top-level entries that listings omit. File managers pack the folder
// itself, so "dist.zip" contains a folder "dist".
void unpack(const fs::path& archive, const fs::path& folder) {
    documents().unpack_zip(archive, folder);
    for (const fs::path& entry : base::entries_of(folder)) {
        if (!is_unlisted(entry.filename().native())) continue;
        std::error_code error;
        fs::rename(entry, free_listed_path(folder, entry.filename()), error);
        if (error) throw Failure{"Cannot unpack the ZIP file"};
    }
}

// Copies or unpacks one item into the empty folder `destination`.
StoredAttachment stage(const fs::path& source, const fs::path& destination, const OpenDatabases& databases) {
    const fs::path path =
        base::or_fail("An attached file no longer exists", [&] { return fs::canonical(source); });
    const fs::file_status status =
        base::or_fail("Cannot read an attached file", [&] { return fs::status(path); });
    const std::string name = path.filename();
    if (name.empty() || !base::is_utf8(name)) throw Failure{"Cannot read an attached file name"};
    const fs::path target = destination / sanitize_file_name(name);
    if (fs::is_directory(status)) {
        copy_folder(path, target, databases);
        return {true, name, target};
    }
    if (!fs::is_regular_file(status) || databases.contain(path))
        throw Failure{"Cannot read an attached file"};
    const auto size = base::or_fail("Cannot read an attached file", [&] { return fs::file_size(path); });
    if (size > max_file_bytes) throw Failure{fmt::format("{} is larger than 200 MB", name)};
    if (extension_of(path) == "zip") {
        const fs::path stem = target.stem();  // ".." for "...zip"
        const fs::path folder = destination / (stem == "." || stem == ".." ? "archive" : stem);
        unpack(path, folder);
        return {false, name, folder};
    }
    copy(name, destination, size, [&] { base::copy_file(path, target, max_file_bytes); });
    return {false, name, target};
}

// Writes the files to the disk, because the records that name them are synced immediately. Syncing the whole
// disk instead would also wait for other programs, for as long as they write.
void sync_files(const std::vector<StoredAttachment>& staged) {
    std::vector<fs::path> files;
    for (const StoredAttachment& item : staged) {
        if (!fs::is_directory(item.path)) {
            files.push_back(item.path);
            continue;
        }
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator{item.path})
            if (entry.is_regular_file()) files.push_back(entry.path());
    }
    base::in_parallel(files.size(), [&](std::size_t i) { base::sync_file(files[i]); });
}

void move_all(std::vector<StoredAttachment>& staged, const fs::path& folder) {
    std::vector<StoredAttachment> moved;
    for (StoredAttachment& item : staged) {
        try {
            item.path = move_into(folder, item.path);
        } catch (const Failure&) {
            remove_attachments(moved);
            throw;
        }
        moved.push_back(item);
    }
}

}  // namespace

Json to_json(const StoredAttachment& attachment) {
    return {{"kind", attachment.is_folder ? "folder" : "file"},
            {"name", attachment.name},
            {"path", attachment.path.string()}};
}

std::vector<StoredAttachment> store_attachments(const fs::path& profile, const fs::path& folder,
                                                const std::vector<fs::path>& sources) {
    if (sources.size() > max_sources) throw Failure{"Attach at most 20 files"};
    Batch batch = base::or_fail(cannot_store, [&] { return Batch{profile / "attachments" / "staging"}; });
    const OpenDatabases databases{profile};
    std::vector<StoredAttachment> stored;
    for (const fs::path& source : sources)
        stored.push_back(stage(source, base::or_fail(cannot_store, [&] { return batch.next(); }), databases));
    base::or_fail(cannot_store, [&] { sync_files(stored); });
    move_all(stored, folder);
    base::sync_folder(folder);
    return stored;
}

void remove_attachments(const std::vector<StoredAttachment>& stored) noexcept {
    for (const StoredAttachment& attachment : stored) {
        std::error_code ignored;
        fs::remove_all(attachment.path, ignored);
    }
}

fs::path move_into(const fs::path& folder, const fs::path& item) {
    static std::mutex mutex;  // held while a free name is found and taken
    const std::lock_guard lock{mutex};
    base::or_fail(cannot_store, [&] { base::make_private_folder(folder); });
    const fs::path destination = free_listed_path(folder, item.filename());
    std::error_code error;
    fs::rename(item, destination, error);
    if (error) throw Failure{cannot_store};
    return destination;
}

fs::path conversation_folder(const fs::path& profile, std::string_view conversation) {
    if (conversation.empty() || conversation.find_first_of("/\\.") != std::string_view::npos)
        throw Failure{cannot_store};
    return profile / "attachments" / "conversations" / conversation;
}

fs::path free_path(const fs::path& folder, const fs::path& name) {
    return find_free_path(folder, name, 1);
}

}  // namespace attachments
