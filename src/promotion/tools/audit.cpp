#include <algorithm>
#include <bit>

#include "base/parallel.h"
#include "pictures/quality.h"
#include "promotion/tools/tools.h"

namespace media_tools {

namespace {

using store::Record;

constexpr std::size_t max_photos = 200;
constexpr int max_hash_distance = 5;  // maximum number of different bits

struct Photo {
    Record record;
    std::optional<pictures::Quality> quality;  // nullopt if it can't be read
};

Json find_weaknesses(const pictures::Quality& quality) {
    const std::pair<bool, const char*> all[] = {
        {std::min(quality.size.width, quality.size.height) < 800, "low resolution (short side under 800 px)"},
        {quality.sharpness < 25, "looks blurry"},
        {quality.brightness < 45, "very dark"},
        {quality.brightness > 225, "washed out / overexposed"},
    };
    Json reasons = Json::array();
    for (const auto& [applies, reason] : all)
        if (applies) reasons.push_back(reason);
    return reasons;
}

Json id_and_name(const Photo& photo) {
    return {{"id", base::member(*photo.record, "id")}, {"name", base::member(*photo.record, "name")}};
}

// Each group contains the photos that look like its first one. No photo is in two groups.
Json group_duplicates(std::vector<const Photo*> photos) {
    Json groups = Json::array();
    while (!photos.empty()) {
        const std::uint64_t first = photos.front()->quality->perceptual_hash;
        const auto others = std::ranges::stable_partition(photos, [&](const Photo* photo) {
            return std::popcount(photo->quality->perceptual_hash ^ first) <= max_hash_distance;
        });
        Json group = Json::array();
        for (auto photo = photos.begin(); photo != others.begin(); ++photo)
            group.push_back(id_and_name(**photo));
        if (group.size() > 1) groups.push_back(std::move(group));
        photos.erase(photos.begin(), others.begin());
    }
    return groups;
}

std::vector<Photo> measure_photos(const Call& call, const std::string& project) {
    std::vector<Photo> photos;
    for (const Record& copy : promotion::project_copies(call.db, project)) {
        if (photos.size() == max_photos) break;
        if (base::text_equals(*copy, "type", "image") &&
            promotion::asset_granted_to_run(call.db, call.run, copy))
            photos.push_back({copy, std::nullopt});
    }
    base::in_parallel(photos.size(), [&](std::size_t i) {
        try {
            photos[i].quality = pictures::measure_quality(call.file_of(*photos[i].record));
        } catch (const std::exception&) {
            // The photo is reported as unreadable.
        }
    });
    return photos;
}

}  // namespace

Json audit_library(const Call& call) {
    const std::vector<Photo> photos = measure_photos(call, call.project());
    std::vector<const Photo*> checked;
    Json weak = Json::array();
    Json unreadable = Json::array();
    for (const Photo& photo : photos) {
        if (!photo.quality) {
            unreadable.push_back(id_and_name(photo));
            continue;
        }
        checked.push_back(&photo);
        if (Json reasons = find_weaknesses(*photo.quality); !reasons.empty()) {
            weak.push_back(id_and_name(photo));
            weak.back()["reasons"] = std::move(reasons);
        }
    }
    return {{"checked", checked.size()},
            {"skipped", unreadable.size()},
            {"unreadable", std::move(unreadable)},
            {"duplicateGroups", group_duplicates(checked)},
            {"weak", std::move(weak)},
            {"notice",
             "Near-copies and weak pictures are suggestions: look at them with view_media before telling the "
             "user to drop anything. Nothing was deleted or changed."}};
}

}  // namespace media_tools
