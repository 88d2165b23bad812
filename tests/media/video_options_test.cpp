#include "base/failure.h"
#include "media/video/options.h"

namespace {

std::string error_of(const char* options) {
    try {
        media::parse_video_edit_options(base::parse_json(options).value());
        return "none";
    } catch (const Failure& failure) {
        return failure.what();
    }
}

TEST(VideoOptions, HaveDefaults) {
    for (const char* const options :
         {"null", "[]", "{}", R"({"transition": false, "zoom": 5, "fit": null})"}) {
        const media::VideoEditOptions read =
            media::parse_video_edit_options(base::parse_json(options).value());
        EXPECT_FALSE(read.transition || read.trim_silence || read.auto_captions || read.is_blurred)
            << options;
        EXPECT_EQ(read.zoom, "none");
        EXPECT_EQ(read.focus_x, 0.5);
        EXPECT_EQ(read.photo_seconds, 3);
        EXPECT_EQ(read.clip_seconds, 6);
    }
}

TEST(VideoOptions, HaveShortAndLongForms) {
    const media::VideoEditOptions brief = media::parse_video_edit_options(
        {{"transition", "zoomin"}, {"trimSilence", true}, {"autoCaptions", true}, {"clipSeconds", 30}});
    EXPECT_EQ(brief.transition->name, "zoomin");
    EXPECT_EQ(brief.transition->duration, 0.5);
    EXPECT_EQ(brief.trim_silence->noise_db, -35);
    EXPECT_TRUE(brief.auto_captions->is_karaoke);
    EXPECT_FALSE(brief.auto_captions->language);
    EXPECT_EQ(brief.clip_seconds, 30);

    const media::VideoEditOptions full =
        media::parse_video_edit_options({{"transition", {{"duration", 1}}},
                                         {"fit", "blur"},
                                         {"trimSilence", {{"noiseDb", -15}}},
                                         {"autoCaptions", {{"language", "cs"}, {"style", "plain"}}}});
    EXPECT_EQ(full.transition->name, "fade");
    EXPECT_EQ(full.transition->duration, 1);
    EXPECT_TRUE(full.is_blurred);
    EXPECT_EQ(full.trim_silence->noise_db, -15);
    EXPECT_EQ(full.trim_silence->min_seconds, 0.6);
    EXPECT_FALSE(full.auto_captions->is_karaoke);
    EXPECT_EQ(full.auto_captions->language, "cs");
}

TEST(VideoOptions, AreRejectedWithTheReason) {
    const std::string transitions =
        "Transition must be one of: fade, fadeblack, dissolve, wipeleft, wiperight, slideleft, slideright, "
        "circleopen, smoothleft, smoothright, zoomin";
    const std::string range = "Video option is outside the supported range";
    const std::string language = "Caption language must be a two-letter code such as cs or en";
    const std::pair<const char*, std::string> cases[] = {
        {R"({"transition": true})", "Invalid transition option"},
        {R"({"transition": "Fade"})", transitions},
        {R"({"transition": {"type": "none", "duration": 3}})", range},
        {R"({"zoom": "In"})", "Zoom must be one of: none, in, out, pan-left, pan-right"},
        {R"({"fit": "cover"})", "Fit must be fill or blur"},
        {R"({"trimSilence": 1})", "Invalid trimSilence option"},
        {R"({"trimSilence": {"noiseDb": -14.9}})", range},
        {R"({"trimSilence": {"minSeconds": "1"}})", "Invalid video option"},
        {R"({"autoCaptions": "cs"})", "Invalid autoCaptions option"},
        {R"({"autoCaptions": {"language": "CS"}})", language},
        {R"({"autoCaptions": {"language": "", "style": "bold"}})", language},
        {R"({"autoCaptions": {"language": "auto", "style": "bold"}})",
         "Caption style must be karaoke or plain"},
        {R"({"focusX": 1.01})", range},
        {R"({"photoSeconds": 10.5})", range},
        {R"({"photoSeconds": 10, "clipSeconds": 60, "focusY": 0})", "none"},
    };
    for (const auto& [options, error] : cases)
        EXPECT_EQ(error_of(options), error) << options;
}

}  // namespace
