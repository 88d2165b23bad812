#include "providers/run.h"

#include <algorithm>

#include "base/failure.h"
#include "base/redact.h"
#include "base/text.h"
#include "programs/printed.h"
#include "providers/activity.h"
#include "providers/agent_events.h"
#include "store/records.h"
#include "store/task_members.h"

namespace providers {

namespace {

constexpr std::size_t most_log_lines = 200;
constexpr std::size_t most_late_steps = 40;
constexpr std::chrono::seconds between_saves{2};
constexpr int share_of_saves = 50;  // saves take at most 1/50 of the time, since they block others

// Returns the latest step of the call, null if there is none.
Json* find_step(Json& task, std::string_view call) {
    if (call.empty()) return nullptr;
    for (const char* const member : {store::task::late_steps, "activity"}) {
        const auto steps = task.find(member);
        if (steps == task.end() || !steps->is_array()) continue;
        const auto step = std::find_if(steps->rbegin(), steps->rend(),
                                       [&](const Json& entry) { return base::is_text(entry, "call", call); });
        if (step != steps->rend()) return &*step;
    }
    return nullptr;
}

}  // namespace

Run::Run(store::Profile& profile, Json task, store::ActiveWork::Entry work)
    : profile_(profile), task_(std::move(task)), id_(base::text(task_, "id")), work_(std::move(work)) {}

Run::~Run() {
    for (const auto& work : later_)
        work();
}

void Run::do_later(std::function<void()> work) {
    later_.push_back([work = std::move(work)] {
        try {
            work();
        } catch (const std::exception&) {
            // Otherwise the exception would end the app with all other runs.
        }
    });
}

void Run::add_answer(std::string_view piece) {
    answer_ += piece;
    emit({{"delta", piece}});
}

void Run::cut_answer(std::size_t length) {
    task_[store::task::partial_answer] = nullptr;  // the next save writes what is left
    if (answer_.size() <= length) return;
    answer_.resize(length);
    emit({{"partialOutput", answer_}});
}

void Run::add_activity(const std::vector<Json>& entries) {
    if (entries.empty()) return;
    Json& kept = task_["activity"];
    if (!kept.is_array()) kept = Json::array();
    for (const Json& entry : entries) {
        if (base::is_text(entry, "kind", "switch")) {
            task_.erase(store::task::late_steps);  // they belong to the previous account
            kept.push_back(entry);
        } else if (kept.size() < most_activity) {
            kept.push_back(entry);
        } else {
            Json& late = task_[store::task::late_steps];
            late.push_back(entry);
            if (late.size() > most_late_steps) late.erase(0);
        }
    }
    emit({{"activity", entries}});
}

void Run::add_printed(const Printed& printed) {
    constexpr std::size_t most = 1500;
    // Credentials are removed from more text than is kept, so that none is cut in two.
    constexpr std::size_t most_searched = 64 << 10;
    Json* const step = find_step(task_, printed.call);
    const bool is_command = step && base::is_text(*step, "kind", "terminal");
    if (!step || (!is_command && !printed.failed)) return;  // such as files that the agent reads
    const std::optional<std::string> of_program = programs::printed_in(printed.text);
    const std::string_view all = base::trim(of_program ? *of_program : printed.text);
    if (all.empty() && !printed.failed) return;
    const std::string text =
        base::without_credentials(base::last_bytes(all, most_searched), base::text(task_, "language", "en"));
    (*step)["printed"] = base::valid_utf8(base::last_bytes(text, most));
    if (printed.failed) (*step)["failed"] = true;
    emit({{"printed", {{"call", printed.call}, {"text", (*step)["printed"]}, {"failed", printed.failed}}}});
}

std::optional<std::string> Run::command_of(std::string_view call) {
    const Json* const step = find_step(task_, call);
    if (!step || !base::is_text(*step, "kind", "terminal")) return std::nullopt;
    return base::optional_text(*step, "text");
}

void Run::add_log(std::string line) {
    Json& kept = task_["logs"];
    if (kept.is_array() && kept.size() < most_log_lines) kept.push_back(std::move(line));
}

void Run::add_notice(const std::string& line) {
    add_log(line);
    Json& notices = task_["notices"];
    if (!notices.is_array()) notices = Json::array();
    if (notices.size() < most_log_lines) notices.push_back(line);
}

void Run::emit(Json payload) const {
    payload["id"] = id_;
    profile_.events("quarn:task-progress", payload);
}

void Run::save() {
    for (const auto& work : before_saves_)
        work();
    if (!answer_.empty()) task_[store::task::partial_answer] = answer_;
    const auto db = profile_.workspace.lock();
    const auto began = std::chrono::steady_clock::now();
    store::save_record(*db, store::Table::tasks, task_);
    saved_ = std::chrono::steady_clock::now();
    pause_ = std::max<std::chrono::steady_clock::duration>(between_saves, share_of_saves * (saved_ - began));
}

bool Run::is_save_due() const {
    return std::chrono::steady_clock::now() - saved_ >= pause_;
}

void Run::save_soon() {
    if (!is_save_due()) return;
    try {
        save();
    } catch (const Failure&) {
        saved_ = std::chrono::steady_clock::now();
    }
}

}  // namespace providers
