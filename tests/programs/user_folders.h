#pragma once

#include <filesystem>
#include <string>

#include "base/files.h"
#include "base/ids.h"
#include "platform/child.h"
#include "programs/isolation.h"
#include "programs/run.h"

// A user's home with a project in it, and a profile next to it.
class UserFolders {
  public:
    UserFolders() {
        base::make_private_folder(profile);
        base::make_private_folder(project);
    }
    ~UserFolders() {
        std::error_code ignored;
        std::filesystem::remove_all(top, ignored);
    }
    UserFolders(const UserFolders&) = delete;

    // Runs a script in the project, outside of the sandbox.
    std::string shell(const std::string& script) const {
        const auto outcome = platform::run_program({.arguments = {"sh", "-c", script}, .folder = project});
        return outcome.output + outcome.errors;
    }

    const std::filesystem::path top =
        std::filesystem::canonical(std::filesystem::temp_directory_path()) / ("tavrel-" + base::new_uuid());
    const std::filesystem::path home = top / "home";
    const std::filesystem::path project = home / "work" / "project";
    const std::filesystem::path profile = top / "profile";
};
