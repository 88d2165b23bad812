#include "folders/work_folder.h"

#include <fstream>
#include <gmock/gmock.h>

#include "folders/common_folder.h"
#include "folders/folder_checks.h"
#include "platform/folders.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

namespace {

namespace fs = std::filesystem;
using store::Table;

constexpr const char* overlaps = "Keep working files separate from the application and its private data";
constexpr const char* excluded =
    "Choose a working-files directory outside system, credential and excluded service folders";

void write(const fs::path& file, std::string_view text = "x") {
    fs::create_directories(file.parent_path());
    std::ofstream{file} << text;
}

class WorkFolders : public testing::Test {
  protected:
    WorkFolders() {
        fs::create_directories(profile);
        fs::create_directories(home);
        ::unsetenv("QUARN_WORKSPACE_PROFILE");
        ::unsetenv("XDG_CONFIG_HOME");
    }
    ~WorkFolders() override { ::setenv("HOME", old_home.c_str(), 1); }

    // Sets HOME to the test's home. Call it after the first record is saved, since the key to the records is
    // read from the home of that moment.
    void set_home() { ::setenv("HOME", home.c_str(), 1); }

    fs::path make(const fs::path& folder) {
        fs::create_directories(folder);
        return folder;
    }
    void save(Table table, const Json& record) { store::save_record(*test.lock(), table, record); }
    void use_common(const fs::path& folder) {
        save(Table::settings, {{"id", "workspace-folder"}, {"path", folder.string()}});
    }
    fs::path work_folder(std::string_view project) {
        return folders::work_folder(*test.lock(), project, profile);
    }
    std::string refusal(std::string_view project) {
        return failure_of([&] { work_folder(project); });
    }

    TestWorkspace test;
    const std::string old_home = platform::environment("HOME").value_or("");
    const fs::path top = fs::canonical(test.folder.path);
    const fs::path home = top / "home";
    const fs::path profile = top / "profile";
};

TEST_F(WorkFolders, AreRejectedWithAReason) {
    write(top / "file");
    make(top / "Projects" / "tool" / ".git");
    make(top / "my.git.notes");
    fs::create_directory_symlink(profile, top / "link");
    const struct {
        std::string folder;
        std::string refusal;
    } cases[] = {
        {"", "Choose an absolute local folder without parent traversal"},
        {"Documents", "Choose an absolute local folder without parent traversal"},
        {(top / "home" / ".." / "new").string(), "Choose an absolute local folder without parent traversal"},
        {"\\\\server\\share", "Choose a local drive folder. Network workspaces are not supported yet."},
        {(top / "missing" / "new").string(), "Create or choose the parent directory first"},
        {(top / "file" / "new").string(), "The parent must be a directory"},
        {(top / "file").string(), "Choose a directory, not a file"},
        {"/", "Choose a named folder, not an entire drive"},
        {"/etc", excluded},
        {"/usr/share/new", excluded},
        {"/run/user", excluded},
        {(top / "Projects" / "tool" / ".git" / "hooks").string(), excluded},
        {(home / "Program Files").string(), excluded},
        {(home / ".SSH").string(), excluded},
        {profile.string(), overlaps},
        {(profile / "new").string(), overlaps},
        {top.string(), overlaps},
        {(top / "link").string(), overlaps},
        {platform::executable_path().parent_path().string(), overlaps},
        {(top / "my.git.notes").string(), ""},
        {(home / "new").string(), ""},
        {(home / "new" / "").string(), ""},
    };
    for (const auto& [folder, refusal] : cases)
        EXPECT_EQ(failure_of([&] { folders::check_folder_candidate(folder, profile); }), refusal) << folder;
    EXPECT_EQ(folders::check_folder_candidate((home / "new" / "").string(), profile), home / "new");
}

TEST_F(WorkFolders, CannotBeInTheConfigurationOfAnAgentProgram) {
    set_home();
    const fs::path moved = make(home / "tools" / "assistant");
    const fs::path work = make(home / "tools" / "shop");
    const auto error_for = [&](const fs::path& folder) {
        return failure_of([&] { folders::check_folder_candidate(folder.string(), profile); });
    };
    for (const char* const variable : {"CODEX_HOME", "CLAUDE_CONFIG_DIR"}) {
        EXPECT_EQ(error_for(moved), "");
        ::setenv(variable, moved.c_str(), 1);
        EXPECT_EQ(error_for(moved), excluded);
        EXPECT_EQ(error_for(moved / "notes"), excluded);
        EXPECT_EQ(error_for(work), "");
        ::setenv(variable, home.c_str(), 1);
        EXPECT_EQ(error_for(work), "") << "otherwise no folder in the home folder could be used";
        ::unsetenv(variable);
    }
}

TEST_F(WorkFolders, AreRejectedIfMissing) {
    const auto error_for = [&](const fs::path& folder) {
        return failure_of([&] { folders::approved_folder(folder.string(), profile); });
    };
    const fs::path project = make(top / "work" / "project");
    write(project / ".codex" / "config.toml");  // settings of agent programs are allowed in a project
    EXPECT_EQ(error_for(project), "");
    EXPECT_EQ(error_for(top / "gone"),
              "The approved working folder is unavailable; no fallback directory was used");
}

TEST_F(WorkFolders, AreCreatedInTheDocumentsFolder) {
    save(Table::projects, {{"id", "p"}, {"name", "Plán 7"}});
    set_home();
    write(home / "Tavrel", "in the way");
    EXPECT_EQ(refusal("p"),
              "Work mode needs a folder: choose the common working folder in Settings or link a folder to "
              "this project");
    fs::remove(home / "Tavrel");
    EXPECT_EQ(work_folder("p").parent_path(), home / "Tavrel");

    store::delete_record(*test.lock(), Table::settings, "workspace-folder");
    make(home / "Dokumenty");
    write(home / ".config" / "user-dirs.dirs",
          "# folders\nXDG_DOCUMENTS_DIR=\"$HOME/Dokumenty\"\nXDG_DOWNLOAD_DIR=\"$HOME/Stažené\"\n");
    EXPECT_EQ(platform::downloads_folder(), home / "Stažené");
    const fs::path common = home / "Dokumenty" / "Tavrel";
    EXPECT_EQ(work_folder("p").parent_path(), common);
    EXPECT_THAT(work_folder("p").filename().string(), testing::MatchesRegex("plán-7-[0-9a-f]{12}"));
    EXPECT_EQ(work_folder(""), common / "general");
    const store::Record setting = store::load_record(*test.lock(), Table::settings, "workspace-folder");
    EXPECT_TRUE(base::flag(*setting, "automatic"));
    EXPECT_EQ(base::text(*setting, "path"), common.string());
}

TEST_F(WorkFolders, AreSeparateForEachProject) {
    const fs::path common = make(top / "common");
    const fs::path own = make(top / "own");
    use_common(common);
    save(Table::projects, {{"id", "linked"}, {"name", "Linked"}, {"folder", own.string()}});
    save(Table::projects, {{"id", "blank"}, {"name", "Blank"}, {"folder", "  "}});
    EXPECT_EQ(work_folder("linked"), own);
    EXPECT_EQ(work_folder("blank").parent_path(), common);
    EXPECT_EQ(work_folder("not stored"), common / "not-stored");

    // Agents may read the linked folder, but work elsewhere.
    save(Table::settings, {{"id", "agent-folders"}, {"base", own.string()}});
    EXPECT_EQ(work_folder("linked").parent_path(), common);

    fs::remove_all(common);
    EXPECT_EQ(refusal("blank"), "The approved working folder is unavailable; no fallback directory was used");
    use_common("");
    EXPECT_EQ(refusal("blank"), "Choose a common working folder or link a project folder first");
}

TEST_F(WorkFolders, AreNotSharedByOldProjectsWithTheSameName) {
    use_common(make(top / "common"));
    const auto save_old = [&](const char* id, const char* name, const char* folder) {
        const Json project = {{"id", id}, {"name", name}, {"folder", folder}};
        (*test.lock())
            .query("INSERT INTO projects(id,payload) VALUES(?1,?2)", id,
                   store::Blob{store::seal_payload(project)})
            .next();
    };
    save_old("a", "Demo", "");
    EXPECT_EQ(work_folder("a").filename(), "demo");
    save_old("linked", "Demo", "/elsewhere");
    EXPECT_EQ(refusal("a"), "");
    save_old("b", "demo!", " ");
    EXPECT_EQ(refusal("a"),
              "Two projects share a legacy work folder name. Link them to separate folders in Projects; no "
              "files were moved.");
}

TEST_F(WorkFolders, StayInsideTheCommonFolder) {
    use_common(make(top / "common"));
    fs::create_directory_symlink(make(top / "elsewhere"), top / "common" / "away");
    fs::create_directory_symlink(top / "common", top / "common" / "itself");
    const std::string outside =
        "The project's work folder resolves outside the approved common folder; link a different project "
        "folder explicitly";
    EXPECT_EQ(refusal("away"), outside);
    EXPECT_EQ(refusal("itself"), outside);
}

TEST_F(WorkFolders, CanBeChosenOnlyAsPreviewed) {
    const std::string folder = (home / "new").string();
    const auto preview = [&] { return folders::preview_common_folder(*test.lock(), profile, folder); };
    const auto apply = [&](const Json& seen, bool confirmed = true) {
        return failure_of([&] {
            folders::apply_common_folder(*test.lock(), profile, folder, base::text(seen, "digest"),
                                         confirmed);
        });
    };
    const std::string changed = "Folder or workspace configuration changed. Preview again.";
    const Json missing = preview();
    EXPECT_FALSE(missing["exists"]);
    EXPECT_EQ(apply(missing, false), "Review and confirm the folder preview first");
    EXPECT_FALSE(fs::exists(folder));
    EXPECT_EQ(apply(missing), "");
    EXPECT_TRUE(fs::is_empty(folder));
    EXPECT_EQ(apply(missing), changed);
    const Json present = preview();
    fs::remove(folder);
    EXPECT_EQ(apply(present), changed);
}

}  // namespace
