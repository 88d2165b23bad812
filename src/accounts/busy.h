#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <utility>

#include "base/fair_mutex.h"

namespace accounts {

// One check or sign-in at a time for each account. Taken before the workspace is locked, never the other way
// round.
class BusyAccounts {
  public:
    // Holds an account while it lives.
    class Permit {
      public:
        Permit() = default;
        explicit operator bool() const { return held_.owns_lock(); }

        // Somebody needs the account for good, so its holder ends what it does.
        const std::stop_token& stop() const { return stop_; }

      private:
        friend BusyAccounts;
        Permit(std::unique_lock<base::FairMutex> held, std::stop_token stop)
            : held_(std::move(held)), stop_(std::move(stop)) {}
        std::unique_lock<base::FairMutex> held_;
        std::stop_token stop_;
    };

    Permit take(const std::string& account) {  // waits for its turn
        const auto [turn, stop] = find(account);
        return {std::unique_lock{turn}, stop};
    }
    Permit try_take(const std::string& account) {
        const auto [turn, stop] = find(account);
        return {std::unique_lock{turn, std::try_to_lock}, stop};
    }
    // For work that others needn't wait for, and that ends with the account all the same.
    std::stop_token stop_of(const std::string& account) { return find(account).second; }

    // Tells whoever holds the account, waits for it or comes meanwhile to stop, and takes it after them.
    Permit take_over(const std::string& account) {
        others_of(account).request_stop();
        Permit permit = take(account);
        const std::lock_guard held{mutex_};
        std::stop_source& others = accounts_[account].others = std::stop_source{};
        permit.stop_ = others.get_token();
        return permit;
    }

  private:
    struct Account {
        base::FairMutex turn;
        std::stop_source others;  // those who came since somebody took it over
    };
    std::stop_source others_of(const std::string& account) {
        const std::lock_guard held{mutex_};
        return accounts_[account].others;
    }
    std::pair<base::FairMutex&, std::stop_token> find(const std::string& account) {
        const std::lock_guard held{mutex_};
        Account& found = accounts_[account];
        return {found.turn, found.others.get_token()};
    }

    std::mutex mutex_;
    std::map<std::string, Account> accounts_;  // entries stay where they are, and for good
};

}  // namespace accounts
