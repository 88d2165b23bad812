#pragma once

#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/child.h"
#include "restore_points/maintenance.h"
#include "restore_points/restore_points.h"
#include "restore_points/work_copies.h"

namespace restore_points {

namespace fs = std::filesystem;

// Returns everything in a folder that a restore has to bring back, without the content of .git.
inline std::map<std::string, std::string> content_of(const fs::path& folder) {
    std::map<std::string, std::string> content;
    for (auto entry = fs::recursive_directory_iterator{folder}; entry != fs::recursive_directory_iterator{};
         ++entry) {
        const auto& path = entry->path();
        if (path.filename() == ".git") {
            entry.disable_recursion_pending();
            continue;
        }
        auto& what = content[path.lexically_relative(folder).string()];
        if (entry->is_symlink()) {
            what = "link to " + fs::read_symlink(path).string();
        } else if (entry->is_directory()) {
            what = "folder";
        } else {
            const bool runs = (entry->status().permissions() & fs::perms::owner_exec) != fs::perms::none;
            what = (runs ? "program " : "file ") + base::read_file(path, 1 << 28);
        }
    }
    return content;
}

// Returns only the differences, so that a failure is readable.
inline std::map<std::string, std::string> difference(const std::map<std::string, std::string>& before,
                                                     const std::map<std::string, std::string>& after) {
    std::map<std::string, std::string> found;
    for (const auto& [path, what] : before) {
        const auto now = after.find(path);
        if (now == after.end()) found[path] = "missing";
        if (now != after.end() && now->second != what) found[path] = now->second + " instead of " + what;
    }
    for (const auto& [path, what] : after) {
        if (!before.contains(path)) found[path] = "too much: " + what;
    }
    return found;
}

// A project folder and a separate profile.
class Project : public testing::Test {
  protected:
    Project() { fs::create_directories(folder); }
    ~Project() override {
        finish_maintenance();
        fs::remove_all(home);
    }

    void write(const std::string& path, std::string_view content, int mode = 0644) const {
        const auto file = folder / path;
        fs::create_directories(file.parent_path());
        std::ofstream{file, std::ios::binary} << content;
        ::chmod(file.c_str(), mode);
    }
    std::string read(const std::string& path) const { return base::read_file(folder / path, 1 << 28); }

    void make_repository(const std::string& path, bool with_commit) const {
        const auto git = [&](std::vector<std::string> arguments) {
            arguments.insert(arguments.begin(), {"git", "-c", "user.name=a", "-c", "user.email=a@b", "-C",
                                                 (folder / path).string()});
            ASSERT_EQ(platform::run_program({.arguments = arguments}).status, 0);
        };
        fs::create_directories(folder / path);
        git({"init", "-q"});
        if (!with_commit) return;
        git({"add", "-A"});
        git({"commit", "-q", "--allow-empty", "-m", "first"});
    }

    std::string create() const { return create_restore_point(profile, folder, "Before Tavrel run 1"); }
    RestoreResult restore(const std::string& id) const {
        return restore_folder_to_restore_point(profile, folder, id);
    }
    std::map<std::string, std::string> changes(const std::string& id) const {
        return by_path(list_restore_point_changes(profile, folder, id));
    }
    static std::map<std::string, std::string> by_path(const Changes& changes) {
        std::map<std::string, std::string> found;
        for (const auto& [status, path] : changes.files)
            found[path] = status;
        return found;
    }

    const fs::path home = fs::canonical(fs::temp_directory_path()) / ("restore-points-" + base::new_uuid());
    const fs::path folder = home / "Project";
    const fs::path profile = home / "profile";
};

template <class Work>
std::string failure_of(Work&& work) {
    try {
        work();
    } catch (const Failure& failure) {
        return failure.what();
    }
    return "no failure";
}

}  // namespace restore_points
