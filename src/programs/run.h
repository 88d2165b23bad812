#pragma once

#include <string>
#include <vector>

#include "base/files.h"
#include "platform/confined.h"
#include "programs/look.h"
#include "programs/policy.h"

namespace programs {

struct Result {
    platform::Outcome outcome;
    std::vector<std::string> undone;  // changes to files that run by themselves
};

// Runs programs confined to the policy's work folder, one after the other.
class Runner {
  public:
    explicit Runner(Policy policy) : policy_(std::move(policy)) {}
    const Policy& policy() const { return policy_; }

    // Fails with its sentence when the program could not be confined, and then starts nothing.
    Result run(const std::vector<std::string>& command, const platform::Limits& limits);

  private:
    std::vector<platform::Cover> covers_of_found() const;

    Policy policy_;
    std::optional<Found> found_;  // looked for once: it takes a while in a large folder
};

}  // namespace programs
