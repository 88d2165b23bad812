#include "providers/run.h"

#include <algorithm>

#include "base/failure.h"
#include "base/redact.h"
#include "base/text.h"
#include "programs/program_output.h"
#include "providers/activity.h"
#include "providers/agent_events.h"
#include "store/records.h"
#include "store/task_members.h"

namespace providers {

namespace {

constexpr std::size_t max_log_lines = 200;
constexpr std::size_t max_last_steps = 40;
constexpr std::chrono::seconds min_save_interval{2};
constexpr int save_interval_factor = 50;  // saves take at most 1/50 of the time, since they block others

// Returns the latest step of the call, null if there is none.
Json* find_step(Json& task, std::string_view call) {
    if (call.empty()) return nullptr;
    for (const char* const member : {store::task::last_steps, "activity"}) {
        const auto steps = task.find(member);
        if (steps == task.end() || !steps->is_array()) continue;
        const auto step = std::find_if(steps->rbegin(), steps->rend(), [&](const Json& entry) {
            return base::text_equals(entry, "call", call);
        });
        if (step != steps->rend()) return &*step;
    }
    return nullptr;
}

}  // namespace

Run::Run(store::Profile& profile, Json task, store::ActiveWork::Entry work)
    : profile_(profile), task_(std::move(task)), id_(base::text(task_, "id")), work_(std::move(work)) {}

Run::~Run() {
    for (const auto& work : deferred_)
        work();
}

void Run::defer(std::function<void()> work) {
    deferred_.push_back([work = std::move(work)] {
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

void Run::truncate_answer(std::size_t length) {
    task_[store::task::partial_answer] = nullptr;  // the next save writes what is left
    if (answer_.size() <= length) return;
    answer_.resize(length);
    emit({{"partialOutput", answer_}});
}

void Run::add_activity(const std::vector<Json>& entries) {
    if (entries.empty()) return;
    Json& stored = task_["activity"];
    if (!stored.is_array()) stored = Json::array();
    for (const Json& entry : entries) {
        if (base::text_equals(entry, "kind", "switch")) {
            task_.erase(store::task::last_steps);  // they belong to the previous account
            stored.push_back(entry);
        } else if (stored.size() < max_first_steps) {
            stored.push_back(entry);
        } else {
            Json& last = task_[store::task::last_steps];
            last.push_back(entry);
            if (last.size() > max_last_steps) last.erase(0);
        }
    }
    emit({{"activity", entries}});
}

void Run::add_tool_result(const ToolResult& result) {
    constexpr std::size_t max_bytes = 1500;
    // Credentials are removed from more text than is kept, so that none is cut in two.
    constexpr std::size_t max_searched_bytes = 64 << 10;
    Json* const step = find_step(task_, result.call);
    const bool is_command = step && base::text_equals(*step, "kind", "terminal");
    if (!step || (!is_command && !result.failed)) return;  // such as files that the agent reads
    const std::optional<std::string> of_program = programs::find_program_output(result.text);
    const std::string_view all = base::trim(of_program ? *of_program : result.text);
    if (all.empty() && !result.failed) return;
    const std::string text = base::without_credentials(base::last_bytes(all, max_searched_bytes),
                                                       base::text(task_, "language", "en"));
    (*step)["printed"] = base::valid_utf8(base::last_bytes(text, max_bytes));
    if (result.failed) (*step)["failed"] = true;
    emit({{"printed", {{"call", result.call}, {"text", (*step)["printed"]}, {"failed", result.failed}}}});
}

std::optional<std::string> Run::command_of(std::string_view call) {
    const Json* const step = find_step(task_, call);
    if (!step || !base::text_equals(*step, "kind", "terminal")) return std::nullopt;
    return base::optional_text(*step, "text");
}

void Run::add_log(std::string line) {
    Json& stored = task_["logs"];
    if (stored.is_array() && stored.size() < max_log_lines) stored.push_back(std::move(line));
}

void Run::add_notice(const std::string& line) {
    add_log(line);
    Json& notices = task_["notices"];
    if (!notices.is_array()) notices = Json::array();
    if (notices.size() < max_log_lines) notices.push_back(line);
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
    saved_at_ = std::chrono::steady_clock::now();
    save_interval_ = std::max<std::chrono::steady_clock::duration>(
        min_save_interval, save_interval_factor * (saved_at_ - began));
}

bool Run::is_save_due() const {
    return std::chrono::steady_clock::now() - saved_at_ >= save_interval_;
}

void Run::save_if_due() {
    if (!is_save_due()) return;
    try {
        save();
    } catch (const Failure&) {
        saved_at_ = std::chrono::steady_clock::now();
    }
}

}  // namespace providers
