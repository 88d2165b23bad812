// Small videos that the real engine makes.
#include <thread>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "media/video/pipeline.h"
#include "platform/child.h"
#include "small_disk.h"
#include "store/test_workspace.h"
#include "wait_until.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

constexpr pictures::Size size{180, 320};

platform::Outcome run(std::vector<std::string> arguments) {
    const platform::Outcome outcome = platform::run_program({.arguments = std::move(arguments)});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    return outcome;
}

class Videos : public testing::Test {
  protected:
    Videos() { base::make_private_folder(work.folder); }

    // Makes a clip in one color. Its sound, if any, is silent in every other second.
    fs::path clip(const std::string& color, int seconds, bool has_sound,
                  const std::string& measures = "320x180") {
        const std::string length = ":d=" + std::to_string(seconds);
        fs::path file = top.path / (color + ".mov");
        std::vector<std::string> arguments{
            "ffmpeg", "-v", "error", "-f", "lavfi", "-i", "color=" + color + ":r=25:s=" + measures + length};
        if (has_sound)
            for (const char* const argument :
                 {"-f", "lavfi", "-i", "aevalsrc=sin(2000*t)*lt(mod(t\\,2)\\,1)"})
                arguments.emplace_back(argument);
        for (const char* const argument :
             {"-vf", "scale=out_color_matrix=bt709", "-colorspace", "bt709", "-shortest", "-metadata",
              "title=My street 5", "-metadata", "comment=Duration: 00:00:01.00, x"})
            arguments.emplace_back(argument);
        arguments.push_back(file);
        run(arguments);
        return file;
    }

    // Returns red, green and blue in the middle of a picture, or of a video at this time.
    static std::vector<int> color_at(const fs::path& file, const std::string& time = {}) {
        std::vector<std::string> arguments{"ffmpeg", "-v", "error"};
        if (!time.empty()) arguments.insert(arguments.end(), {"-ss", time});
        arguments.insert(arguments.end(), {"-i", file, "-frames:v", "1", "-vf", "crop=2:2,scale=1:1", "-f",
                                           "rawvideo", "-pix_fmt", "rgb24", "-"});
        std::vector<int> colors;
        for (const char byte : run(std::move(arguments)).output)
            colors.push_back(static_cast<unsigned char>(byte));
        return colors;
    }

    static std::string describe_video(const fs::path& video) {
        return run({"ffprobe", "-v", "error", "-show_entries",
                    "format=duration:format_tags:stream=width,height,codec_name", "-of", "compact", video})
            .output;
    }

    const TestFolder top;
    media::MediaWork work{.profile = top.path / "profile", .folder = top.path / "job"};
    const fs::path target = work.folder / "made.mp4";
};

MATCHER_P(nearly, value, "") {
    return std::abs(arg - value) < 12;
}

TEST_F(Videos, AreJoinedFromClipsAndPhotos) {
    const fs::path photo = top.path / "photo.png";
    run({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "color=0x20C040:s=300x200", "-frames:v", "1", photo});
    const std::vector<media::MediaSource> sources{
        {clip("red", 2, false, "2560x1440")}, {photo, true}, {clip("blue", 2, true)}};
    const Json options{{"transition", {{"duration", 0.4}}},
                       {"zoom", "in"},
                       {"photoSeconds", 2},
                       {"slideCaptions", {"", "50% \\ {off}: it's new", ""}}};
    media::run_video_pipeline(work, sources, size, options, target);

    EXPECT_THAT(describe_video(target), HasSubstr("codec_name=h264|width=180|height=320"));
    EXPECT_THAT(describe_video(target), HasSubstr("codec_name=aac"));
    EXPECT_THAT(describe_video(target), HasSubstr("duration=5.2"));
    EXPECT_THAT(describe_video(target), Not(HasSubstr("street")));
    EXPECT_THAT(color_at(target, "1"), ElementsAre(nearly(254), nearly(0), nearly(0)));
    EXPECT_THAT(color_at(target, "2.6"), ElementsAre(nearly(0x20), nearly(0xC0), nearly(0x40)));
    EXPECT_THAT(color_at(target, "5.1"), ElementsAre(nearly(0), nearly(0), nearly(254)));
}

// If the shape of the pixels were ignored, people would look taller and their heads would be cut off.
TEST_F(Videos, WithNonSquarePixelsKeepTheirAspectRatio) {
    const fs::path dvd = top.path / "dvd.mov";
    run({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "color=blue:r=25:s=360x288:d=1", "-vf",
         "drawbox=w=360:h=24:color=red:t=fill,setsar=64/45", dvd});
    media::run_video_pipeline(work, {{dvd}}, {320, 180}, Json::object(), target);
    const fs::path edge = top.path / "edge.png";
    run({"ffmpeg", "-v", "error", "-i", target, "-frames:v", "1", "-vf", "crop=8:8:160:2", edge});
    EXPECT_THAT(color_at(edge), ElementsAre(nearly(254), nearly(0), nearly(0)));
}

// Characters that no font has would be drawn as boxes, which all look the same.
TEST_F(Videos, HaveTitlesInEveryScriptWithAFont) {
    const fs::path photo = top.path / "photo.png";
    run({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "color=0x20C040:s=300x200", "-frames:v", "1", photo});
    const auto draw = [&](const char* title) -> std::string {
        const fs::path titled = work.folder / (base::new_uuid() + ".jpg");
        try {
            media::caption_photo(work, photo, {300, 200}, title, titled);
        } catch (const Failure& failure) {
            return failure.what();
        }
        return base::read_file(titled, 1 << 20);
    };
    const char* const error = "No font on this computer has all letters of this title";
    for (const auto& [one, other] :
         {std::pair{"שלום", "מלון"}, {"ورود", "خبز"}, {"गुलाब", "रोटी"}, {"玫瑰", "面包"}}) {
        const std::string drawn = draw(one);
        if (drawn != error) {
            EXPECT_NE(drawn, draw(other)) << one;
        }
    }
    EXPECT_EQ(draw("\u0EFF"), error) << "unassigned character";
    const Json second{{"slideCaptions", {"", "\u0EFF"}}};
    EXPECT_THAT(
        [&] {
            media::run_video_pipeline(work, {{photo, true}, {photo, true}}, size, second, target);
        },
        testing::ThrowsMessage<Failure>(error));
}

TEST_F(Videos, AreCutAtSilencesAndGetCaptions) {
    std::vector<std::size_t> sample_counts;
    work.speech.check = [] {};
    work.speech.transcribe = [&](const std::vector<float>& sound, const auto& language, const auto&) {
        EXPECT_EQ(language, "cs");
        sample_counts.push_back(sound.size());
        return std::vector<media::SpokenPiece>{{" Dobrý", 0.1, 0.5}, {" den", 0.5, 0.9}};
    };
    const fs::path source = clip("blue", 6, true);
    const std::string before = base::read_file(source, 1 << 20);
    const Json options{
        {"start", 1}, {"duration", 4}, {"trimSilence", true}, {"autoCaptions", {{"language", "cs"}}}};
    const Json result = media::run_video_pipeline(work, {{source}}, size, options, target);

    // 0.15 seconds of a silence remain at each end.
    EXPECT_NEAR(base::number(result, "silenceRemovedSeconds"), 1.55, 0.1);
    EXPECT_EQ(result["transcript"][0]["text"], " Dobrý");
    EXPECT_THAT(describe_video(target), HasSubstr("duration=2.4"));

    // The next format reuses the transcript.
    media::run_video_pipeline(work, {{source}}, {200, 200}, options, work.folder / "square.mp4");
    ASSERT_EQ(sample_counts.size(), 1U);
    EXPECT_NEAR(static_cast<double>(sample_counts[0]) / 16000, 2.45, 0.1);
    EXPECT_EQ(base::read_file(source, 1 << 20), before);
}

TEST_F(Videos, HaveCoversWithTitles) {
    const fs::path source = clip("0x20C040", 2, false);
    const fs::path cover = work.folder / "cover.jpg";
    for (const Json& time : {Json{}, Json{0}, Json{2}}) {
        for (const char* const fit : {"fill", "blur"}) {
            const Json options{{"cover", {{"time", time}}}, {"caption", "New"}, {"fit", fit}};
            media::make_video_cover(work, source, size, options, cover);
            EXPECT_THAT(color_at(cover), ElementsAre(nearly(0x20), nearly(0xC0), nearly(0x40))) << options;
        }
    }
    const fs::path titled = work.folder / "titled.jpg";
    media::caption_photo(work, cover, size, "Hello", titled);
    EXPECT_THAT(color_at(titled), ElementsAre(nearly(0x20), nearly(0xC0), nearly(0x40)));
}

TEST_F(Videos, ReportInvalidOptions) {
    const media::MediaSource silent{clip("red", 2, false)};
    const media::MediaSource photo{top.path / "photo.jpg", true};
    const struct {
        std::vector<media::MediaSource> sources;
        Json options;
        const char* message;
    } cases[] = {
        {{silent, silent}, {{"trimSilence", true}}, "Silence trimming works on one video with sound"},
        {{photo}, {{"autoCaptions", true}}, "Automatic captions need a video with speech"},
        {{silent, photo}, {{"autoCaptions", true}}, "Automatic captions work on one video with speech"},
        {{silent}, {{"autoCaptions", true}}, "Download the model first"},
        {{silent}, {{"trimSilence", true}}, "This video has no sound track to trim silence from"},
        {{silent}, {{"start", 3}}, "Video option is outside the supported range"},
    };
    work.speech.check = [] { throw Failure{"Download the model first"}; };
    for (const auto& [sources, options, message] : cases) {
        try {
            media::run_video_pipeline(work, sources, size, options, target);
            ADD_FAILURE() << message;
        } catch (const Failure& failure) {
            EXPECT_STREQ(failure.what(), message);
        }
    }
    EXPECT_THAT(base::entries_of(work.folder), IsEmpty());
}

TEST_F(Videos, ReportAFullDisk) {
    const SmallDisk disk;
    if (!disk) GTEST_SKIP() << "needs to mount a disk";
    const TestFolder there;
    const fs::path clip = there.path / "snow.mp4";
    run({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "color=gray:s=320x180:d=8,noise=alls=100:allf=t",
         "-b:v", "4M", clip});
    work.folder = there.path;
    const fs::path film = disk.fill();
    fs::resize_file(film, fs::file_size(film) - (1 << 20));
    try {
        run_video_pipeline(work, {{clip}}, size, Json::object(), there.path / "made.mp4");
        FAIL();
    } catch (const Failure& failure) {
        EXPECT_STREQ(failure.what(), "Cannot prepare media copies");
    }
}

TEST_F(Videos, StopOnRequest) {
    const fs::path source = clip("red", 20, false);
    std::stop_source stop;
    work.stop = stop.get_token();
    work.progress = [&](double share) {
        EXPECT_LT(share, 1);
        stop.request_stop();
    };
    try {
        media::run_video_pipeline(work, {{source}}, {1920, 1080}, {{"duration", 20}, {"fit", "blur"}},
                                  target);
        ADD_FAILURE() << "the video was made despite the stop request";
    } catch (const Failure& failure) {
        EXPECT_STREQ(failure.what(), "Media preparation cancelled");
    }
    EXPECT_THAT(base::entries_of(work.folder), IsEmpty());
}

}  // namespace
