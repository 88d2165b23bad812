#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "store/active_work.h"
#include "store/profile.h"

namespace providers {

struct ToolResult;

// A task while it runs. Only the thread that runs it may change its record: save() writes the whole record
// and would overwrite changes by others.
class Run {
  public:
    Run(store::Profile& profile, Json task, store::ActiveWork::Entry work);
    ~Run();
    Run(const Run&) = delete;

    store::Profile& profile() const { return profile_; }
    const std::string& id() const { return id_; }
    Json& task() { return task_; }
    const Json& task() const { return task_; }
    std::stop_token stop() const { return work_.stop(); }
    bool is_stopped() const { return work_.stop().stop_requested(); }
    std::string stop_reason() const { return work_.stop_reason(); }

    // The answer received so far. It is copied to the record's `partialOutput` only when that is saved, so
    // that many small pieces don't copy a long answer again and again.
    void add_answer(std::string_view piece);
    const std::string& answer() const { return answer_; }
    void truncate_answer(std::size_t length = 0);  // removes everything after `length` bytes

    // Shows steps at once. The record keeps the first 300, the last 40 and all switches of the account.
    void add_activity(const std::vector<Json>& entries);
    // Adds the end of it to the step of a command or a failure.
    void add_tool_result(const ToolResult& result);
    std::optional<std::string> command_of(std::string_view call);  // command that the call has run
    void add_log(std::string line);                                // the record keeps the first 200
    void add_notice(const std::string& line);  // also shown to the user, beside the answer

    void emit(Json payload) const;  // sends "quarn:task-progress" with the task's id

    // Schedules work for which nobody has to wait once the answer is there. It is done by the caller of
    // take_deferred(), otherwise by the destructor. Its failures are ignored: the next start has to repeat
    // it.
    void defer(std::function<void()> work);
    std::vector<std::function<void()>> take_deferred() { return std::exchange(deferred_, {}); }

    // Registers a function that runs before each save. For notes made outside the run that must be in the
    // record together with the text that follows from them.
    void before_each_save(std::function<void()> work) { before_saves_.push_back(std::move(work)); }

    void save();  // immediately; fails if the store does
    bool is_save_due() const;
    void save_if_due();  // at most every two seconds; a failed save is repeated the next time

  private:
    store::Profile& profile_;
    Json task_;
    std::string id_;
    store::ActiveWork::Entry work_;
    std::string answer_;
    std::vector<std::function<void()>> deferred_;
    std::vector<std::function<void()>> before_saves_;
    std::chrono::steady_clock::time_point saved_at_{};
    std::chrono::steady_clock::duration save_interval_{};  // until the next save is due
};

}  // namespace providers
