#include "accounts/run_pictures.h"

#include <algorithm>

#include "base/ids.h"
#include "base/text.h"

namespace accounts {

namespace {

constexpr std::string_view endings[] = {".png", ".jpg", ".jpeg", ".webp", ".gif", ".avif", ".heic", ".heif"};

// Returns the length of the image file extension at the start of the text, 0 if there is none.
std::size_t ending_at(std::string_view text) {
    const std::string beginning = base::ascii_lower(text.substr(0, 5));
    for (const std::string_view ending : endings)
        if (beginning.starts_with(ending)) return ending.size();
    return 0;
}

}  // namespace

bool is_image_file_name(std::string_view name) {
    const std::string lower =
        base::ascii_lower(name.substr(name.size() - std::min<std::size_t>(5, name.size())));
    return std::ranges::any_of(endings, [&](std::string_view ending) { return lower.ends_with(ending); });
}

PictureMark mark_of_picture(std::string_view path) {
    constexpr std::size_t enough = 10;  // bytes, as in "/a/b1.webp"
    const std::string_view end = path.substr(path.size() - std::min(enough, path.size()));
    return static_cast<PictureMark>(base::quick_hash(end));
}

std::vector<PictureMark> marks_of_pictures(const store::QuickRecord& task) {
    std::vector<PictureMark> marks;
    for (const char* const member : {"attachments", "generatedImages"}) {
        if (!task.has_items(member)) continue;
        const Json items = task.value(member);
        for (const Json& item : items)
            if (const auto path = base::text(item, "path"); is_image_file_name(path))
                marks.push_back(mark_of_picture(path));
    }
    const std::string_view output = task.text("output");
    for (auto dot = output.find('.'); dot != std::string_view::npos; dot = output.find('.', dot + 1))
        if (const std::size_t length = ending_at(output.substr(dot)))
            marks.push_back(mark_of_picture(output.substr(0, dot + length)));
    std::ranges::sort(marks);
    marks.erase(std::unique(marks.begin(), marks.end()), marks.end());
    return marks;
}

}  // namespace accounts
