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

struct Printed;

// One task while it runs. Its record has this one owner, the thread that runs it, which writes the whole of
// it: what others saved into the row meanwhile would be lost.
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

    // The answer grows here and reaches the record as `partialOutput` only when that is saved, so that a long
    // answer in small pieces is never copied again and again.
    void add_answer(std::string_view piece);
    const std::string& answer() const { return answer_; }
    void cut_answer(std::size_t length = 0);  // takes back what stands behind that

    // Shown at once; the record keeps the first 300, the last 40, and who went on.
    void add_activity(const std::vector<Json>& entries);
    void add_printed(const Printed& printed);  // the end of it, in the step of a command or a failure
    std::optional<std::string> command_of(std::string_view call);  // which the call has run
    void add_log(std::string line);                                // the record keeps the first 200
    void add_notice(const std::string& line);  // one that the person reads beside the answer

    void emit(Json payload) const;  // "quarn:task-progress" with the task's id

    // What nobody has to wait for once the answer is there. Who takes it does it, else it is done at the end.
    void do_later(std::function<void()> work) { later_.push_back(std::move(work)); }
    std::vector<std::function<void()>> take_later() { return std::exchange(later_, {}); }

    // For what others note beside the run, and what has to be in its record with the words that follow.
    void before_each_save(std::function<void()> work) { before_saves_.push_back(std::move(work)); }

    void save();  // now; fails as the store does
    bool is_save_due() const;
    void save_soon();  // at most every two seconds, and a failure waits for the next time

  private:
    store::Profile& profile_;
    Json task_;
    std::string id_;
    store::ActiveWork::Entry work_;
    std::string answer_;
    std::vector<std::function<void()>> later_;
    std::vector<std::function<void()>> before_saves_;
    std::chrono::steady_clock::time_point saved_{};
    std::chrono::steady_clock::duration pause_{};  // until the next save is due
};

}  // namespace providers
