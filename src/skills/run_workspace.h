#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "providers/agent_run.h"

// Folder with the reviewed packages of a run, in which its agent program finds them. The files are written
// from the reviewed texts, never copied from their original folders.
namespace skills {

class RunWorkspace {
  public:
    // Fails if a stored text no longer matches its reviewed digest.
    RunWorkspace(const std::filesystem::path& skill_runs, const Json& packages);
    ~RunWorkspace();
    RunWorkspace(const RunWorkspace&) = delete;
    const std::filesystem::path& path() const { return path_; }

  private:
    void fill(const Json& packages) const;
    void remove() const;

    std::filesystem::path path_;
};

// Returns the folder with the run's packages, nullopt if it has none.
std::optional<providers::StagedSkills> stage_packages(const providers::AgentRun& agent);

// Returns what the agent is told about its packages when the request is made.
std::string describe_packages(const Json& packages, const accounts::Method& method);

// Returns the paths of the run's packages, for programs that would otherwise use others with the same name.
std::string tell_staged_packages(const providers::AgentRun& agent);

}  // namespace skills
