// Measures what users wait for when they prepare photos for posts: edit_photos FOLDER, with at least nine
// large photos. The results are kept in FOLDER/made.
#include <algorithm>
#include <cstdio>

#include "base/files.h"
#include "base/parallel.h"
#include "measure.h"
#include "pictures/collage.h"
#include "pictures/convert.h"
#include "pictures/quality.h"

namespace {

using namespace pictures;

std::vector<std::filesystem::path> photos_in(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> photos;
    for (const auto& file : base::entries_of(folder))
        if (std::filesystem::is_regular_file(file)) photos.push_back(file);
    std::ranges::sort(photos);
    return photos;
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return 1;
    const std::filesystem::path folder = arguments[1];
    const auto photos = photos_in(folder);
    if (photos.size() < 9) return 1;
    const std::filesystem::path made = folder / "made";
    std::filesystem::create_directories(made);

    const std::vector<std::filesystem::path> nine{photos.begin(), photos.begin() + 9};
    const auto formats = [&](const std::string& name) {
        std::vector<Output> outputs;
        for (const char* format : {"portrait", "feed", "landscape"})
            outputs.push_back({made / (name + "-" + format + ".jpg"), picture_format_size(format)});
        return outputs;
    };
    for (const char* layout : {"grid", "hero", "row"}) {
        const std::string what = "nine photos in three formats: " + std::string{layout};
        bench::print(what.c_str(), bench::milliseconds([&] {
                         build_collage(nine, formats(layout), {{"layout", layout}});
                     }));
    }
    bench::print("one photo in three formats",
                 bench::milliseconds([&] { crop_picture(photos.front(), formats("one")); }));
    bench::print("the small pictures of a board", bench::milliseconds([&] {
                     convert_to_jpegs(photos.front(), {2000, 480});
                 }));
    bench::print("200 photos are checked", bench::milliseconds([&] {
                     base::in_parallel(200,
                                       [&](std::size_t i) { measure_quality(photos[i % photos.size()]); });
                 }));
    std::ifstream status{"/proc/self/status"};
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM")) std::printf("%s\n", line.c_str());
}
