#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "providers/agent_run.h"

// The reviewed packages of one run on the disk, where its agent program finds them: written from what the
// person has read, never from the folders that it came from.
namespace skills {

class RunWorkspace {
  public:
    // Fails when a stored text is not the reviewed one any more.
    RunWorkspace(const std::filesystem::path& skill_runs, const Json& packages);
    ~RunWorkspace();
    RunWorkspace(const RunWorkspace&) = delete;
    const std::filesystem::path& path() const { return path_; }

  private:
    void fill(const Json& packages) const;
    void remove() const;

    std::filesystem::path path_;
};

// The part of a run that has packages; nothing for the others.
std::optional<providers::StagedSkills> stage_packages(const providers::AgentRun& agent);

// What an agent is told about its packages when the request is made.
std::string describe_packages(const Json& packages, const accounts::Method& method);

// Where the packages of this run lie, for programs that would otherwise take others of the same name.
std::string tell_staged_packages(const providers::AgentRun& agent);

}  // namespace skills
