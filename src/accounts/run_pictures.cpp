#include "accounts/run_pictures.h"

#include <algorithm>

#include "base/ids.h"
#include "base/text.h"

namespace accounts {

namespace {

constexpr std::string_view image_extensions[] = {".png", ".jpg",  ".jpeg", ".webp",
                                                 ".gif", ".avif", ".heic", ".heif"};

// Returns the length of the image file extension at the start of the text, 0 if there is none.
std::size_t image_extension_length(std::string_view text) {
    const std::string beginning = base::ascii_lower(text.substr(0, 5));
    for (const std::string_view extension : image_extensions)
        if (beginning.starts_with(extension)) return extension.size();
    return 0;
}

}  // namespace

bool is_image_file_name(std::string_view name) {
    const std::string lower =
        base::ascii_lower(name.substr(name.size() - std::min<std::size_t>(5, name.size())));
    return std::ranges::any_of(image_extensions,
                               [&](std::string_view extension) { return lower.ends_with(extension); });
}

PictureHash hash_picture_path(std::string_view path) {
    constexpr std::size_t enough = 10;  // bytes, as in "/a/b1.webp"
    const std::string_view end = path.substr(path.size() - std::min(enough, path.size()));
    return static_cast<PictureHash>(base::quick_hash(end));
}

std::vector<PictureHash> picture_hashes(const store::QuickRecord& task) {
    std::vector<PictureHash> hashes;
    for (const char* const member : {"attachments", "generatedImages"}) {
        if (!task.has_items(member)) continue;
        const Json items = task.value(member);
        for (const Json& item : items)
            if (const auto path = base::text(item, "path"); is_image_file_name(path))
                hashes.push_back(hash_picture_path(path));
    }
    const std::string_view output = task.text("output");
    for (auto dot = output.find('.'); dot != std::string_view::npos; dot = output.find('.', dot + 1))
        if (const std::size_t length = image_extension_length(output.substr(dot)))
            hashes.push_back(hash_picture_path(output.substr(0, dot + length)));
    std::ranges::sort(hashes);
    hashes.erase(std::unique(hashes.begin(), hashes.end()), hashes.end());
    return hashes;
}

}  // namespace accounts
