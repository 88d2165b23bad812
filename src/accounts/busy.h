#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <utility>

#include "base/fair_mutex.h"

namespace accounts {

// A mutex per account that allows one check or sign-in at a time. Lock order: before the workspace lock.
class BusyAccounts {
  public:
    // Holds the account's mutex for its lifetime.
    class Permit {
      public:
        Permit() = default;
        explicit operator bool() const { return held_.owns_lock(); }

        // Tells the holder to end its work because take_over() needs the account.
        const std::stop_token& stop() const { return stop_; }

      private:
        friend BusyAccounts;
        Permit(std::unique_lock<base::FairMutex> held, std::stop_token stop)
            : held_(std::move(held)), stop_(std::move(stop)) {}
        std::unique_lock<base::FairMutex> held_;
        std::stop_token stop_;
    };

    Permit take(const std::string& account) {  // blocks until the account is free
        const auto [turn, stop] = find(account);
        return {std::unique_lock{turn}, stop};
    }
    Permit try_take(const std::string& account) {
        const auto [turn, stop] = find(account);
        return {std::unique_lock{turn, std::try_to_lock}, stop};
    }
    // Returns the stop token for work that doesn't hold the account but has to end when it is taken over.
    std::stop_token stop_of(const std::string& account) { return find(account).second; }

    // Takes an account that is to be deleted. Requests a stop from its holder, from those who wait for it and
    // from those who arrive in the meantime, and takes the account after them.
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
        std::stop_source others;  // stops everybody who came after the last take_over()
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
    std::map<std::string, Account> accounts_;  // entries are never moved or removed
};

}  // namespace accounts
