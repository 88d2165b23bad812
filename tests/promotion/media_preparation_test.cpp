// Jobs with the real video engine and the real module for pictures.
#include "promotion/media_preparation.h"

#include <gmock/gmock.h>

#include "pictures/convert.h"
#include "pictures/photo.h"
#include "platform/child.h"
#include "promotion/bakery.h"
#include "promotion/media_use.h"
#include "promotion/small_pictures.h"
#include "store/failure_of.h"

using promotion::prepare_media_job;
using store::Table;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;
namespace fs = std::filesystem;

namespace {

class MediaPreparation : public testing::Test {
  protected:
    // Adds a picture or video in one color to the library and returns its id.
    std::string copy(const std::string& name, const std::string& color, const std::string& seconds = "") {
        const fs::path file = bakery.pictures.path / name;
        std::vector<std::string> arguments{"ffmpeg", "-v", "error", "-f", "lavfi", "-i"};
        arguments.push_back("color=" + color + ":s=400x300" + (seconds.empty() ? "" : ":d=" + seconds));
        if (seconds.empty()) arguments.insert(arguments.end(), {"-frames:v", "1"});
        arguments.push_back(file);
        EXPECT_EQ(platform::run_program({.arguments = arguments}).status, 0);
        return promotion::import_selected_media(bakery.profile, "shop", file)["id"];
    }
    Json run_job(const Json& sources, const Json& options, const Json& formats = {"square"}) {
        const Json job = {{"id", "media-job-1"}, {"kind", "promotion-media-job"},
                          {"projectId", "shop"}, {"sources", sources},
                          {"formats", formats},  {"options", options},
                          {"status", "working"}};
        bakery.save(Table::attachments, job);
        result = prepare_media_job(bakery.profile, job, {});
        return result["outputs"];
    }
    fs::path file_of(const Json& copy) {
        return promotion::library_copy_path(bakery.profile, base::text(copy, "id"));
    }
    static std::vector<std::string> values_of(const Json& copies, const char* member) {
        std::vector<std::string> values;
        for (const Json& copy : copies)
            values.emplace_back(base::text(copy, member));
        return values;
    }

    Bakery bakery;
    Json result;
};

}  // namespace

TEST_F(MediaPreparation, CreatesEachPhotoInEachFormat) {
    const std::string bread = copy("Chléb.png", "red");
    const std::string rolls = copy("Housky.jpg", "blue");
    const std::string logo = copy("logo.png", "white");
    bakery.save(Table::settings, {{"id", "promo-brand-shop"}, {"logoAsset", logo}});
    const Json result = run_job({bread, rolls}, {{"captions", {{rolls, "Čerstvé housky"}}}, {"logo", true}},
                                {"square", "portrait"});
    EXPECT_THAT(values_of(result, "format"), ElementsAre("square", "portrait", "square", "portrait"));
    EXPECT_EQ(result[1]["sources"], Json{bread});
    EXPECT_EQ(result[2]["sources"], Json{rolls});
    EXPECT_EQ(result[2], bakery.load(Table::attachments, base::text(result[2], "id")));
    EXPECT_EQ(pictures::picture_size(file_of(result[1])), (pictures::Size{1080, 1920}));
    // Both photos have a single color, so the title makes its file larger than the other.
    EXPECT_GT(fs::file_size(file_of(result[2])), 1.2 * fs::file_size(file_of(result[0])));
    EXPECT_EQ(bakery.load(Table::attachments, "media-job-1")["progress"], 100);
    EXPECT_TRUE(base::entries_of(bakery.folder.path / "promotion-media/jobs").empty());
}

TEST_F(MediaPreparation, CropsEachPhotoAtItsFocus) {
    const std::string halves = "red:s=400x300,drawbox=x=200:w=200:c=blue:t=fill,scale=flags=neighbor";
    const std::string left = copy("left.png", halves);
    const std::string right = copy("right.png", halves);
    const Json result =
        run_job({left, right}, {{"focusX", 0}, {"focuses", {{right, {{"focusX", 1}}}}}}, {"portrait"});
    const auto is_red = [&](const Json& copy) {
        const auto one_pixel = [](pictures::Size size) { return pictures::fill(size, {1, 1}); };
        return *pictures::open_picture(file_of(copy), one_pixel).at(0, 0) > 128;
    };
    EXPECT_TRUE(is_red(result[0]));
    EXPECT_FALSE(is_red(result[1]));
}

TEST_F(MediaPreparation, CreatesCollagesSlidesCoversAndVideos) {
    const std::string bread = copy("bread.png", "red");
    const std::string rolls = copy("rolls.png", "blue");
    const std::string clip = copy("clip.mp4", "green", "2");
    Json renamed = bakery.load(Table::attachments, rolls);
    renamed["name"] = "Mr. Baker";
    bakery.save(Table::attachments, renamed);
    struct Case {
        Json sources;
        Json options;
        std::size_t result;
        const char* label;
        const char* name;
    };
    const Case cases[] = {
        {{bread, rolls},
         {{"collage", Json::object()}, {"caption", "Today"}},
         1,
         "Collage",
         "bread · Collage.jpg"},
        {{bread}, {{"carousel", {{"slices", 3}}}, {"caption", "Today"}}, 3, "Slide", "bread · Slide.jpg"},
        {{clip}, {{"cover", {{"time", 1}}}, {"caption", "Today"}}, 1, "Cover", "clip · Cover.jpg"},
        {{clip}, {{"duration", 1}}, 1, "Reel", "clip · Reel.mp4"},
        {{rolls}, Json::object(), 1, "Reel", "Mr. Baker · Reel.jpg"},
        {{bread, rolls}, {{"transition", "fade"}, {"photoSeconds", 2}}, 1, "Reel", "bread · Reel.mp4"},
        {{bread}, {{"slideshow", true}, {"duration", 1}}, 1, "Reel", "bread · Reel.mp4"},
    };
    for (const Case& one : cases) {
        const Json result = run_job(one.sources, one.options);
        EXPECT_THAT(result, SizeIs(one.result)) << one.options;
        EXPECT_THAT(values_of(result, "variant"), Each(one.label));
        EXPECT_THAT(values_of(result, "name"), Each(one.name));
        EXPECT_EQ(result[0]["sources"], one.sources);
        EXPECT_GT(base::integer(result[0], "bytes"), 1000);
    }
}

TEST_F(MediaPreparation, SkipsAndReportsDamagedFiles) {
    const std::string bread = copy("bread.png", "red");
    const std::string rolls = copy("rolls.png", "blue");
    const std::string clip = copy("clip.mp4", "green", "1");
    const std::string cut_off = copy("Housky.jpg", "white");
    const std::string lost = copy("lost.mp4", "white", "1");
    for (const std::string& id : {cut_off, lost})
        fs::resize_file(file_of(bakery.load(Table::attachments, id)), 700);
    EXPECT_THAT(run_job({bread, cut_off, rolls}, {}, {"square", "portrait"}), SizeIs(4));
    EXPECT_EQ(result["error"], "Left out, damaged or unreadable: Housky.jpg");
    const auto error_of = [&](const Json& sources, const Json& options) {
        return failure_of([&] { run_job(sources, options); });
    };
    const std::string photo = "Damaged or unreadable: Housky.jpg";
    EXPECT_EQ(error_of({cut_off}, {}), photo);
    EXPECT_EQ(error_of({bread, cut_off}, {{"collage", Json::object()}}), photo);
    EXPECT_EQ(error_of({clip, cut_off}, {{"slideshow", true}}), photo);
    EXPECT_EQ(error_of({clip, lost}, {{"slideshow", true}}), "Damaged or unreadable: lost.mp4");
}

TEST_F(MediaPreparation, ReportsPhotosThatAreTooLarge) {
    const std::string bread = copy("bread.png", "red");
    const std::string large = copy("rolls.png", "blue");
    const fs::path file = file_of(bakery.load(Table::attachments, large));
    ASSERT_EQ(platform::run_program({.arguments = {"ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i",
                                                   "color=blue:s=12000x9000", "-frames:v", "1", file}})
                  .status,
              0);
    const std::string reason = "Larger than 16,000 pixels a side or 89 megapixels: rolls.png";
    EXPECT_THAT(run_job({bread, large}, {}), SizeIs(1));
    EXPECT_EQ(result["error"], reason);
    EXPECT_EQ(failure_of([&] { run_job({large}, {}); }), reason);
    EXPECT_EQ(failure_of([&] { run_job({bread, large}, {{"collage", Json::object()}}); }), reason);
}

TEST_F(MediaPreparation, RejectsInvalidRequests) {
    const std::string photo = copy("a.png", "red");
    const std::string clip = copy("a.mp4", "green", "1");
    Json far = bakery.load(Table::attachments, photo);
    far["id"] = "media-far";
    far["projectId"] = "other";
    bakery.save(Table::attachments, far);
    const std::string carousel = "A carousel cut needs exactly ONE photo";
    const std::string too_long(161, 'x');
    const std::tuple<Json, Json, Json, std::string> cases[] = {
        {Json::array(), {}, {"square"}, "Choose 1–12 source files"},
        {Json(13, photo), {}, {"square"}, "Choose 1–12 source files"},
        {{"media-far"}, {}, {"square"}, "Media belongs to another project or was removed"},
        {{photo}, {}, Json::array(), "Choose 1–3 output formats"},
        {{photo}, {}, {"wide"}, "Choose portrait (9:16)"},
        {{photo}, {{"focusX", 1.5}}, {"square"}, "Media option is outside its supported range"},
        {{photo}, {{"focusX", "1"}}, {"square"}, "Invalid media option"},
        {{photo}, {{"zoom", "sideways"}}, {"square"}, "Zoom must be one of"},
        {{photo}, {{"caption", too_long}}, {"square"}, "Titles may contain at most 160 characters"},
        {{photo}, {{"captions", nullptr}}, {"square"}, "Photo titles must be keyed by source asset ID"},
        {{photo}, {{"captions", {{clip, "x"}}}}, {"square"}, "Use titles up to 160 characters"},
        {{photo}, {{"carousel", {{"slices", 1}}}}, {"square"}, carousel},
        {{clip}, {{"carousel", {{"slices", 3}}}}, {"square"}, carousel},
        {{photo}, {{"logo", {{"asset", "media-far"}}}}, {"square"}, "The logo must be a picture from this"},
        {{photo}, {{"logo", true}}, {"square"}, "The logo must be a picture from this"},
        {{photo, clip}, {{"collage", Json::object()}}, {"square"}, "A collage needs 2-9 photos"},
        {{photo}, {{"cover", Json::object()}}, {"square"}, "A cover is made from exactly one video"},
        {{photo, clip}, {}, {"square"}, "To join several clips or clips with photos, set slideshow=true"},
        {{clip}, {{"duration", 200}}, {"square"}, "Media option is outside its supported range"},
    };
    const std::size_t files = bakery.files_in_library();
    for (const auto& [sources, options, formats, error] : cases)
        EXPECT_THAT(failure_of([&] { run_job(sources, options, formats); }), HasSubstr(error)) << options;
    EXPECT_EQ(bakery.files_in_library(), files);
}

TEST_F(MediaPreparation, CachesSmallPicturesAndVideoDurations) {
    const std::string clip = copy("clip.mp4", "green", "2");
    const std::string photo = copy("photo.png", "red");
    for (const std::string& id : {clip, photo}) {
        const std::string picture = promotion::small_picture(bakery.profile, id);
        EXPECT_TRUE(pictures::picture_size(bakery.file("small.jpg", picture))) << id;
    }
    EXPECT_EQ(bakery.load(Table::attachments, clip)["seconds"], 2.0);
    EXPECT_EQ(bakery.events().back(), (Json{{"id", clip}}));
    // The small picture is stored, so the damaged file isn't read again.
    base::write_file(file_of(bakery.load(Table::attachments, clip)), "damaged");
    EXPECT_FALSE(promotion::small_picture(bakery.profile, clip).empty());
    EXPECT_EQ(failure_of([&] { promotion::small_picture(bakery.profile, "media-none"); }), "Media not found");
}

TEST_F(MediaPreparation, ShowsSmallPicturesEvenIfCachingFails) {
    const std::string photo = copy("photo.png", "red");
    base::write_file(bakery.folder.path / "promotion-media" / "small", "in the way, like a full disk");
    EXPECT_FALSE(promotion::small_picture(bakery.profile, photo).empty());
}
