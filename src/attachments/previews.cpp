#include "attachments/previews.h"

#include <algorithm>
#include <limits>
#include <sys/stat.h>

#include "attachments/documents/documents.h"
#include "attachments/file_names.h"
#include "attachments/file_types.h"
#include "attachments/folder_scan.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "pictures/convert.h"

namespace attachments {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_cards = 40;
constexpr int thumbnail_size = 400;  // pixels
constexpr std::size_t max_svg_bytes = 8 << 20;
constexpr std::uintmax_t max_bytes_to_convert = 50 << 20;
constexpr std::size_t max_pasted_bytes = 10 << 20;
constexpr std::int64_t pasted_lifetime = 86'400;

// Counts the archive's members that agents won't find because their own name or that of a folder above them
// is_unlisted(). The outermost name doesn't count, since unpacking changes it.
std::size_t count_unlisted(const fs::path& archive) {
    const auto is_omitted = [](const std::string& name) {
        const std::string whole = base::replace_all(name, "\\", "/");
        const auto parts = base::split(whole, '/');
        return std::any_of(parts.begin() + 1, parts.end(), is_unlisted);
    };
    try {
        return static_cast<std::size_t>(std::ranges::count_if(documents().member_names(archive), is_omitted));
    } catch (const Failure&) {
        return 0;  // the cause is reported when the archive is sent
    }
}

Json describe_one(const fs::path& path) {
    const std::string last = path.filename();
    Json item{{"name", last.empty() || !base::is_utf8(last) ? "file" : last}, {"kind", "file"}};
    struct stat status {};
    if (::stat(path.c_str(), &status) != 0) {
        item["error"] = "The file no longer exists";
        return item;
    }
    if (!S_ISDIR(status.st_mode)) {
        item["bytes"] = status.st_size;
        if (extension_of(path) == "zip") item["skipped"] = count_unlisted(path);
        return item;
    }
    item["kind"] = "folder";
    try {
        const FolderScan scan = scan_folder(path);
        item.update({{"files", scan.files.size()}, {"bytes", scan.bytes}, {"skipped", scan.skipped}});
    } catch (const Failure& failure) {
        item["error"] = failure.what();
    }
    return item;
}

fs::path pasted_folder(const fs::path& profile) {
    return profile / "attachments" / "pasted";
}

// Stores a file with pasted content. Without a name, it is named after its id.
fs::path save_pasted_file(const fs::path& profile, std::string_view bytes, const fs::path& name,
                          const char* extension, const char* failure) {
    const fs::path folder = pasted_folder(profile);
    base::or_fail("Cannot store attachments", [&] { base::make_private_folder(folder); });
    fs::path path = folder / ("pasted-" + base::new_uuid());
    if (!name.empty()) path /= name;
    path += extension;
    base::or_fail(failure, [&] {
        base::make_private_folder(path.parent_path());
        base::write_file(path, bytes);
    });
    return path;
}

}  // namespace

Json describe(const std::vector<std::string>& paths) {
    Json items = Json::array();
    for (const std::string& path : paths)
        items.push_back(describe_one(path));
    return items;
}

Json file_cards(const std::vector<std::string>& paths, bool also_folders) {
    Json cards = Json::array();
    for (std::size_t i = 0; i < std::min(paths.size(), max_cards); ++i) {
        struct stat status {};
        if (::lstat(paths[i].c_str(), &status) != 0) continue;
        if (!S_ISREG(status.st_mode) && !(also_folders && S_ISDIR(status.st_mode))) continue;
        cards.push_back({{"path", paths[i]}, {"bytes", status.st_size}});
    }
    return cards;
}

Json svg_preview(const fs::path& path) {
    if (extension_of(path) != "svg") return nullptr;
    try {
        return base::base64(base::read_file(path, max_svg_bytes));
    } catch (const Failure&) {
        return nullptr;
    }
}

Json picture_preview(const fs::path& path, bool small) {
    const auto jpeg =
        small ? pictures::convert_to_jpeg(path, thumbnail_size) : pictures::convert_to_jpeg(path);
    return jpeg ? Json(base::base64(*jpeg)) : Json();
}

Json picture_to_convert(const fs::path& path) {
    constexpr std::string_view others[] = {"avif", "heic", "heif"};
    const bool converts = is_picture(path) || std::ranges::count(others, extension_of(path)) > 0;
    if (!converts || pictures::convert_to_jpeg(path)) return nullptr;
    const auto size =
        base::or_fail("An attached image no longer exists", [&] { return fs::file_size(path); });
    if (size > max_bytes_to_convert) throw Failure{"This image is too large to convert (at most 50 MB)"};
    return base::or_fail("Cannot read an attached image",
                         [&] { return base::base64(base::read_file(path, max_bytes_to_convert)); });
}

fs::path save_pasted_picture(const fs::path& profile, std::string_view media_type, std::string_view data,
                             const fs::path& original) {
    constexpr std::pair<std::string_view, const char*> kinds[] = {
        {"image/png", ".png"}, {"image/jpeg", ".jpg"}, {"image/webp", ".webp"}, {"image/gif", ".gif"}};
    const auto* const kind =
        std::ranges::find(kinds, media_type, &std::pair<std::string_view, const char*>::first);
    if (kind == std::end(kinds)) throw Failure{"Paste a PNG, JPEG, WebP or GIF image"};
    const auto bytes = base::decode_base64(data);
    if (!bytes) throw Failure{"The pasted image could not be read"};
    if (bytes->empty() || bytes->size() > max_pasted_bytes)
        throw Failure{"Each image must be 10 MB or smaller"};
    return save_pasted_file(profile, *bytes, original.stem(), kind->second, "Cannot store the pasted image");
}

fs::path save_pasted_text(const fs::path& profile, std::string_view text, const fs::path& name) {
    return save_pasted_file(profile, text, name.filename(), ".txt", "Cannot store attachments");
}

fs::path save_named_copy(const fs::path& profile, const fs::path& file, const fs::path& name) {
    const fs::path folder = pasted_folder(profile) / ("pasted-" + base::new_uuid());
    const fs::path named =
        folder / sanitize_file_name((name.has_filename() ? name : file).filename().native());
    base::or_fail("Cannot store attachments", [&] {
        base::make_private_folder(folder.parent_path());
        base::make_private_folder(folder);
        std::error_code error;
        fs::create_hard_link(file, named, error);  // not supported by some file systems
        if (error) base::copy_file(file, named, std::numeric_limits<std::int64_t>::max());
    });
    return named;
}

void remove_old_pasted_files(const fs::path& profile, std::string_view drafts) {
    for (const fs::path& entry : base::entries_of(pasted_folder(profile))) {
        struct stat status {};
        if (::lstat(entry.c_str(), &status) != 0) continue;
        const bool is_old = base::now_seconds() - status.st_mtim.tv_sec > pasted_lifetime;
        std::error_code ignored;
        if (is_old && drafts.find(entry.filename().native()) == std::string_view::npos)
            fs::remove_all(entry, ignored);
    }
}

}  // namespace attachments
