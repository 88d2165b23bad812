// Texts that are given to the video engine, and the reading of its output.
#include "base/failure.h"
#include "media/video/captions.h"
#include "media/video/engine_session.h"
#include "media/video/filters.h"
#include "media/video/join.h"
#include "media/video/silence.h"
#include "media/video/titles.h"

namespace media {

void PrintTo(const TimeSpan& span, std::ostream* out) {
    *out << span.start << " to " << span.end;
}

}  // namespace media

namespace {

using media::SpokenPiece;
using media::TimeSpan;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

MATCHER_P2(lasts, start, end, "") {
    return std::abs(arg.start - start) < 1e-6 && std::abs(arg.end - end) < 1e-6;
}

template <class Work>
std::string error_of(Work&& work) {
    try {
        work();
        return "none";
    } catch (const Failure& failure) {
        return failure.what();
    }
}

constexpr const char* report =
    "Input #0, mov,mp4,m4a,3gp,3g2,mj2, from 'clip.mp4':\n"
    "  Metadata:\n"
    "    title           : Audio: test\n"
    "    comment         : silence_start: 2\n"
    "                    : Duration: 00:00:01.00, x\n"
    "  Duration: 00:01:05.50, start: 0.000000, bitrate: 273 kb/s\n"
    "  Stream #0:0[0x1](und): Video: h264 (High) (avc1 / 0x31637661), yuv420p(tv, bt709, progressive), "
    "1920x1080 [SAR 1:1 DAR 16:9], 225 kb/s, 30 fps, 30 tbr, 15360 tbn (default)\n";

TEST(VideoProbe, IgnoresTheFilesOwnMetadata) {
    const media::VideoProbe silent = media::parse_probe(report);
    EXPECT_EQ(silent.duration_seconds, 65.5);
    EXPECT_FALSE(silent.has_audio);
    EXPECT_EQ(silent.size.height, 1080);
    EXPECT_EQ(silent.colors, "null");

    const std::string whole = report;
    const std::string unknown =
        "  Stream #0:2[0x3]: Audio: none (apac / 0x63617061), 48000 Hz, 4.0, 48 kb/s\n";
    const std::string sound =
        "  Stream #0:1[0x2](und): Audio: aac (LC) (mp4a / 0x6134706D), 48000 Hz, mono\n";
    const std::string written = "Stream mapping:\n  Stream #0:1: Audio: pcm_s16le, 48000 Hz, mono\n";
    EXPECT_TRUE(media::parse_probe(whole + sound + unknown).has_audio);
    EXPECT_FALSE(media::parse_probe(whole + unknown + written).has_audio);
    EXPECT_EQ(error_of([] { media::parse_probe("  Duration: N/A, bitrate: N/A\n"); }),
              "Cannot read this video's length");
}

TEST(Silences, AreRemovedExceptForAShortPause) {
    const std::string log =
        "    comment         : silence_start: 0\n"
        "[silencedetect @ 0x5] silence_start: -0.01\n"
        "[silencedetect @ 0x5] silence_end: 1 | silence_duration: 1.01\n"
        "[silencedetect @ 0x5] silence_end: 1.5 | silence_duration: 9\n"
        "[silencedetect @ 0x5] silence_start: 2\n"
        "[silencedetect @ 0x5] silence_end: 3 | silence_duration: 1\n"
        "[silencedetect @ 0x5] silence_start: 3.2\n"
        "[silencedetect @ 0x5] silence_end: 3.25 | silence_duration: 0.05\n"
        "[silencedetect @ 0x5] silence_start: 9";
    const auto silences = media::parse_silence_log(log, 10);
    EXPECT_THAT(silences, ElementsAre(lasts(0., 1.), lasts(2., 3.), lasts(3.2, 3.25), lasts(9., 10.)));
    EXPECT_THAT(media::compute_kept_spans(silences, 10), ElementsAre(lasts(0.85, 2.15), lasts(2.85, 9.15)));
    EXPECT_THAT(media::compute_kept_spans({{0, 10}}, 10), IsEmpty());
}

TEST(FilterGraphs, CutAndJoinSpans) {
    EXPECT_EQ(media::build_cut_and_join_graph({{0, 1.2}, {2.5, 4}}),
              "[0:v]split=2[sv0][sv1];[0:a]asplit=2[sa0][sa1];"
              "[sv0]trim=start=0.000:end=1.200,setpts=PTS-STARTPTS[v0];"
              "[sa0]atrim=start=0.000:end=1.200,asetpts=PTS-STARTPTS[a0];"
              "[sv1]trim=start=2.500:end=4.000,setpts=PTS-STARTPTS[v1];"
              "[sa1]atrim=start=2.500:end=4.000,asetpts=PTS-STARTPTS[a1];"
              "[v0][a0][v1][a1]concat=n=2:v=1:a=1[cv][ca]");
}

TEST(FilterGraphs, OverlapSegmentsByTheTransition) {
    const media::JoinSegment photo{.duration = 5, .picture = "null"};
    media::JoinSegment clip{.duration = 5, .picture = "null", .sound = 3};
    media::VideoEditOptions options;
    options.transition = {{"fade", 0.5}};
    const std::string graph = media::build_join_graph({photo, clip, photo}, options);
    EXPECT_THAT(graph, HasSubstr("[v0][v1]xfade=transition=fade:duration=0.500:offset=4.500[x1];"));
    EXPECT_THAT(graph, HasSubstr("[x1][v2]xfade=transition=fade:duration=0.500:offset=9.000[vout];"));
    EXPECT_THAT(graph, HasSubstr("[y1][a2]acrossfade=d=0.500:c1=tri:c2=tri[aout]"));
    EXPECT_THAT(media::segment_times({photo, clip, photo}, options),
                ElementsAre(lasts(0., 4.75), lasts(4.75, 9.25), lasts(9.25, 14.)));

    clip.duration = 1;
    EXPECT_EQ(error_of([&] {
                  media::check_segments({photo, clip}, options);
              }),
              "Each clip or photo must be longer than twice the transition");
    options.transition.reset();
    EXPECT_THAT(media::build_join_graph({photo, photo}, options),
                HasSubstr("[v0][v1]concat=n=2:v=1:a=0[vout]"));
}

TEST(VideoProbe, ChoosesTheColorConversion) {
    const std::pair<const char*, const char*> cases[] = {
        {"yuv420p10le(tv, bt2020nc/bt2020/arib-std-b67, progressive), 480x270", "zscale"},
        {"yuv420p(tv, bt709, progressive), 1920x1080", "null"},
        {"(avc1 / 0x31637661), yuv420p(progressive), 1920x1080 [SAR", "null"},
        {"(avc1 / 0x31637661), yuv420p(progressive), 480x270 [SAR", "scale=out_color_matrix"},
        {"yuvj420p(pc, bt470bg/bt470bg/smpte170m), 1920x1080", "scale=out_color_matrix"},
    };
    const std::string before = "  Duration: 00:00:01.00, start\n  Stream #0:0: Video: h264 ";
    for (const auto& [stream, filter] : cases)
        EXPECT_THAT(media::parse_probe(before + stream).colors, HasSubstr(filter)) << stream;
}

TEST(Titles, BelongToTheirSegmentsAndAreValidated) {
    const std::vector<TimeSpan> pieces{{0, 3}, {3, 6}};
    const auto titles =
        media::read_slide_captions({{"slideCaptions", {"", "Friday"}}, {"caption", "x"}}, pieces);
    ASSERT_EQ(titles.size(), 1U);
    EXPECT_EQ(titles[0].text, "Friday");
    EXPECT_EQ(titles[0].span->start, 3);
    EXPECT_FALSE(media::read_slide_captions({{"caption", "Friday"}}, pieces).at(0).span);
    EXPECT_EQ(media::read_slide_captions({{"caption", "Dvor\u030Ca\u0301k"}}, pieces).at(0).text, "Dvořák");

    std::string long_title;
    for (int i = 0; i < 160; ++i)
        long_title += "ř";
    const std::pair<Json, const char*> cases[] = {
        {{{"slideCaptions", {"one"}}}, "Each slide needs its own title entry"},
        {{{"slideCaptions", {"one", 2}}}, "Slide title must be text"},
        {{{"caption", long_title}}, "none"},
        {{{"caption", long_title + "ř"}}, "Titles may contain at most 160 characters"},
        {{{"caption", "Sale ❤"}},
         "The current caption font does not support emoji. Use plain text for the rendered title"},
    };
    for (const auto& [options, error] : cases)
        EXPECT_EQ(error_of([&] { media::read_slide_captions(options, pieces); }), error) << options;
}

TEST(Titles, AreWrappedIntoLinesOfSimilarLength) {
    const pictures::Size size{1080, 1920};  // 30 characters in a line
    EXPECT_EQ(media::wrap_title("We open on Friday", size), "We open on Friday");
    EXPECT_EQ(media::wrap_title("Fresh bread and coffee for everybody\nhere", size),
              "Fresh bread and coffee\nfor everybody here");
    EXPECT_EQ(media::wrap_title("Donaudampfschifffahrtsgesellschaft", size),
              "Donaudampfschifffahrtsgesells-\nchaft");
    EXPECT_EQ(media::wrap_title("水曜日に焼きたてのキャラウェイ入りライ麦パン", size),
              "水曜日に焼きたてのキャラウェ\nイ入りライ麦パン");
}

TEST(Captions, CombineRecognizedPiecesIntoWords) {
    const auto words = media::build_caption_words(
        {{" Hel", 0, 0.5}, {"lo", 0.5, 2.0}, {" [Music]", 1, 2}, {" world", 1.8, 2.4}, {" .", 2.4, 2.5}});
    ASSERT_EQ(words.size(), 2U);
    EXPECT_EQ(words[0].text, "Hello");
    EXPECT_EQ(words[0].end, 1.8);
    EXPECT_EQ(words[1].text, "world.");
    EXPECT_EQ(words[1].end, 2.5);
}

std::string events_of(const std::vector<media::CaptionWord>& words, bool is_karaoke) {
    const std::string script = media::build_caption_subtitle_script(words, {1080, 1920}, is_karaoke);
    EXPECT_THAT(script,
                HasSubstr("Style: Default,Open Sans,83,&H00FFFFFF,&H0000DCFF,&H00000000,&H64000000,-1,0,"
                          "0,0,100,100,0,0,1,9,1,2,180,180,500,1\n"));
    return script.substr(script.find("Effect, Text\n") + 13);
}

TEST(Captions, AreShortLinesThatDoNotOverlap) {
    EXPECT_EQ(events_of({{"Bakers", 1, 1.2},
                         {"welcome", 1.22, 1.6},  // 14 characters, just one line
                         {"a", 1.7, 1.8},
                         {"b.", 1.8, 1.9},  // ends a sentence
                         {"{c\\}", 1.9, 2},
                         {"d", 2.61, 2.7}},  // after a pause
                        false),
              "Dialogue: 0,0:00:01.00,0:00:01.60,Default,,0,0,0,,Bakers welcome\n"
              "Dialogue: 0,0:00:01.70,0:00:01.95,Default,,0,0,0,,a b.\n"
              "Dialogue: 0,0:00:01.95,0:00:02.15,Default,,0,0,0,, c  \n"
              "Dialogue: 0,0:00:02.61,0:00:02.86,Default,,0,0,0,,d\n");
}

TEST(Captions, HighlightTheSpokenWord) {
    EXPECT_EQ(events_of({{"One", 3, 3.01}, {"two", 3.01, 3.2}}, true),
              "Dialogue: 0,0:00:03.00,0:00:03.05,Default,,0,0,0,,{\\c&H0000DCFF&}One{\\c&H00FFFFFF&} two\n"
              "Dialogue: 0,0:00:03.05,0:00:03.26,Default,,0,0,0,,One {\\c&H0000DCFF&}two{\\c&H00FFFFFF&}\n");
    EXPECT_THAT(events_of({{"Nejneobhospodařovávatelnějšími", 1, 2}}, false), HasSubstr(",,{\\fs48}Nej"));
    EXPECT_THAT(events_of({{"words", 1, 2}}, false), Not(HasSubstr("\\fs")));
}

}  // namespace
