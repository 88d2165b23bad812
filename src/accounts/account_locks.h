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
class AccountLocks {
  public:
    // Holds the account's mutex for its lifetime.
    class Lock {
      public:
        Lock() = default;
        explicit operator bool() const { return lock_.owns_lock(); }

        // Tells the holder to end its work because lock_for_deletion() needs the account.
        const std::stop_token& stop() const { return stop_; }

      private:
        friend AccountLocks;
        Lock(std::unique_lock<base::FairMutex> held, std::stop_token stop)
            : lock_(std::move(held)), stop_(std::move(stop)) {}
        std::unique_lock<base::FairMutex> lock_;
        std::stop_token stop_;
    };

    Lock lock(const std::string& account) {  // blocks until the account is free
        const auto [mutex, stop] = find(account);
        return {std::unique_lock{mutex}, stop};
    }
    Lock try_lock(const std::string& account) {
        const auto [mutex, stop] = find(account);
        return {std::unique_lock{mutex, std::try_to_lock}, stop};
    }
    // Returns the stop token for work that doesn't lock the account but has to end when it is deleted.
    std::stop_token stop_token_of(const std::string& account) { return find(account).second; }

    // Locks an account that is to be deleted. Requests a stop from its holder, from those who wait for it and
    // from those who arrive in the meantime, and locks the account after them.
    Lock lock_for_deletion(const std::string& account) {
        stop_source_of(account).request_stop();
        Lock account_lock = lock(account);
        const std::lock_guard held{mutex_};
        std::stop_source& stop_source = accounts_[account].stop_source = std::stop_source{};
        account_lock.stop_ = stop_source.get_token();
        return account_lock;
    }

  private:
    struct Account {
        base::FairMutex mutex;
        std::stop_source stop_source;  // stops everybody who came after the last lock_for_deletion()
    };
    std::stop_source stop_source_of(const std::string& account) {
        const std::lock_guard held{mutex_};
        return accounts_[account].stop_source;
    }
    std::pair<base::FairMutex&, std::stop_token> find(const std::string& account) {
        const std::lock_guard held{mutex_};
        Account& found = accounts_[account];
        return {found.mutex, found.stop_source.get_token()};
    }

    std::mutex mutex_;
    std::map<std::string, Account> accounts_;  // entries are never moved or removed
};

}  // namespace accounts
