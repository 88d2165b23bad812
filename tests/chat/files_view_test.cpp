// Lists, opens and copies files of projects through the real program.
#include <fstream>
#include <gmock/gmock.h>

#include "app/headless.h"
#include "base/files.h"
#include "chat/project_folders.h"
#include "store/test_workspace.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;

TEST(ProjectFolders, HavePortableNames) {
    const std::string wide(100, 'x');
    const std::pair<std::string, std::string> cases[] = {
        {" a/b? ", "a b"},  {"CON.txt", "_CON.txt"}, {"lpt1", "_lpt1"},     {"COM10", "COM10"},
        {"...", "Ostatní"}, {"a\tb\x7f", "a b"},     {"Ends. .", "Ends. "}, {wide, wide.substr(0, 80)},
    };
    for (const auto& [name, folder] : cases)
        EXPECT_EQ(chat::folder_name(name), folder) << name;
}

struct FilesView : testing::Test {
    FilesView() {
        for (const char* const name : {"Plans", "plans", "Ostatní"})
            save({{"id", name}, {"name", name}});
    }
    void save(const Json& project) {
        app.call("workspace_call",
                 {{"action", "save"}, {"payload", {{"kind", "projects"}, {"value", project}}}});
    }
    Json files(const char* action, const Json& payload) {
        return app.call("files_action", {{"action", action}, {"payload", payload}});
    }
    std::string error_of(const char* action, const Json& payload) {
        return app.error_from("files_action", {{"action", action}, {"payload", payload}});
    }
    std::string make(const fs::path& path, std::string_view content = "x", int mode = 0644) {
        fs::create_directories(path.parent_path());
        base::write_file(path, content, mode);
        return path;
    }
    // Returns the names in a folder, without sizes and times.
    std::vector<std::string> names(const Json& payload) {
        std::vector<std::string> names;
        const Json listed = files("list", payload);
        for (const Json& folder : listed["folders"]) {
            std::string items = folder["items"];
            for (std::size_t end = 0; (end = items.find('/')) != items.npos; items.erase(0, end + 1)) {
                const std::string item = items.substr(0, end);
                names.push_back(item.substr(item.find(' ', item.find(' ') + 1) + 1));
            }
        }
        return names;
    }

    TestFolder test;
    HeadlessApp app;
    const fs::path root = app.home() / "Documents/Tavrel";
};

TEST_F(FilesView, CopiesAddedFilesWithoutOverwriting) {
    const std::string report = make(test.path / "report.pdf", "new");
    const std::string script = make(test.path / "Makefile", "all:", 0755);
    fs::create_directory(test.path / "folder");
    const Json paths = {report, test.path / "gone", test.path / "folder", script, report};
    EXPECT_EQ(files("add", {{"projectId", "Plans"}, {"paths", paths}}),
              Json({root / "Plans/report.pdf", root / "Plans/Makefile", root / "Plans/report (2).pdf"}));
    EXPECT_EQ(files("add", {{"projectId", "Plans"}, {"paths", {script}}}),
              Json({root / "Plans/Makefile (2)"}));
    EXPECT_EQ(base::read_file(root / "Plans/report (2).pdf", 9), "new");
    fs::create_symlink("nowhere", root / "Plans/report (3).pdf");
    EXPECT_EQ(files("add", {{"projectId", "Plans"}, {"paths", {report}}}),
              Json({root / "Plans/report (4).pdf"}));
    EXPECT_EQ(fs::status(root / "Plans/Makefile").permissions(), fs::perms{0755});
    EXPECT_EQ(fs::last_write_time(root / "Plans/report.pdf"), fs::last_write_time(report));
    EXPECT_EQ(error_of("add", {{"projectId", ""}, {"paths", paths}}), "Project not found");

    fs::create_directory(root / "Plans/Old");
    files("add", {{"projectId", "Plans"}, {"folder", "Old"}, {"paths", {report}}});
    EXPECT_TRUE(fs::exists(root / "Plans/Old/report.pdf"));
    EXPECT_EQ(error_of("add", {{"projectId", "Plans"}, {"folder", "../.."}, {"paths", {report}}}),
              "The file no longer exists");
}

TEST_F(FilesView, KeepsTheFolderOfARenamedProject) {
    EXPECT_EQ(files("openFolder", {{"projectId", "Plans"}})["folder"], (root / "Plans").string());
    EXPECT_EQ(app.desktop_call("open")["target"], (root / "Plans").string());
    save({{"id", "Plans"}, {"name", "Plots"}});
    EXPECT_EQ(files("openFolder", {{"projectId", "Plans"}})["folder"], (root / "Plans").string());
    EXPECT_EQ(files("openFolder", {{"projectId", "plans"}})["folder"], (root / "plans (2)").string());
    EXPECT_EQ(files("openFolder", {{"projectId", "Ostatní"}})["folder"], (root / "Ostatní (2)").string());
}

TEST_F(FilesView, ListsAFolderAndSearchesItsSubfolders) {
    for (const char* const name : {"Scan 10.txt", "scan 9.txt", "Letters/2025/scan.txt", ".hidden", "b.txt"})
        make(root / "Plans" / name);
    fs::create_symlink("/etc", root / "Plans/link");
    EXPECT_THAT(names({{"projectId", "Plans"}}),
                ElementsAre("Letters", "b.txt", "scan 9.txt", "Scan 10.txt"));
    EXPECT_THAT(names({{"projectId", "Plans"}, {"folder", "Letters/2025"}}), ElementsAre("scan.txt"));
    EXPECT_THAT(names({{"projectId", "Plans"}, {"find", "TXT scan"}}),
                ElementsAre("scan 9.txt", "Scan 10.txt", "scan.txt"));
    make(root / "Plans/Letters/Ku\u030An.txt");  // decomposed, as macOS writes names
    EXPECT_THAT(names({{"projectId", "Plans"}, {"find", "kůn"}}), ElementsAre("Ku\u030An.txt"));
    EXPECT_THAT(names({{"projectId", "plans"}}), IsEmpty());
    for (const char* const outside : {"..", "/etc", "link", "gone"})
        EXPECT_EQ(error_of("list", {{"projectId", "Plans"}, {"folder", outside}}),
                  "The file no longer exists");
    EXPECT_EQ(error_of("list", {{"projectId", "gone"}}), "Project not found");
}

TEST_F(FilesView, UsesTheFolderThatTheUserChoseForAProject) {
    const fs::path chosen = test.path / "customers/Novak";
    const std::string plan = make(chosen / "Garden/plan.txt");
    make(root / "Plans/earlier.txt");
    save({{"id", "Plans"}, {"name", "Plans"}, {"folder", chosen}});
    const Json whole = {{"projectId", "Plans"}, {"place", "all"}};
    EXPECT_THAT(names(whole), ElementsAre("Garden", "earlier.txt"));
    EXPECT_EQ(files("list", whole)["gone"], false);
    EXPECT_THAT(names({{"projectId", "Plans"}, {"place", "work"}, {"folder", "Garden"}}),
                ElementsAre("plan.txt"));
    EXPECT_THAT(names({{"projectId", "Plans"}, {"find", "plan"}}), ElementsAre("plan.txt"));

    const Json report = {make(test.path / "report.pdf")};
    const Json filling = {{"projectId", "Plans"}, {"place", "work"}, {"folder", "Garden"}, {"paths", report}};
    EXPECT_EQ(files("add", filling), Json({chosen / "Garden/report.pdf"}));
    EXPECT_EQ(files("add", {{"projectId", "Plans"}, {"place", "all"}, {"paths", report}}),
              Json({chosen / "report.pdf"}));
    EXPECT_EQ(files("add", {{"projectId", "plans"}, {"place", "all"}, {"paths", report}}),
              Json({root / "plans (2)/report.pdf"}));

    EXPECT_EQ(files("open", {{"projectId", "Plans"}, {"path", plan}}), true);
    const std::string outside = "Only Tavrel's own files can be opened here";
    EXPECT_EQ(error_of("open", {{"projectId", "plans"}, {"path", plan}}), outside);
    EXPECT_EQ(error_of("open", {{"projectId", "Plans"}, {"path", report[0]}}), outside);

    fs::rename(chosen, test.path / "moved");
    EXPECT_EQ(files("list", whole)["gone"], true);
    EXPECT_THAT(names(whole), ElementsAre("earlier.txt"));
    EXPECT_EQ(error_of("add", filling), "The project has no folder yet");
}

TEST_F(FilesView, ShowsTheFirstFilesOfEveryProject) {
    fs::create_directories(root / "Plans");
    for (int i = 0; i < 401; ++i)
        std::ofstream{root / "Plans" / std::to_string(i)} << i;
    make(root / "Ostatní/Old/letter.txt", "four");
    const Json all = files("list", Json::object());
    EXPECT_EQ(all["root"], root.string());
    ASSERT_EQ(all["projects"].size(), 4);
    EXPECT_EQ(all["projects"][0]["files"].size(), 400);
    const Json& others = all["projects"][3];
    EXPECT_EQ(others["projectId"], "");
    ASSERT_EQ(others["files"].size(), 1);
    EXPECT_EQ(others["files"][0]["folder"], "Old");
    EXPECT_EQ(others["files"][0]["size"], 4);
    EXPECT_EQ(others["files"][0]["source"], "folder");
}

TEST_F(FilesView, OpensOnlyOwnFilesAndStartsNoProgram) {
    const std::string letter = make(root / "Plans/letter.txt");
    const std::string setup = make(root / "Plans/setup.EXE");
    EXPECT_EQ(files("open", {{"path", letter}}), true);
    EXPECT_EQ(app.desktop_call("open")["target"], letter);
    for (const std::string& program :
         {setup, make(root / "Plans/tidy.py"), make(root / "Plans/tool", "#!/bin/sh", 0755)}) {
        EXPECT_EQ(files("open", {{"path", program}}), Json({{"shown", true}}));
        EXPECT_EQ(app.desktop_call("reveal")["target"], program);
    }
    const std::string outside = "Only Tavrel's own files can be opened here";
    fs::create_symlink("/etc/passwd", root / "Plans/link");
    EXPECT_EQ(error_of("open", {{"path", root / "Plans/link"}}), outside);
    EXPECT_EQ(error_of("reveal", {{"path", root / "../.."}}), outside);
    EXPECT_EQ(error_of("preview", {{"path", "/etc/passwd"}}), outside);
    EXPECT_EQ(error_of("open", {{"path", root / "gone"}}), "The file no longer exists");
}

// Old archives contain names in the encodings of their time, which aren't valid UTF-8.
TEST_F(FilesView, OpensFilesWhoseNamesAreNotValidUtf8) {
    make(root / "Plans/P\xF8ílohy/pl\xE1n.txt");
    const std::vector<std::string> folder = names({{"projectId", "Plans"}});
    ASSERT_THAT(folder, ElementsAre("P\uFFFDílohy"));
    const std::vector<std::string> file = names({{"projectId", "Plans"}, {"folder", folder[0]}});
    ASSERT_THAT(file, ElementsAre("pl\uFFFDn.txt"));
    const fs::path displayed = root / "Plans" / folder[0] / file[0];
    EXPECT_EQ(files("open", {{"path", displayed}}), true);
    EXPECT_EQ(app.call("open_local", {{"path", displayed}}), nullptr);

    make(root / "Plans/P\xF8ílohy/pl\xE9n.txt");  // now both names look the same in UTF-8
    EXPECT_EQ(error_of("open", {{"path", displayed}}), "The file no longer exists");
}

}  // namespace
