#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/json.h"

namespace accounts {

// Converts the counts that an official program reports to the common format in which they are stored, summed
// up and shown. Unreported counts are null.
Json token_counts(std::string_view method, const Json& usage);

// Like token_counts(), for counts that already have the common names. Cache reads are part of the input.
Json reported_counts(const Json& reported);

// Converts a task's `usage`, whichever version or service wrote it, to the format of RunUsage::record().
// Returns null if its counts are not known.
Json read_usage(const Json& usage, std::string_view method);

// Token usage of one run of an official program, collected from the program's events.
class RunUsage {
  public:
    // `resumes_session`: the run resumes the session of earlier runs.
    explicit RunUsage(std::string_view method, bool resumes_session = false);

    bool add(const Json& event);  // whether the event changed the counts
    void set_model(const std::string& name) { actual_model_ = name; }
    void set_total(Json counts) { total_ = std::move(counts); }
    Json record() const;  // value for the task's `usage`; null while nothing is counted

  private:
    // Counts of one message so far: input, cache reads and cache writes.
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
    std::string counts_;  // Method::counts of the program
    bool resumes_session_;
    Json actual_model_;
    Json models_;
    Json total_;  // from the program's final event
    std::unordered_map<std::string, MessageCounts> messages_;
    std::array<Sum, 3> sums_;  // totals of `messages_`
};

}  // namespace accounts
