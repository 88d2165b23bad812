#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "providers/agent_run.h"

namespace skills {

// Temporary folder with the reviewed skill packages of a run, in which its agent program finds them. The
// files are written from the reviewed texts, never copied from their original folders.
class PackageFolder {
  public:
    // Fails if a stored text no longer matches its reviewed digest.
    PackageFolder(const std::filesystem::path& skill_runs, const Json& packages);
    ~PackageFolder();
    PackageFolder(const PackageFolder&) = delete;
    const std::filesystem::path& path() const { return path_; }

  private:
    void fill(const Json& packages) const;
    void remove() const;

    std::filesystem::path path_;
};

// Creates the folder for the run's packages. Returns nullopt if it has none.
std::optional<providers::StagedSkills> stage_packages(const providers::AgentRun& agent);

// Returns the part of the prompt that lists the packages and how to use them.
std::string describe_packages(const Json& packages, const accounts::Method& method);

// Returns the paths of the run's packages, for programs that would otherwise use others with the same name.
std::string staged_packages_note(const providers::AgentRun& agent);

}  // namespace skills
