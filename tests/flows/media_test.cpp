#include "flows/end_to_end.h"
#include "pictures/edit.h"
#include "platform/child.h"
#include "standins/speech_model.h"

using testing::SizeIs;

namespace {

class MediaTest : public EndToEndTest {
  protected:
    Json media(const char* action, const Json& payload) {
        return tavrel->call("promotion_media_action", {{"action", action}, {"payload", payload}});
    }
    // Adds a video to the library of the project "shop" and returns its id.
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

    // Adds a photo to the library of the project and returns its id.
    std::string photo(const std::string& project) {
        const std::filesystem::path file = home.path / (project + ".jpg");
        pictures::write_gradient_backdrop(file, {1200, 900}, {200, 90, 0}, {20, 90, 200});
        return media("importPaths", {{"projectId", project}, {"paths", {file}}})[0]["id"];
    }
    static std::string uses(const std::string& tool, const Json& arguments) {
        return "use tavrel_media " + tool + " " + arguments.dump() + "\n";
    }
    // Returns the last `count` tool answers that the agent has read.
    std::vector<Json> answers(std::size_t count) {
        const std::vector<Json> all = recorded("answer");
        std::vector<Json> read;
        for (std::size_t i = all.size() - count; i < all.size(); ++i)
            read.push_back(Json::parse(all[i].get<std::string>(), nullptr, false));
        return read;
    }
};

}  // namespace

TEST_F(MediaTest, AVideoIsTrimmedAndAnInterruptedJobIsReported) {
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
    EXPECT_EQ(tavrel->error_from("promotion_media_action",
                                 {{"action", "start"}, {"payload", {{"projectId", "shop"}}}}),
              "Two media jobs are already running");
    progress(
        first, [](const Json& payload) { return payload.contains("phase"); }, "begin of the job");
    tavrel->kill();

    open_tavrel();
    const auto is_reported = [&](const Json& job) {
        return media("job", {{"id", job["id"]}})["error"] ==
               "Media preparation was interrupted. Start a new job; nothing is automatically replayed";
    };
    EXPECT_TRUE(is_reported(first));
    EXPECT_TRUE(is_reported(second));
    EXPECT_EQ(library(), copies);
    wait_until([&] { return base::entries_of(tavrel->folder() / "promotion-media/jobs").empty(); },
               "the removal of the partial video");
    media("cancel", {{"id", start(source, 60)["id"]}});  // the interrupted jobs don't count toward the limit
}

TEST_F(MediaTest, AVideoGetsCaptions) {
    const auto run = [](const std::vector<std::string>& arguments) {
        const platform::Outcome outcome =
            platform::run_program({.arguments = arguments}, {}, {.output = 8 << 20});
        EXPECT_EQ(outcome.status, 0) << outcome.errors;
        return outcome.output;
    };
    const std::string model = run({"gunzip", "-c", SPEECH_FILES "/words.bin.gz"});
    standins::choose_speech_model(model);
    open_tavrel({{"TAVREL_TEST_SPEECH_MODEL", standins::speech_model_choice()}});
    save("projects", {{"id", "shop"}, {"name", "Shop"}});
    const std::string sound = home.path / "said.wav";
    const std::string film = home.path / "film.mp4";
    run({"espeak-ng", "-v", "en-us", "-s", "150", "-w", sound, "send report tomorrow"});
    run({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "testsrc=s=640x360:d=3", "-i", sound, "-preset",
         "ultrafast", "-y", film});
    const std::string source = media("importPaths", {{"projectId", "shop"}, {"paths", {film}}})[0]["id"];
    const auto caption = [&] {
        const Json job = media("start", {{"projectId", "shop"},
                                         {"sources", {source}},
                                         {"formats", {"portrait"}},
                                         {"options", {{"autoCaptions", {{"language", "en"}}}}}});
        progress(
            job,
            [](const Json& payload) { return payload["status"] == "ready" || payload["status"] == "failed"; },
            "end of the job");
        return media("job", {{"id", job["id"]}});
    };
    EXPECT_THAT(caption()["error"].get<std::string>(), testing::HasSubstr("need the speech model"));
    base::make_private_folder(tavrel->folder() / "speech");
    base::write_file(tavrel->folder() / "speech/speech-model.bin", model);
    const Json job = caption();
    ASSERT_EQ(job["status"], "ready") << job;
    EXPECT_THAT(job["outputs"][0]["edit"]["transcript"].dump(), testing::HasSubstr("report"));
}

TEST_F(MediaTest, AnAgentCreatesMediaOnlyForItsProject) {
    open_tavrel();
    connect_claude();
    for (const char* const project : {"shop", "bank"})
        save("projects", {{"id", project}, {"name", project}});
    const std::string first = photo("shop");
    const std::string second = photo("shop");
    const std::string film = clip(3);
    const std::string vault = photo("bank");
    const std::string chat = chat_with("mia", {{"projectId", "shop"}, {"promotionKit", true}});
    constexpr std::size_t polls = 12;  // each call waits for a limited time
    std::string result;
    for (std::size_t i = 0; i < polls; ++i)
        result += uses("media_job", {{"id", "$id"}});
    script_claude("use tavrel_marketing read_playbook {\"topic\": \"photo-layouts\"}\n" +
                  uses("list_media", Json::object()) +
                  uses("prepare_media", {{"sources", {first, second}},
                                         {"formats", {"feed"}},
                                         {"options", {{"collage", {{"layout", "row"}}}}}}) +
                  result +
                  uses("prepare_media",
                       {{"sources", {film}}, {"formats", {"portrait"}}, {"options", {{"duration", 1}}}}) +
                  result + uses("view_media", {{"id", vault}}) + answer_with("Both are ready"));
    const Json task = wait_for_end(send_message(chat, "mia", "A collage and a short video, please"));
    EXPECT_EQ(task["status"], "completed") << task["error"];

    EXPECT_THAT(recorded("answer").front().get<std::string>(), testing::StartsWith("# Collages"));
    const std::vector<Json> read = answers(4 + 2 * polls);
    EXPECT_THAT(read[0]["assets"], SizeIs(3));
    const Json& collage = read[1 + polls];
    const Json& video = read[2 + 2 * polls];
    EXPECT_EQ(collage["status"], "ready") << collage;
    EXPECT_EQ(video["status"], "ready") << video;
    EXPECT_EQ(recorded("answer").back(), "Choose an asset from this run's project library");

    // The results appear below the answer and in the library.
    const Json made = media("runOutputs", {{"runId", task["id"]}});
    ASSERT_THAT(made, SizeIs(2));
    EXPECT_EQ(made[0]["id"], collage["outputs"][0]["id"]);
    EXPECT_EQ(made[1]["type"], "video");
    EXPECT_THAT(library(), SizeIs(5));

    // Agents of the project "bank" can't see the video.
    const std::string other = chat_with("otto", {{"projectId", "bank"}, {"promotionKit", true}});
    script_claude(uses("list_media", Json::object()) + uses("media_job", {{"id", video["id"]}}) +
                  answer_with("Nothing"));
    wait_for_end(send_message(other, "otto", "What is there?"));
    EXPECT_THAT(answers(2)[0]["assets"], SizeIs(1));
    EXPECT_THAT(recorded("answer").back().get<std::string>(), testing::HasSubstr("belongs to another chat"));
}
