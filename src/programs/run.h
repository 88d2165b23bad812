#pragma once

#include <string>
#include <vector>

#include "platform/child.h"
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
    Policy policy_;
};

}  // namespace programs
