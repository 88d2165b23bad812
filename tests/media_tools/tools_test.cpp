#include <fstream>
#include <gmock/gmock.h>
#include <unistd.h>

#include "base/ids.h"
#include "base/time.h"
#include "pictures/convert.h"
#include "pictures/edit.h"
#include "promotion/media_files.h"
#include "promotion/media_jobs.h"
#include "store/records.h"
#include "store/test_workspace.h"
#include "tools/server_client.h"

using store::Table;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
namespace fs = std::filesystem;

namespace {

// An agent that works for the project "bakery" and must not see media of "bank".
class MediaTools : public testing::Test {
  protected:
    MediaTools() {
        for (const char* const project : {"bakery", "bank"})
            save(Table::projects, {{"id", project}, {"name", project}});
        bread = add("bakery", "bread.jpg");
        vault = add("bank", "vault.jpg");
        run["mediaAssets"] = {bread, vault};
        save(Table::tasks, run);
    }
    void save(Table table, const Json& record) { save_record(*test.lock(), table, record); }
    Json load(Table table, const std::string& id) { return *load_record(*test.lock(), table, id); }

    std::string add(const std::string& project, const std::string& name, const Json& owner = nullptr) {
        const fs::path file = files.path / name;
        if (file.extension() == ".jpg")
            pictures::write_gradient_backdrop(file, {900, 600}, {200, 90, 0}, {20, 90, 200});
        else
            base::write_file(file, "a film");
        const auto db = test.lock();
        return promotion::import_selected_media({test.folder.path, *db}, project, file, owner)["id"];
    }
    void open_app() {
        save(Table::attachments, {{"id", promotion::host_id},
                                  {"kind", "promotion-media-host"},
                                  {"ownerPid", ::getpid()},
                                  {"createdAt", base::now_seconds()},
                                  {"nonce", "now"}});
    }

    std::vector<std::string> server_arguments(const std::string& task = "run") {
        return {"--promotion-media-mcp", test.file(), task};
    }
    // Returns what the agent reads: the answer as JSON, or the error message.
    Json call(const std::string& tool, const Json& arguments) {
        const ToolAnswer answer = call_tools(server_arguments(), {{tool, arguments}}).front();
        return answer.is_error ? Json(answer.text) : Json::parse(answer.text);
    }
    std::vector<std::string> listed() {
        std::vector<std::string> ids;
        const Json answer = call("list_media", nullptr);
        for (const Json& media : answer["assets"])
            ids.push_back(media["id"]);
        return ids;
    }

    TestWorkspace test;
    TestFolder files;
    std::string bread;
    std::string vault;
    Json run{{"id", "run"},      {"status", "running"},      {"mediaPreparation", true},
             {"agentId", "mia"}, {"conversationId", "chat"}, {"projectId", "bakery"}};
};

TEST_F(MediaTools, AreListedInTheOrderOfTheCatalogue) {
    const std::vector<Json> answers =
        ask_server(server_arguments(),
                   {{{"id", 1}, {"method", "tools/list"}},
                    {{"id", 2}, {"method", "initialize"}, {"params", {{"protocolVersion", "2025-06-18"}}}},
                    {{"id", 3}, {"method", "tools/get"}}});
    const Json& tools = answers[0]["tools"];
    ASSERT_EQ(tools.size(), 22u);
    EXPECT_EQ(tools[0]["name"], "list_cloud_media");
    EXPECT_EQ(tools[21]["name"], "media_job");
    EXPECT_EQ(answers[1]["serverInfo"]["name"], "tavrel-managed-media");
    EXPECT_EQ(answers[1]["protocolVersion"], "2024-11-05");
    EXPECT_EQ(answers[2]["content"][0]["text"], "Unknown managed media method");
    EXPECT_EQ(answers[2]["isError"], true);
}

TEST_F(MediaTools, RequireAnExistingWorkspace) {
    const auto failure = [](const fs::path& workspace) {
        return platform::run_program({.arguments = {platform::executable_path().parent_path() / "tavrel",
                                                    "--promotion-media-mcp", workspace, "run"}})
            .errors;
    };
    EXPECT_EQ(failure(files.path / "none.sqlite3"), "Local database operation failed; data was not reset\n");
    EXPECT_FALSE(fs::exists(files.path / "none.sqlite3"));
    std::ofstream{files.path / "empty.sqlite3"};
    EXPECT_EQ(failure(files.path / "empty.sqlite3"),
              "Open this workspace in Tavrel before using media tools\n");
}

TEST_F(MediaTools, AccessOnlyMediaGrantedToTheRun) {
    EXPECT_THAT(listed(), ElementsAre(bread));
    EXPECT_EQ(call("view_media", {{"id", vault}}), "Choose an asset from this run's project library");
    EXPECT_EQ(call("rename_media", {{"id", vault}, {"name", "x"}}), "Asset was not granted to this run");
    EXPECT_EQ(call("get_brand", {{"projectId", "bank"}}), "This project was not granted to this run");
    EXPECT_EQ(call("set_brand", {{"projectId", "bakery"}, {"logoAsset", vault}}),
              "The logo must be a picture from this project's library");

    const std::string own = add("bakery", "own.jpg", "run");
    const std::string from_chat = add("bakery", "chat.jpg");
    run["mediaChatAssets"] = {from_chat};
    save(Table::tasks, run);
    EXPECT_THAT(listed(), ElementsAre(bread, own, from_chat));
    save(Table::settings, {{"id", "promotion-media:bakery"}, {"enabled", false}});
    EXPECT_THAT(listed(), ElementsAre(from_chat));

    run["status"] = "completed";
    save(Table::tasks, run);
    EXPECT_EQ(call("list_media", nullptr), "This media run is no longer active");
}

TEST_F(MediaTools, ShowAPictureToTheAgent) {
    const Json shown = ask_server(server_arguments(),
                                  {{{"id", 1},
                                    {"method", "tools/call"},
                                    {"params", {{"name", "view_media"}, {"arguments", {{"id", bread}}}}}}})
                           .front()["content"][0];
    EXPECT_EQ(shown["mimeType"], "image/jpeg");
    EXPECT_THAT(base::decode_base64(shown["data"].get<std::string>()).value(),
                testing::StartsWith("\xFF\xD8\xFF"));
}

TEST_F(MediaTools, CreateJobsForTheRunningApp) {
    const std::string film = add("bakery", "film.mp4", "run");
    const Json photos{{"sources", {bread}}, {"formats", {"square"}}, {"options", {{"logo", true}}}};
    const Json cover{{"source", film}, {"time", 4}, {"caption", "Hi"}};
    EXPECT_EQ(call("make_cover", cover), "Open Tavrel to prepare media");
    open_app();
    EXPECT_EQ(call("prepare_media", photos), "No brand logo saved: call set_brand with logoAsset first");
    EXPECT_EQ(call("make_cover", {{"source", bread}}),
              "make_cover needs a video; use prepare_media with a caption for photos");

    const Json job = call("make_cover", cover);
    EXPECT_EQ(job["runId"], "run");
    EXPECT_EQ(job["projectId"], "bakery");
    EXPECT_EQ(job["formats"], Json::array({"portrait"}));
    EXPECT_EQ(job["options"], Json({{"cover", {{"time", 4}}}, {"caption", "Hi"}}));
    EXPECT_EQ(job, load(Table::attachments, job["id"]));

    call("set_brand", {{"projectId", "bakery"}, {"logoAsset", bread}});
    EXPECT_EQ(call("prepare_media", photos)["options"]["logo"],
              Json({{"asset", bread}, {"position", "bottom-right"}}));
    EXPECT_EQ(call("repurpose_video", {{"source", film}}), "Two media jobs are already running");
}

TEST_F(MediaTools, ShowJobsOnlyOfTheirOwnChat) {
    const auto save_job = [&](const char* id, const Json& task, const Json& sources) {
        save(Table::attachments, {{"id", id},
                                  {"kind", promotion::job_kind},
                                  {"status", "ready"},
                                  {"runId", task["id"]},
                                  {"projectId", task["projectId"]},
                                  {"sources", sources}});
        save(Table::tasks, task);
    };
    const auto other = [&](const char* id, const char* chat) {
        Json task = run;
        task.update({{"id", id}, {"conversationId", chat}});
        return task;
    };
    save_job("media-job-own", run, {vault});
    save_job("media-job-earlier", other("earlier", "chat"), {bread});
    save_job("media-job-secret", other("secret", "chat"), {bread, vault});
    save_job("media-job-elsewhere", other("elsewhere", "another"), {bread});
    EXPECT_EQ(call("media_job", {{"id", "media-job-own"}})["status"], "ready");
    EXPECT_EQ(call("media_job", {{"id", "media-job-earlier"}})["status"], "ready");
    for (const char* const id : {"media-job-secret", "media-job-elsewhere"})
        EXPECT_THAT(call("media_job", {{"id", id}}).get<std::string>(), HasSubstr("belongs to another chat"));
    EXPECT_EQ(call("media_job", {{"id", bread}}), "Media job not found");
}

TEST_F(MediaTools, CreateBackdropsAndRenamePictures) {
    const Json made =
        call("make_backdrop", {{"projectId", "bakery"}, {"color", "#000000"}, {"color2", "#ffffff"}});
    EXPECT_EQ(made["asset"]["name"], "Backdrop.jpg");
    EXPECT_EQ(pictures::picture_size(made["asset"]["path"].get<std::string>()), (pictures::Size{1080, 1350}));
    EXPECT_THAT(listed(), ElementsAre(bread, made["asset"]["id"]));
    EXPECT_EQ(call("make_backdrop", {{"projectId", "bakery"}, {"color", "000000"}}),
              "Use a colour like #ffffff");

    EXPECT_EQ(call("rename_media", {{"id", bread}, {"name", " Rye: <1>?/ "}})["name"], "Rye 1");
    EXPECT_EQ(load(Table::attachments, bread)["name"], "Rye 1");
}

TEST_F(MediaTools, FindWeakAndDuplicatePictures) {
    const std::string copy = add("bakery", "copy.jpg");
    const std::string broken = add("bakery", "broken.jpg");
    base::write_file(load(Table::attachments, broken)["path"].get<std::string>(), "x");
    run["mediaAssets"] = {bread, copy, broken};
    save(Table::tasks, run);
    add("bakery", "not for agents.jpg");
    const Json audit = call("audit_library", {{"projectId", "bakery"}});
    EXPECT_EQ(audit["checked"], 2);
    EXPECT_EQ(audit["skipped"], 1);
    EXPECT_EQ(audit["unreadable"], Json::array({{{"id", broken}, {"name", "broken.jpg"}}}));
    EXPECT_EQ(audit["duplicateGroups"],
              Json::parse(R"([[{"id":")" + bread + R"(","name":"bread.jpg"},{"id":")" + copy +
                          R"(","name":"copy.jpg"}]])"));
    EXPECT_EQ(audit["weak"][0]["reasons"],
              Json({"low resolution (short side under 800 px)", "looks blurry"}));
}

TEST_F(MediaTools, SaveAProjectsBrandRhythmAndReferences) {
    const Json bakery{{"projectId", "bakery"}};
    const auto with = [&](Json more) {
        more.update(bakery);
        return more;
    };
    EXPECT_EQ(call("get_brand", bakery)["brand"], nullptr);
    call("set_brand", with({{"tone", "warm"}, {"colors", {"#aa5500"}}}));
    call("set_brand", with({{"tone", nullptr}, {"font", "Lato"}}));
    const Json brand = call("get_brand", bakery)["brand"];
    EXPECT_EQ(brand["tone"], "warm");
    EXPECT_EQ(brand["font"], "Lato");

    EXPECT_EQ(call("set_rhythm", with({{"template", "intense"}}))["slots"].size(), 7u);
    EXPECT_THAT(call("get_rhythm", bakery)["upcoming"].size(), testing::AnyOf(6u, 7u));

    EXPECT_EQ(call("save_reference", with({{"quote", "Great!"}, {"consent", true}, {"consentNote", " "}})),
              "Say in consentNote how the customer agreed to be quoted");
    call("save_reference", with({{"quote", " Great! "}, {"consent", true}, {"consentNote", "asked"}}));
    call("save_reference", with({{"quote", "Meh"}, {"consent", "yes"}}));
    const Json published = call("list_references", bakery)["references"];
    ASSERT_EQ(published.size(), 1u);
    EXPECT_EQ(published[0]["quote"], "Great!");
    EXPECT_EQ(call("list_references", with({{"includeWithoutConsent", true}}))["references"].size(), 2u);
}

TEST_F(MediaTools, WriteANewsletter) {
    const Json section{
        {"text", "Fresh"}, {"asset", bread}, {"linkLabel", "Shop"}, {"linkUrl", "https://a.example"}};
    Json newsletter{
        {"projectId", "bakery"}, {"subject", " Bread "}, {"sections", {{{"text", "Hello"}}, section}}};
    call("set_brand", {{"projectId", "bakery"}, {"colors", {"#aa5500"}}});
    const fs::path folder = call("make_newsletter", newsletter)["folder"].get<std::string>();
    EXPECT_THAT(base::read_file(folder / "index.html", 9999), HasSubstr("background:#aa5500"));
    EXPECT_THAT(base::read_file(folder / "newsletter.txt", 9999), testing::StartsWith("Bread\n"));
    EXPECT_EQ(pictures::picture_size(folder / "image-2.jpg"), (pictures::Size{1088, 725}));

    newsletter["sections"][1]["asset"] = vault;
    EXPECT_EQ(call("make_newsletter", newsletter), "A newsletter picture was not granted to this run");
    EXPECT_EQ(base::entries_of(folder.parent_path()), std::vector{folder})
        << "an incomplete newsletter was left behind";
    newsletter["subject"] = " ";
    EXPECT_EQ(call("make_newsletter", newsletter), "A newsletter needs a subject and 1-8 sections");
}

TEST_F(MediaTools, AccessOnlyCloudFoldersGrantedToTheRun) {
    EXPECT_EQ(call("get_insights", {{"projectId", "bakery"}})["notice"],
              "No enabled Facebook or Instagram channel for this project.");
    const Json folder{{"id", "promotion-account:1"},
                      {"kind", "promotion-account"},
                      {"service", "drive"},
                      {"status", "not-connected"},
                      {"projectId", "bakery"},
                      {"revision", 1},
                      {"rootId", "r"}};
    EXPECT_EQ(call("list_cloud_media", {{"accountId", folder["id"]}}),
              "Cloud source was not granted to this run");
    save(Table::settings, folder);
    run["mediaSources"] = Json::array({folder});
    save(Table::tasks, run);
    EXPECT_EQ(call("list_cloud_media", {{"accountId", folder["id"]}}), "Reconnect this service account");
    Json moved = folder;
    moved["rootId"] = "above";
    save(Table::settings, moved);
    EXPECT_EQ(call("import_cloud_media", {{"accountId", folder["id"]}, {"id", "x"}}),
              "Cloud folder or account changed; prepare a new run");
}

}  // namespace
