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

// The long work that this process is doing: runs ("run:<task id>"), restores, imports, team runs. It is the
// only record of which "running" rows are alive. Whoever needs the database too takes its lock first.
class ActiveWork {
  public:
    // While it lives the work counts as active. It belongs to the thread that does the work.
    class Entry {
      public:
        Entry(Entry&& other) noexcept;
        ~Entry();
        const std::string& key() const { return key_; }
        std::stop_token stop() const { return source_.get_token(); }
        std::string stop_reason() const;  // empty while nobody gave one

      private:
        friend class ActiveWork;
        Entry(ActiveWork& owner, std::string key, std::stop_source source)
            : owner_(&owner), key_(std::move(key)), source_(std::move(source)) {}
        ActiveWork* owner_;
        std::string key_;
        std::stop_source source_;
    };

    Entry begin(std::string key);                         // replaces an earlier entry of that key
    std::optional<Entry> try_begin(std::string key);      // nothing while that key is active
    std::optional<Entry> begin_alone(std::string key);    // nothing while anything at all is
    bool stop(std::string_view key, std::string reason);  // false: no such work
    bool contains(std::string_view key) const;
    std::vector<std::string> keys(std::string_view prefix = {}) const;  // without the prefix

  private:
    struct Work {
        std::stop_source source;
        std::string reason;
    };
    Entry enter(std::string key) NEEDS_LOCK(mutex_);

    mutable std::mutex mutex_;
    std::map<std::string, Work, std::less<>> work_ GUARDED_BY(mutex_);
};

}  // namespace store
