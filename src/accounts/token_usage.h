#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/json.h"

namespace accounts {

// The counts that an official program reports, in the one form in which they are stored, summed and shown.
// Null stands for what was not reported.
Json token_counts(std::string_view method, const Json& usage);

// The same form of counts that go by its names already. Cache reads are part of the input.
Json reported_counts(const Json& told);

// A task's `usage` as RunUsage::record() gives it, whichever version or service told it. Null when its counts
// are not known.
Json read_usage(const Json& usage, std::string_view method);

// What one run of an official program has used, from all events that it wrote.
class RunUsage {
  public:
    // `goes_on`: in a session of earlier runs.
    explicit RunUsage(std::string_view method, bool goes_on = false);

    bool add(const Json& event);  // whether the event changed the counts
    void set_model(const std::string& name) { actual_model_ = name; }
    void set_total(Json counts) { total_ = std::move(counts); }
    Json record() const;  // the task's `usage`; null while nothing is counted

  private:
    // Of a message so far: its input, cache reads and cache writes.
    using MessageCounts = std::array<std::optional<std::uint64_t>, 3>;
    struct Sum {
        unsigned __int128 value = 0;
        std::size_t parts = 0;
    };
    bool add_to_messages(const Json& event);
    void add_message(const std::string& id, const Json& usage);
    void add_total(const Json& event);
    Json models() const;

    std::string method_;
    std::string counts_;  // as its row in methods.json has it
    bool goes_on_;
    Json actual_model_;
    Json models_;
    Json total_;  // from the program's final event
    std::unordered_map<std::string, MessageCounts> messages_;
    std::array<Sum, 3> sums_;  // over all messages, kept in step
};

}  // namespace accounts
