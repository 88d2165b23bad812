#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/fair_mutex.h"

namespace accounts {

// One check or sign-in at a time for each account. Taken before the workspace is locked, never the other way
// round.
class BusyAccounts {
  public:
    using Permit = std::unique_lock<base::FairMutex>;
    Permit take(const std::string& account) { return Permit{mutex_of(account)}; }  // waits for its turn
    Permit try_take(const std::string& account) { return Permit{mutex_of(account), std::try_to_lock}; }

  private:
    base::FairMutex& mutex_of(const std::string& account) {
        const std::lock_guard held{mutex_};
        auto& found = accounts_[account];
        if (!found) found = std::make_unique<base::FairMutex>();
        return *found;
    }
    std::mutex mutex_;
    std::map<std::string, std::unique_ptr<base::FairMutex>> accounts_;
};

}  // namespace accounts
