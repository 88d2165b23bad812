#include "pictures/photo.h"

#include <algorithm>
#include <cmath>

#include "base/failure.h"
#include "base/files.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "platform/module.h"

namespace pictures {

namespace {

constexpr std::size_t max_file_bytes = 512 << 20;

// Whether the file is a HEIC or AVIF photo, as phones take them. Videos begin in the same way, but with
// another type.
bool is_heif(std::string_view file) {
    constexpr std::string_view kinds[] = {"heic", "heix", "heim", "heis", "mif1", "avif"};
    return file.size() > 12 && file.substr(4, 4) == "ftyp" &&
           std::ranges::count(kinds, file.substr(8, 4)) > 0;
}

// Returns an empty string if the system can't read the photo.
std::string heif_to_jpeg(std::string_view file) {
    const auto reader = platform::executable_path().parent_path() / "tavrel-heif";
    const platform::Limits limits{.timeout = std::chrono::minutes{1}, .output = max_file_bytes};
    platform::Outcome outcome = platform::run_program({.arguments = {reader}}, file, limits);
    const bool has_succeeded = outcome.end_reason == platform::Outcome::exited && outcome.status == 0;
    return has_succeeded ? std::move(outcome.output) : std::string{};
}

int rounded(double side) {
    return std::max(1, static_cast<int>(std::lround(side)));
}

}  // namespace

Cut fill(Size photo, Size size, Focus focus) {
    const double shape = double(size.width) / size.height;
    Size part = photo;
    if (shape < double(photo.width) / photo.height)
        part.width = rounded(shape * photo.height);
    else
        part.height = rounded(photo.width / shape);
    const auto edge = [](double position, int free_length) {
        return static_cast<int>(std::lround(std::clamp(position, 0.0, 1.0) * free_length));
    };
    return {edge(focus.x, photo.width - part.width), edge(focus.y, photo.height - part.height), part, size};
}

Cut fit(Size photo, Size box) {
    const double factor = std::min(double(box.width) / photo.width, double(box.height) / photo.height);
    return {0, 0, photo, {rounded(photo.width * factor), rounded(photo.height * factor)}};
}

const Functions& module() {
    static const auto& table =
        *static_cast<const Functions*>(platform::load_module("tavrel-pictures.so", functions_symbol));
    return table;
}

std::string read_photo_file(const std::filesystem::path& path) {
    return base::or_fail("Cannot open picture", [&] {
        std::string file = base::read_file(path, max_file_bytes);
        return is_heif(file) ? heif_to_jpeg(file) : file;
    });
}

std::vector<Picture> read_photo(const std::filesystem::path& path, const CutSelector& selector) {
    try {
        return module().read(read_photo_file(path), selector, {});
    } catch (const Failure& failure) {
        throw UnreadableFile{failure, path};
    }
}

Picture open_picture(const std::filesystem::path& path, const std::function<Cut(Size photo)>& selector,
                     const ReadOptions& options) {
    const std::string file = read_photo_file(path);
    return base::or_fail("Picture cannot be decoded", [&] {
        auto pictures = module().read(
            file, [&](Size photo) { return std::vector{selector(photo)}; }, options);
        return std::move(pictures.front());
    });
}

}  // namespace pictures
