#pragma once

#include <cstdlib>
#include <filesystem>

#include "store/workspace.h"

// A folder of its own that goes with the test.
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

// A new workspace. The key that seals its records lies in a home of this process, never in the user's.
class TestWorkspace {
  public:
    TestWorkspace() {
        static const TestFolder home;
        ::setenv("HOME", home.path.c_str(), 1);
        workspace = std::make_unique<store::Workspace>(file());
    }
    std::filesystem::path file() const { return folder.path / "workspace.sqlite3"; }
    void open_again() {
        workspace.reset();
        workspace = std::make_unique<store::Workspace>(file());
    }
    store::Workspace::Guard lock() { return workspace->lock(); }

    TestFolder folder;
    std::unique_ptr<store::Workspace> workspace;
};
