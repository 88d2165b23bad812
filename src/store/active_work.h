#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/guarded.h"

namespace store {

// Registry of the long-running work in this process: runs ("run:<task id>"), restores, imports and team runs.
// Rows with the status "running" that are missing here were left by a crash. Lock order: the workspace lock
// comes first.
class ActiveWork {
  public:
    // Marks the work as active for as long as it exists. Owned by the thread that does the work.
    class Entry {
      public:
        Entry(Entry&& other) noexcept;
        ~Entry();
        const std::string& key() const { return key_; }
        std::stop_token stop() const { return source_.get_token(); }
        std::string stop_reason() const;  // empty until the work is stopped

      private:
        friend class ActiveWork;
        Entry(ActiveWork& owner, std::string key, std::stop_source source)
            : owner_(&owner), key_(std::move(key)), source_(std::move(source)) {}
        ActiveWork* owner_;
        std::string key_;
        std::stop_source source_;
    };

    Entry begin(std::string key);                           // replaces an existing entry with this key
    std::optional<Entry> try_begin(std::string key);        // nullopt while the key is active
    std::optional<Entry> begin_exclusive(std::string key);  // nullopt while any work is active
    bool stop(std::string_view key, std::string reason);    // false if no such work is active
    bool contains(std::string_view key) const;
    std::vector<std::string> keys(std::string_view prefix = {}) const;  // returned without the prefix

  private:
    struct Work {
        std::stop_source source;
        std::string reason;
    };
    Entry add_entry(std::string key) NEEDS_LOCK(mutex_);

    mutable std::mutex mutex_;
    std::map<std::string, Work, std::less<>> work_ GUARDED_BY(mutex_);
};

}  // namespace store
