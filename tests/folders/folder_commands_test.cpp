// Folder commands of the page, through the real program.
#include <gtest/gtest.h>

#include "app/headless.h"
#include "base/files.h"
#include "store/test_workspace.h"

namespace {

namespace fs = std::filesystem;

struct FolderCommands : testing::Test {
    Json act(const char* action, const Json& payload = nullptr) {
        return app.call("workspace_folder_action", {{"action", action}, {"payload", payload}});
    }
    std::string refusal(const char* action, const Json& payload = nullptr) {
        return app.error_from("workspace_folder_action", {{"action", action}, {"payload", payload}});
    }
    Json call(const char* action, const Json& payload = nullptr) {
        return app.call("workspace_call", {{"action", action}, {"payload", payload}});
    }
    TestFolder test;
    const fs::path top = fs::canonical(test.path);
    HeadlessApp app;
};

TEST_F(FolderCommands, ChooseAndOpenTheWorkingFolder) {
    EXPECT_EQ(act("status")["selected"], nullptr);
    EXPECT_EQ(refusal("preview"), "Choose a working folder");
    EXPECT_EQ(refusal("apply", {{"path", "/x"}}), "Preview first");
    EXPECT_EQ(refusal("Status"), "Unsupported working-folder action");
    const std::string folder = (top / "work").string();
    Json payload = {{"path", folder}};
    payload["digest"] = act("preview", payload)["digest"];
    EXPECT_EQ(refusal("apply", payload), "Review and confirm the folder preview first");
    payload["confirmed"] = true;
    EXPECT_EQ(act("apply", payload)["path"], folder);
    EXPECT_TRUE(act("status")["available"]);
    EXPECT_EQ(act("open")["path"], folder + "/general");
    EXPECT_EQ(app.desktop_call("open")["target"], folder + "/general");
    EXPECT_EQ(act("later"), true);
}

TEST_F(FolderCommands, OpenOnlyWebAddresses) {
    EXPECT_EQ(act("browse", {{"url", "HTTPS://Example.com/a#b"}})["url"], "https://example.com/a#b");
    EXPECT_EQ(app.desktop_call("open")["target"], "https://example.com/a#b");
    EXPECT_EQ(refusal("browse"), "Enter a web address like https://example.com");
    for (const char* const url : {"ftp://example.com", "https://me@example.com"})
        EXPECT_EQ(refusal("browse", {{"url", url}}), "Only http(s) web addresses can be opened");

    const std::string longest = "https://example.com/" + std::string(2028, 'x');
    for (const std::string& url : {longest, std::string{"http://example.com/č"}}) {
        app.call("open_web_link", {{"url", url}});
        EXPECT_EQ(app.desktop_call("open")["target"], url);
    }
    for (const std::string& url :
         {longest + "x", std::string{"https://"}, std::string{"https:///x"},
          std::string{"HTTPS://example.com"}, std::string{"mailto:a@example.com"}, std::string{"file:///etc"},
          std::string{"https://example.com/a b"}, std::string{"https://example.com/?a|b"}})
        EXPECT_EQ(app.error_from("open_web_link", {{"url", url}}),
                  "Only web addresses (http or https) open from here");
}

TEST_F(FolderCommands, ChooseTheFoldersThatAgentsMayRead) {
    for (const char* const name : {"beta", "Alpha", "Backup 7", ".tavrel-protect"})
        fs::create_directory(top / name);
    fs::create_directory_symlink(top / "beta", top / "link");
    const std::string base = top.string();
    const auto save = [&](const Json& names, const std::string& folder) {
        return app.error_from("workspace_call", {{"action", "saveAgentFolders"},
                                                 {"payload", {{"base", folder}, {"allowed", names}}}});
    };
    EXPECT_EQ(save({"beta"}, "tests"), "Choose an existing folder");
    EXPECT_EQ(save({"beta"}, base + "/link"), "Choose an existing folder");
    for (const char* const name : {"..", "beta/x", "gone", "link"})
        EXPECT_EQ(save({"beta", name}, base), std::string{name} + " is not a subfolder of " + base);
    call("saveAgentFolders", {{"base", base}, {"allowed", {"beta"}}});
    std::string seen;
    const Json listed = call("agentFolders", {{"base", base}});
    for (const Json& folder : listed["folders"])
        seen += folder["name"].get<std::string>() + (folder["allowed"] ? "+" : "") +
                (folder["sensitive"] ? "!" : "") + ",";
    EXPECT_EQ(seen, "Alpha,Backup 7!,beta+,");
}

TEST_F(FolderCommands, FindCloudDrives) {
    EXPECT_EQ(call("cloudFolders"), Json::array());
    fs::create_directories(app.home() / ".dropbox");
    base::write_file(app.home() / ".dropbox/info.json", Json{{"business", {{"path", top.string()}}}}.dump());
    std::vector<Json> expected = {{{"name", "Dropbox"}, {"path", top.string()}}};
    for (const char* const name : {"Google Drive", "OneDrive"}) {
        fs::create_directory(app.home() / name);
        expected.push_back({{"name", name}, {"path", (app.home() / name).string()}});
    }
    EXPECT_THAT(call("cloudFolders"), testing::UnorderedElementsAreArray(expected));
}

}  // namespace
