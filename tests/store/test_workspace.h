#pragma once

#include <cstdlib>
#include <filesystem>

#include "app/settings_rows.h"
#include "base/files.h"
#include "store/workspace.h"

// A temporary folder that is removed with this object.
class TestFolder {
  public:
    TestFolder() {
        std::string pattern = std::filesystem::temp_directory_path() / "tavrel-test-XXXXXX";
        path = ::mkdtemp(pattern.data());
    }
    ~TestFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path, ignored);
    }
    TestFolder(const TestFolder&) = delete;
    std::filesystem::path path;
};

// A home for this process, always with the same key.
struct TestHome : TestFolder {
    TestHome() {
        base::make_private_folder(path / ".config" / "tavrel");
        base::write_file(path / ".config" / "tavrel" / "seal.key", "the one key of everybody's tests");
    }
};

// A new workspace. Its records are never sealed with the user's own key.
class TestWorkspace {
  public:
    TestWorkspace() {
        static const TestHome home;
        static const bool are_rows_registered = (app::set_settings_rows(), true);
        (void)are_rows_registered;
        ::setenv("HOME", home.path.c_str(), 1);
        workspace = std::make_unique<store::Workspace>(file());
    }
    std::filesystem::path file() const { return folder.path / "workspace.sqlite3"; }
    void reopen() {
        workspace.reset();
        workspace = std::make_unique<store::Workspace>(file());
    }
    store::Workspace::Guard lock() { return workspace->lock(); }

    TestFolder folder;
    std::unique_ptr<store::Workspace> workspace;
};
