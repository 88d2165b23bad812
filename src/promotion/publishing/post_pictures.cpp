#include "promotion/publishing/post_pictures.h"

#include "base/failure.h"
#include "base/text.h"
#include "media/video/preview.h"
#include "pictures/convert.h"
#include "promotion/publishing/post_media.h"
#include "promotion/small_pictures.h"
#include "store/records.h"

namespace publishing {

namespace {

namespace fs = std::filesystem;
using store::Record;
using store::Table;

constexpr int longest_side = 960;

fs::path find_post_file(const store::Profile& profile, std::string_view media_id) {
    const std::size_t end = media_id.rfind('/');
    const Record post =
        load_record_strict(*profile.workspace.lock(), Table::attachments, media_id.substr(0, end));
    if (!post || !base::text_equals(*post, "kind", "post")) throw Failure{"Post not found"};
    const std::vector<std::string> media = base::texts(*post, "media");
    for (std::size_t number = 0; number < media.size(); ++number)
        if (media_id.substr(end + 1) == std::to_string(number)) return media[number];
    throw Failure{"This file does not belong to the post"};
}

// Whether the file is a copy in the library, which is named after its record and has a cached small picture.
bool is_library_file(const store::Profile& profile, const fs::path& file) {
    const Record copy = load_record(*profile.workspace.lock(), Table::attachments, file.stem().string());
    return promotion::is_library_copy(copy) && base::text_equals(*copy, "path", file.string());
}

}  // namespace

std::string post_picture(const store::Profile& profile, const std::string& media_id) {
    const fs::path file = find_post_file(profile, media_id);
    if (is_library_file(profile, file)) return promotion::small_picture(profile, file.stem());
    if (std::string_view{media_type(file)}.starts_with("video/")) {
        const media::MediaWork work{.profile = profile.folder,
                                    .folder = profile.folder / "promotion-media" / "jobs"};
        return media::preview_video(work, file, longest_side).picture;
    }
    auto picture = pictures::convert_to_jpeg(file, longest_side);
    if (!picture) throw Failure{"Picture cannot be decoded"};
    return std::move(*picture);
}

}  // namespace publishing
