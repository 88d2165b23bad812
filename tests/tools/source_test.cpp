#include <cstdio>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>

#include "base/files.h"
#include "base/text.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"
#include "tools/server_client.h"
#include "tools/source/copy_project.h"
#include "tools/source/tools.h"

namespace source {
namespace {

namespace fs = std::filesystem;

void write(const fs::path& path, std::string_view text) {
    fs::create_directories(path.parent_path());
    std::ofstream{path} << text;
}

std::string contents(const fs::path& path) {
    return base::read_file(path, 1 << 20);
}

std::string answer_of(const std::function<std::string()>& tool) {
    std::string answer;
    const std::string failure = failure_of([&] { answer = tool(); });
    return failure.empty() ? answer : "refused: " + failure;
}

class Sources : public testing::Test {
  protected:
    Sources() {
        write(app / "README.md", "# App\n\n  It works\r\nthird\nfourth\n");
        write(app / "package.json", R"({"version":"1.2.0"})");
        write(app / "src/main.txt", "first\n  Größe und MASS  \nlast\n");
        write(app / ".env", "PASSWORD=1");
        write(app / ".git/config", "password");
        write(app / "node_modules/x/index.js", "password");
        write(folder.path / "outside/note.txt", "password");
    }

    std::string read(const std::string& path, Json more = Json::object()) const {
        more.update({{"project", "app"}, {"path", path}});
        return answer_of([&] { return read_file(opened, more); });
    }

    TestFolder folder;
    fs::path base = folder.path / "projects";
    fs::path app = base / "app";
    SharedFolders opened{base, "app|other||"};
};

TEST_F(Sources, DenyFilesOutsideTheProjectAndCredentials) {
    write(app / "hard.txt", "x");
    fs::create_hard_link(app / "hard.txt", app / "second-name.txt");
    fs::create_symlink(folder.path / "outside/note.txt", app / "note.txt");
    fs::create_symlink(folder.path / "outside", app / "away");
    fs::create_symlink("src/main.txt", app / "main.txt");
    fs::create_symlink(".env", app / "settings.txt");
    ASSERT_EQ(::mkfifo((app / "pipe").c_str(), 0600), 0);
    write(app / "binary", std::string_view{"ab\0c", 4});
    write(app / "late-zero", std::string(4096, 'x') + '\0');

    const std::string foreign = "refused: Use a path inside the project";
    const std::string secret = "refused: Credential files are not available through source tools";
    const std::string outside = "refused: This path leads outside the project";
    const std::string missing = "refused: Source path is unavailable";
    const std::string main = contents(app / "src/main.txt");
    const std::pair<std::string, std::string> cases[] = {
        {"src/main.txt", main},
        {"/src\\.\\main.txt", main},
        {"main.txt", main},
        {"../outside/note.txt", foreign},
        {"src\\..\\..\\x", foreign},
        {"C:\\x", foreign},
        {"note.txt", outside},
        {"away/note.txt", outside},
        {".env", secret},
        {".ENV.local", secret},
        {"settings.txt", secret},
        {".git/config", secret},
        {"src/Secrets.KEY", secret},
        {"settings/claude/.credentials.json", secret},
        {"id_rsa.", secret},
        {"notes.txt:hidden", secret},
        {"nothing", missing},
        {std::string{"README.md\0.txt", 14}, missing},
        {"hard.txt", "refused: Hard-linked files are not available through source tools"},
        {"pipe", "refused: Source file is unavailable"},
        {"src", "refused: File not found"},
        {"binary", "refused: This is a binary file"},
        {"late-zero", contents(app / "late-zero")},
    };
    for (const auto& [path, expected] : cases)
        EXPECT_EQ(read(path), expected) << path;

    EXPECT_EQ(answer_of([&] {
                  return list_files(opened, {{"project", "App"}});
              }),
              "refused: App is not one of the folders the user opened to agents");
    EXPECT_EQ(answer_of([&] {
                  return list_files(opened, {{"project", "other"}});
              }),
              "refused: Project folder is unavailable");
    EXPECT_EQ(answer_of([&] {
                  return list_files({base / ".codex", "app"}, {{"project", "app"}});
              }),
              "refused: Project folder is unavailable");
    fs::create_directories(base / ".codex/app");
    EXPECT_EQ(answer_of([&] {
                  return list_files({base / ".codex", "app"}, {{"project", "app"}});
              }),
              "refused: Credential and configuration folders are not source folders");
}

TEST_F(Sources, CannotBeReplacedBetweenCheckAndRead) {
    write(app / "place/note.txt", "harmless");
    fs::create_symlink(folder.path / "outside", app / "link");
    std::jthread swapping{[&](const std::stop_token& stop) {
        while (!stop.stop_requested())
            ::renameat2(AT_FDCWD, (app / "place").c_str(), AT_FDCWD, (app / "link").c_str(), RENAME_EXCHANGE);
    }};
    for (int i = 0; i < 3000; ++i)
        ASSERT_NE(read("place/note.txt"), "password");
}

TEST_F(Sources, AreFoundByNamesWithDecomposedAccents) {
    write(app / "Sloz\u030Cka/Ku\u030An.txt", "hay");
    EXPECT_EQ(read("Složka/Kůn.txt"), "hay");
    EXPECT_EQ(read("Složka/Kun.txt"), "refused: Source path is unavailable");
}

TEST_F(Sources, AreReadInPagesIfLong) {
    std::string text;
    for (int i = 0; i < 122'881; ++i)
        text += "😀";
    write(app / "long", text);
    const std::string first = text.substr(4) + "\n… continues; read again with offset 122880";
    const std::pair<Json, std::string> pages[] = {{nullptr, first}, {122'880u, "😀"}, {200'000u, ""},
                                                  {-5, first},      {2.5, first},    {"10", first}};
    for (const auto& [offset, expected] : pages)
        // EXPECT_EQ would print the whole text.
        EXPECT_TRUE(read("long", {{"offset", offset}}) == expected) << offset;

    fs::resize_file(app / "long", (8 << 20) + 1);
    EXPECT_EQ(
        read("long"),
        "refused: This text file is too large to read here. Split it into smaller files (at most 8 MiB).");
}

TEST_F(Sources, ListOnlyReadableFiles) {
    const auto list = [&](const std::string& path) {
        return answer_of([&] { return list_files(opened, {{"project", "app"}, {"path", path}}); });
    };
    fs::create_symlink("..", app / "src/loop");
    fs::create_directories(app / "src.d/empty");
    write(app / "src.d/a", "");
    const timespec times[] = {{1'700'000'000, 0}, {1'700'000'000, 0}};
    for (const char* const path : {"README.md", "package.json", "src/main.txt", "src.d/a"})
        ASSERT_EQ(::utimensat(AT_FDCWD, (app / path).c_str(), times, 0), 0);
    const std::string time = local_time(1'700'000'000);
    EXPECT_EQ(list(""), "README.md  32 B  " + time + "\npackage.json  19 B  " + time +
                            "\nsrc/main.txt  32 B  " + time + "\nsrc.d/a  0 B  " + time);
    EXPECT_EQ(list("src"), "main.txt  32 B  " + time);
    write(app / "other/a\nforged.txt  1 B", "");
    EXPECT_TRUE(list("other").starts_with("a�forged.txt  1 B  0 B  ")) << list("other");
    fs::remove_all(app / "other");
    EXPECT_EQ(list("src.d/empty"), "No files (dependency and build folders are not listed).");
    EXPECT_EQ(list("..\\x"), "refused: Use a path inside the project");

    const std::string overview = list_projects(opened);
    EXPECT_TRUE(overview.starts_with("- app: 4 files, newest change " + time + " (")) << overview;
    EXPECT_TRUE(overview.ends_with(") · package.json 1.2.0 · git\n  README: # App /   It works / third"))
        << overview;
    EXPECT_EQ(list_projects({base, "missing"}), "No project folders are opened to agents.");

    for (int i = 0; i < 400; ++i)
        write(app / "many" / std::to_string(i), "");
    EXPECT_EQ(base::lines(list("many")).size(), 400u);
    write(app / "many/last", "");
    EXPECT_EQ(base::lines(list("many")).size(), 401u);
    EXPECT_TRUE(list("many").ends_with("\n… more than 400 files; list a subfolder"));
}

// The official program reads these rules in the same way, which was checked for each of these files.
TEST_F(Sources, ApplyTheDenyRulesOfClaudeCode) {
    const std::string home = ::getenv("HOME") ? ::getenv("HOME") : "";
    ::setenv("HOME", folder.path.c_str(), 1);
    const auto deny = [](const fs::path& settings, const Json& rules) {
        write(settings, Json{{"permissions", {{"deny", rules}}}}.dump());
    };
    deny(folder.path / ".claude/settings.json",
         {"Read(~/projects/app/inhome/**)", "Bash(cat *)", "Read(top)"});
    deny(app / ".claude/settings.json", {"Read(./one.txt)", "Read(/two.txt)", "Read(SECRETS/**)",
                                         "Read(*.md)", "Read(deep/in/**)", "Read(!src)", "Edit(src/**)"});
    const std::string whole = "Read(/" + (app / "three.txt").string() + ")";
    deny(app / ".claude/settings.local.json", {whole, "Read(a/**/z.txt)"});
    const std::pair<const char*, bool> files[] = {
        {"src/main.txt", true},      {"one.txt", false},      {"src/one.txt", false},
        {"two.txt", false},          {"src/two.txt", true},   {"secrets/a.txt", false},
        {"src/secrets/a", false},    {"README.md", false},    {"deep/in/a.txt", false},
        {"src/deep/in/a.txt", true}, {"inhome/a.txt", false}, {"src/inhome/a.txt", true},
        {"three.txt", false},        {"src/three.txt", true}, {"src/top/a.txt", false},
        {"a/z.txt", false},          {"a/b/c/z.txt", false},  {"a/b/y.txt", true},
    };
    const SharedFolders copied{folder.path / "copies", "app"};
    for (const auto& [file, is_open] : files) {
        write(app / file, "needle");
        write(copied.base / "app" / file, "needle");
    }
    for (SharedFolders one : {opened, copied}) {
        if (one.base != base) one.original = app;
        const std::string listed = list_files(one, {{"project", "app"}});
        const std::string found = search_files(one, {{"project", "app"}, {"query", "needle"}});
        for (const auto& [file, is_open] : files) {
            const std::string text = answer_of([&] {
                return read_file(one, {{"project", "app"}, {"path", file}});
            });
            EXPECT_EQ(text == "needle", is_open) << one.base << file << ": " << text;
            EXPECT_EQ(("\n" + listed).find(std::string{"\n"} + file + " ") != listed.npos, is_open) << file;
            EXPECT_EQ(("\n" + found).find(std::string{"\n"} + file + ":") != found.npos, is_open) << file;
        }
        EXPECT_EQ(list_files(one, {{"project", "app"}, {"path", "src"}}).find("one.txt"), listed.npos);
    }
    deny(app / ".claude/settings.json", {"Read"});
    EXPECT_EQ(list_files(opened, {{"project", "app"}}),
              "No files (dependency and build folders are not listed).");
    ::setenv("HOME", home.c_str(), 1);
}

TEST_F(Sources, SearchFindsNamesAndLines) {
    write(app / "latin1.txt", "m\xE4nnlich mass");
    write(app / "large.txt", std::string((2 << 20) + 1, 'x') + "needle");
    const std::pair<std::string, std::string> cases[] = {
        {"GRÖSSE", "Nothing found."},
        {"GRÖß", "src/main.txt:2: Größe und MASS"},
        {"mass", "src/main.txt:2: Größe und MASS"},
        {"MAIN.", "src/main.txt (name)"},
        {"first\n", "Nothing found."},
        {"password", "Nothing found."},
        {"needle", "Nothing found."},
        {"  ", "refused: Give text to search for"},
    };
    const auto search = [&](const std::string& query) {
        return answer_of([&] { return search_files(opened, {{"project", "app"}, {"query", query}}); });
    };
    for (const auto& [query, expected] : cases)
        EXPECT_EQ(search(query), expected) << query;

    for (int i = 0; i < 1000; ++i)
        write(app / "many" / std::to_string(i), "common\n");
    const std::string hits = search("common");
    EXPECT_EQ(base::lines(hits).size(), 60u);
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(search("common"), hits);
}

class ProjectCopies : public Sources {
  protected:
    ProjectCopies() {
        fs::create_directories(work);
        write(app / "run.sh", "echo");
        fs::permissions(app / "run.sh", fs::perms{0500});
    }
    std::string copy(const std::string& project) const {
        return answer_of([&] {
            return copy_project({base, "app|b c|...", work.string()}, {{"project", project}});
        });
    }
    static std::string done(int copied, const std::string& project, const fs::path& to, int kept) {
        return "Copied " + std::to_string(copied) + " files from " + project + " into your work folder " +
               to.string() + " (" + std::to_string(kept) +
               " already there were kept). Dependency and build folders were not copied; install or build "
               "them there if needed. The original stays unchanged.";
    }

    fs::path work = fs::canonical(folder.path) / "work";
};

TEST_F(ProjectCopies, KeepExistingFilesAndSeparateProjects) {
    write(work / "README.md", "mine");
    EXPECT_EQ(copy("app"), done(3, "app", work, 1));
    EXPECT_EQ(contents(work / "README.md"), "mine");
    EXPECT_EQ(contents(work / "src/main.txt"), contents(app / "src/main.txt"));
    EXPECT_EQ(fs::status(work / "run.sh").permissions(), fs::perms{0700});
    EXPECT_EQ(fs::last_write_time(work / "run.sh"), fs::last_write_time(app / "run.sh"));
    EXPECT_EQ(contents(work / ".tavrel-source"), fs::canonical(app).string());
    EXPECT_FALSE(fs::exists(work / ".env") || fs::exists(work / "node_modules"));
    EXPECT_EQ(copy("app"), done(0, "app", work, 4));

    write(base / "b c/README.md", "other");
    EXPECT_EQ(copy("b c"), done(1, "b c", work / "b-c", 0));
    EXPECT_EQ(contents(work / "README.md"), "mine");
    write(base / ".../x", "");
    EXPECT_EQ(copy("..."),
              "refused: The work folder already contains a different source note; existing files were kept");
}

TEST_F(ProjectCopies, StayAssignedToTheirProjectAfterAnInterruption) {
    fs::create_symlink(folder.path / "outside", work / "src");
    EXPECT_EQ(copy("app"), "refused: The copy directory resolves outside the work folder");
    EXPECT_FALSE(fs::exists(folder.path / "outside/main.txt"));
    write(base / "b c/README.md", "other");
    EXPECT_EQ(copy("b c"), done(1, "b c", work / "b-c", 0));
}

TEST_F(ProjectCopies, RejectInvalidTargetFolders) {
    const auto copy_to = [&](const fs::path& target) {
        return answer_of([&] { return copy_project({base, "app", target.string()}, {{"project", "app"}}); });
    };
    const std::string inside = "refused: Copy into a separate work folder, outside the source folders";
    EXPECT_EQ(copy_to(app / "src"), inside);
    EXPECT_EQ(copy_to(folder.path), inside);
    EXPECT_EQ(copy_to(folder.path / "nothing"), "refused: The work folder is unavailable");
    EXPECT_EQ(copy_to("-"),
              "refused: Copying needs an agent in a work mode (Works in folder, Asks first or Full auto)");
    fs::create_symlink(folder.path / "outside/note.txt", work / ".tavrel-source");
    EXPECT_EQ(copy_to(work), "refused: The existing source note leads outside the work folder");
}

std::vector<std::string> tool_names(const std::vector<std::string>& mode) {
    std::vector<std::string> names;
    const Json list = ask_server(mode, {{{"id", 1}, {"method", "tools/list"}}}).at(0);
    for (const Json& tool : list["tools"])
        names.push_back(tool["name"]);
    return names;
}

TEST_F(Sources, AreAvailableThroughTheToolServers) {
    using Names = std::vector<std::string>;
    const std::vector<std::string> projects{"--projects-mcp", base, "app", "-"};
    EXPECT_EQ(tool_names(projects), (Names{"list_projects", "list_files", "read_file", "search_files"}));
    EXPECT_EQ(tool_names({"--projects-mcp", base, "app", folder.path}).back(), "copy_project");
    const std::vector<ToolAnswer> answers =
        call_tools(projects, {{"read_file", {{"project", 7}, {"path", "x"}}},
                              {"read_file", {{"project", "app"}}},
                              {"copy_project", {{"project", "app"}}},
                              {"List_files", {}}});
    EXPECT_EQ(answers,
              (std::vector<ToolAnswer>{
                  {"Name the project", true},
                  {"Give the file path", true},
                  {"Copying needs an agent in a work mode (Works in folder, Asks first or Full auto)", true},
                  {"Unknown tool", true}}));

    const std::vector<std::string> work{"--work-folder-mcp", app};
    EXPECT_EQ(tool_names(work), (Names{"list_files", "read_file", "search_files"}));
    const std::vector<ToolAnswer> own =
        call_tools(work, {{"read_file", {{"project", "other"}, {"path", "src/main.txt"}}},
                          {"read_file", Json::array()},
                          {"copy_project", {}}});
    EXPECT_EQ(own, (std::vector<ToolAnswer>{{contents(app / "src/main.txt"), false},
                                            {"Give the file path", true},
                                            {"Unknown tool", true}}));
    fs::create_directories(app / "empty");
    EXPECT_EQ(call_with_official_client(work, {{"list_files", {{"path", "empty"}}},
                                               {"read_file", {{"path", "src/main.txt"}}},
                                               {"search_files", {{"query", "größe"}}}}),
              (Json{{"list_files", "No files (dependency and build folders are not listed)."},
                    {"read_file", contents(app / "src/main.txt")},
                    {"search_files", "src/main.txt:2: Größe und MASS"}}));

    for (const char* const name : {"a|b", "missing"}) {
        if (name[1] == '|') fs::create_directories(base / name);
        const platform::Outcome outcome =
            platform::run_program({.arguments = {platform::executable_path().parent_path() / "tavrel",
                                                 "--work-folder-mcp", base / name}});
        EXPECT_EQ(outcome.errors, "The work folder is unavailable\n");
    }
}

}  // namespace
}  // namespace source
