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

// A conversation that was cut out of its file. It is parsed where it is needed, on another thread than the
// one that reads the file.
struct FoundRecord {
    std::function<Json()> read;  // a failure ends the import
    std::size_t bytes = 0;
};
FoundRecord found(Json conversation);  // one that is read already
using Consumer = std::function<void(FoundRecord)>;

struct Progress {
    std::uint64_t count = 0;     // conversations
    std::uint64_t messages = 0;  // in them
    std::uint64_t skipped = 0;   // records that could not be read
};

// Whose conversations they are said to be.
struct Origin {
    std::string provider;
    std::string account;
    std::string account_provider;  // an export of Tavrel's own has to fit it
};

// Lays the conversations of one import aside, several at a time. The last of those with the same id stays.
class Staging {
  public:
    // `tell` is called now and then, by one thread at a time.
    Staging(store::Workspace& workspace, std::string job, Origin origin, const std::atomic<bool>& cancelled,
            std::function<void(const Progress&)> tell);
    ~Staging();
    Staging(const Staging&) = delete;

    void take(FoundRecord record);  // waits while many are under way; fails when the import has failed
    void finish();                  // until all is laid aside

    Progress progress();
    std::vector<std::string> warnings();  // about a hundred; what could not be read comes first

  private:
    struct Numbered {
        std::uint64_t number;
        FoundRecord record;
    };
    void work();
    void handle(const Numbered& item);
    void stage(std::uint64_t number, store::ImportedConversation conversation);
    // Nearly every record of some exports has a note, and none of them may crowd out a loss.
    struct Warning {
        enum Kind { loss, note } kind;
        std::uint64_t record;
        auto operator<=>(const Warning&) const = default;
    };
    void warn(Warning warning, std::vector<std::string> lines);
    void count(bool is_read, std::size_t messages);
    void check() const;

    store::Workspace& workspace_;
    const std::string job_;
    const Origin origin_;
    const std::atomic<bool>& cancelled_;
    const std::function<void(const Progress&)> tell_;

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Numbered> waiting_;
    std::size_t bytes_ = 0;  // of those that wait or are worked on
    std::uint64_t taken_ = 0;
    std::size_t working_ = 0;
    bool is_over_ = false;
    std::exception_ptr failure_;
    Progress progress_;
    std::map<Warning, std::vector<std::string>> warnings_;

    // Of each id the number of the record that was laid aside; the locks keep two of the same id apart.
    struct Known {
        std::mutex mutex;
        std::unordered_map<std::string, std::uint64_t> numbers GUARDED_BY(mutex);
    };
    std::array<Known, 16> known_;
    std::mutex telling_;
    std::vector<std::jthread> threads_;  // last: they work with what stands above
};

}  // namespace imports
