#include "flows/story.h"
#include "platform/child.h"

using testing::SizeIs;

namespace {

class MediaStory : public Story {
  protected:
    Json media(const char* action, const Json& payload) {
        return tavrel->call("promotion_media_action", {{"action", action}, {"payload", payload}});
    }
    // A moving picture in the library of the project "shop"; gives its id.
    std::string clip(int seconds) {
        const std::filesystem::path file = home.path / "clip.mp4";
        const std::string source = "testsrc=s=640x360:d=" + std::to_string(seconds);
        const std::vector<std::string> arguments{"ffmpeg", "-v",      "error",     "-f", "lavfi", "-i",
                                                 source,   "-preset", "ultrafast", "-y", file};
        EXPECT_EQ(platform::run_program({.arguments = arguments}).status, 0);
        return media("importPaths", {{"projectId", "shop"}, {"paths", {file}}})[0]["id"];
    }
    Json start(const std::string& clip, int seconds) {
        return media("start", {{"projectId", "shop"},
                               {"sources", {clip}},
                               {"formats", {"portrait"}},
                               {"options", {{"duration", seconds}}}});
    }
    Json library() { return media("list", {{"projectId", "shop"}}); }
};

}  // namespace

TEST_F(MediaStory, AVideoIsCutAndOneThatWasCutOffSaysSo) {
    open_tavrel();
    save("projects", {{"id", "shop"}, {"name", "Shop"}});
    const std::string source = clip(60);
    const Json job = start(source, 1);
    progress(
        job, [](const Json& payload) { return payload["status"] == "ready"; }, "end of the job");
    const Json made = media("job", {{"id", job["id"]}})["outputs"];
    ASSERT_THAT(made, SizeIs(1));
    const Json copies = library();
    ASSERT_THAT(copies, SizeIs(2));
    EXPECT_EQ(copies[1]["id"], made[0]["id"]);
    EXPECT_EQ(copies[1]["outputReady"], true);
    EXPECT_TRUE(std::filesystem::exists(media("show", {{"id", made[0]["id"]}})));

    const Json first = start(source, 60);
    const Json second = start(source, 60);
    EXPECT_EQ(tavrel->refusal("promotion_media_action",
                              {{"action", "start"}, {"payload", {{"projectId", "shop"}}}}),
              "Two media jobs are already running");
    progress(
        first, [](const Json& payload) { return payload.contains("phase"); }, "begin of the job");
    tavrel->kill();

    open_tavrel();
    const auto is_told = [&](const Json& job) {
        return media("job", {{"id", job["id"]}})["error"] ==
               "Media preparation was interrupted. Start a new job; nothing is automatically replayed";
    };
    EXPECT_TRUE(is_told(first));
    EXPECT_TRUE(is_told(second));
    EXPECT_EQ(library(), copies);
    wait_until([&] { return base::entries_of(tavrel->folder() / "promotion-media/jobs").empty(); },
               "removal of half a video");
    media("cancel", {{"id", start(source, 60)["id"]}});  // there is room again
}
