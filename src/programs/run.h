#pragma once

#include <string>
#include <vector>

#include "platform/child.h"
#include "programs/policy.h"

namespace programs {

struct Result {
    platform::Outcome outcome;
    std::vector<std::string> reverted;  // undone changes to files that run automatically
};

// Runs programs confined to the policy's work folder, one at a time.
class Runner {
  public:
    explicit Runner(Policy policy) : policy_(std::move(policy)) {}
    const Policy& policy() const { return policy_; }

    // If the program can't be confined, fails with a message and starts nothing.
    Result run(const std::vector<std::string>& command, const platform::Limits& limits);

  private:
    Policy policy_;
};

}  // namespace programs
