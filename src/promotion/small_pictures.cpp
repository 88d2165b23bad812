#include "promotion/small_pictures.h"

#include <mutex>

#include "base/failure.h"
#include "base/files.h"
#include "base/guarded.h"
#include "media/video/preview.h"
#include "pictures/convert.h"
#include "promotion/media_use.h"
#include "store/records.h"

namespace promotion {

namespace {

namespace fs = std::filesystem;

constexpr int small_side = 480;
constexpr int large_side = 1920;
constexpr std::size_t max_bytes = 16 << 20;

std::string convert_photo(const fs::path& file, int longest_side) {
    auto picture = pictures::convert_to_jpeg(file, longest_side);
    if (!picture) throw Failure{"Picture cannot be decoded"};
    return std::move(*picture);
}

void save_duration(const store::Profile& profile, const std::string& id, double seconds) {
    const auto db = profile.workspace.lock();
    MediaWrite write{*db};
    const store::Record copy = load_record(*db, store::Table::attachments, id);
    if (!is_library_copy(copy)) return;
    Json changed = *copy;
    changed["seconds"] = seconds;
    save_record(*db, store::Table::attachments, changed);
    write.release();
}

std::string capture_video_frame(const store::Profile& profile, const std::string& id, const fs::path& video) {
    const media::VideoPreview preview = media::preview_video(
        {.profile = profile.folder, .folder = profile.folder / "promotion-media" / "jobs"}, video,
        small_side);
    save_duration(profile, id, preview.seconds);
    profile.events("quarn:media-progress", {{"id", id}});
    return preview.picture;
}

bool is_photo(const store::Profile& profile, const std::string& id) {
    const store::Record copy = load_record(*profile.workspace.lock(), store::Table::attachments, id);
    return copy && base::text_equals(*copy, "type", "image");
}

}  // namespace

fs::path small_picture_file(const fs::path& profile, std::string_view id) {
    return profile / "promotion-media" / "small" / (std::string{id} + ".jpg");
}

NO_LOCK_CHECK std::string small_picture(const store::Profile& profile, const std::string& id) {
    const fs::path file = library_copy_path(profile, id);
    const fs::path cached = small_picture_file(profile.folder, id);
    if (fs::exists(cached)) return base::read_file(cached, max_bytes);

    const bool is_video = !is_photo(profile, id);
    // One video at a time, so that the computer stays usable when the user adds many at once.
    static std::mutex video_mutex;
    const std::unique_lock video_lock =
        is_video ? std::unique_lock{video_mutex} : std::unique_lock<std::mutex>{};
    if (fs::exists(cached)) return base::read_file(cached, max_bytes);
    const std::string picture =
        is_video ? capture_video_frame(profile, id, file) : convert_photo(file, small_side);
    try {
        base::make_private_folder(cached.parent_path());
        base::write_file(cached, picture);
    } catch (const std::exception&) {
        // The disk may be full. The picture is then made again each time.
    }
    return picture;
}

std::string large_picture(const store::Profile& profile, const std::string& id) {
    return convert_photo(library_copy_path(profile, id), large_side);
}

}  // namespace promotion
