#include <algorithm>
#include <cmath>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/temporary_folder.h"
#include "pictures/background.h"
#include "pictures/edit.h"
#include "pictures/preview.h"
#include "promotion/media_files.h"
#include "promotion/tools/tools.h"

namespace media_tools {

namespace {

namespace fs = std::filesystem;
using store::Record;

base::TemporaryFolder folder_for_picture() {
    return {fs::temp_directory_path() / "tavrel-picture-", "Cannot prepare the picture"};
}

// Adds a picture that the run has made to the library.
Json add_to_library(const Call& call, const std::string& project, const fs::path& picture,
                    const std::string& name) {
    return promotion::import_selected_media({call.profile, call.db}, project, picture, call.run["id"],
                                            {{"name", name}});
}

Record granted_photo(const Call& call, const char* error_message) {
    Record photo = call.media(call.text("source"));
    if (!base::text_equals(*photo, "type", "image")) throw Failure{error_message};
    return photo;
}

}  // namespace

Json picture_result(std::string_view jpeg) {
    return {{"content",
             Json::array({{{"type", "image"}, {"mimeType", "image/jpeg"}, {"data", base::base64(jpeg)}}})}};
}

Json make_backdrop(const Call& call) {
    const std::string project = call.project();
    const pictures::Size size = pictures::picture_format_size(base::text(call.arguments, "format", "feed"));
    const std::string_view color = call.text("color");
    const pictures::Color first = pictures::parse_hex_color(color);
    const pictures::Color second = pictures::parse_hex_color(base::text(call.arguments, "color2", color));
    const base::TemporaryFolder folder = folder_for_picture();
    const fs::path picture = folder.path() / "backdrop.jpg";
    pictures::write_gradient_backdrop(picture, size, first, second);
    return {{"asset", add_to_library(call, project, picture, "Backdrop.jpg")}};
}

Json clean_product_photo(const Call& call) {
    const Record photo = granted_photo(call, "clean_product_photo needs a photo");
    const pictures::Color background =
        pictures::parse_hex_color(base::text(call.arguments, "background", "#ffffff"));
    const base::TemporaryFolder folder = folder_for_picture();
    const fs::path picture = folder.path() / "clean.jpg";
    const double tolerance = std::clamp(base::number(call.arguments, "tolerance", 30), 10.0, 80.0);
    const double share =
        pictures::clean_picture_background(call.file_of(*photo), picture, background, tolerance);
    return {{"asset", add_to_library(call, (*photo)["projectId"], picture,
                                     promotion::title_of(*photo) + " · clean.jpg")},
            {"info", {{"backgroundShare", std::lround(share)}}},
            {"notice", "Look at it with view_media: only plain backgrounds clean well."}};
}

Json preview_post(const Call& call) {
    const Record photo = granted_photo(call, "preview_post needs a picture; make a cover of a video first");
    return picture_result(pictures::render_post_preview(call.file_of(*photo),
                                                        base::text(call.arguments, "placement", "story")));
}

}  // namespace media_tools
