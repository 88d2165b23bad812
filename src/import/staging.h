#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

#include "base/guarded.h"
#include "store/imports/imports.h"
#include "store/workspace.h"

namespace imports {

// A conversation cut out of its file. It is parsed on another thread than the one that reads the file.
struct LazyRecord {
    std::function<Json()> parse;  // parses it; a failure ends the import
    std::size_t bytes = 0;
};
LazyRecord make_record(Json conversation);  // for a conversation that is already parsed
using Consumer = std::function<void(LazyRecord)>;

struct Progress {
    std::uint64_t count = 0;     // conversations
    std::uint64_t messages = 0;  // in these conversations
    std::uint64_t skipped = 0;   // records that could not be read
};

// Source of the conversations, as the user has specified it.
struct Origin {
    std::string provider;
    std::string account;
    std::string account_provider;  // must match the one recorded in an export of Tavrel
};

// Stages the conversations of an import on several threads. Of those with the same id, the last one is kept.
class Staging {
  public:
    // `on_progress` is called from time to time, by one thread at a time.
    Staging(store::Workspace& workspace, std::string job, Origin origin, const std::atomic<bool>& cancelled,
            std::function<void(const Progress&)> on_progress);
    ~Staging();
    Staging(const Staging&) = delete;

    void add(LazyRecord record);  // waits while much is in progress; fails if the import has failed
    void finish();                // waits until everything is staged

    Progress progress();
    std::vector<std::string> warnings();  // about a hundred; lost data comes first

  private:
    struct NumberedRecord {
        std::uint64_t number;
        LazyRecord record;
    };
    void work();
    void handle(const NumberedRecord& item);
    void stage(std::uint64_t number, store::ImportedConversation conversation);
    // Losses sort before notes, which nearly every record of some exports has, so that notes can't displace
    // them.
    struct Warning {
        enum Kind { loss, note } kind;
        std::uint64_t record;
        auto operator<=>(const Warning&) const = default;
    };
    void add_warning(Warning warning, std::vector<std::string> lines);
    void count_record(bool is_read, std::size_t messages);
    void check_canceled() const;

    store::Workspace& workspace_;
    const std::string job_;
    const Origin origin_;
    const std::atomic<bool>& cancelled_;
    const std::function<void(const Progress&)> on_progress_;

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<NumberedRecord> queue_;
    std::size_t bytes_ = 0;  // of the records that wait or are being processed
    std::uint64_t record_count_ = 0;
    std::size_t working_ = 0;
    bool is_stopping_ = false;
    std::exception_ptr failure_;
    Progress progress_;
    std::map<Warning, std::vector<std::string>> warnings_;

    // The number of the staged record for each conversation id. The lock keeps two records with the same id
    // apart.
    struct StagedIds {
        std::mutex mutex;
        std::unordered_map<std::string, std::uint64_t> numbers GUARDED_BY(mutex);
    };
    std::array<StagedIds, 16> staged_ids_;
    std::mutex progress_mutex_;
    std::vector<std::jthread> threads_;  // last, since they use the members above
};

}  // namespace imports
