#include "providers/run.h"

#include "base/failure.h"
#include "store/records.h"
#include "store/task_members.h"

namespace providers {

namespace {

constexpr std::size_t most_activity = 300;
constexpr std::size_t most_log_lines = 200;
constexpr std::chrono::seconds between_saves{2};

}  // namespace

Run::Run(store::Profile& profile, Json task, store::ActiveWork::Entry work)
    : profile_(profile), task_(std::move(task)), id_(base::text(task_, "id")), work_(std::move(work)) {}

Run::~Run() {
    for (const auto& work : later_)
        work();
}

void Run::add_answer(std::string_view piece) {
    answer_ += piece;
    emit({{"delta", piece}});
}

void Run::cut_answer(std::size_t length) {
    task_[store::task::partial_answer] = nullptr;  // the next save knows what is left
    if (answer_.size() <= length) return;
    answer_.resize(length);
    emit({{"partialOutput", answer_}});
}

void Run::add_activity(const std::vector<Json>& entries) {
    if (entries.empty()) return;
    Json& kept = task_["activity"];
    if (!kept.is_array()) kept = Json::array();
    for (const Json& entry : entries) {
        if (kept.size() < most_activity || base::is_text(entry, "kind", "switch")) kept.push_back(entry);
    }
    emit({{"activity", entries}});
}

void Run::add_log(std::string line) {
    Json& kept = task_["logs"];
    if (kept.is_array() && kept.size() < most_log_lines) kept.push_back(std::move(line));
}

void Run::emit(Json payload) const {
    payload["id"] = id_;
    profile_.events("quarn:task-progress", payload);
}

void Run::save() {
    if (!answer_.empty()) task_[store::task::partial_answer] = answer_;
    const auto db = profile_.workspace.lock();
    store::save_record(*db, store::Table::tasks, task_);
    saved_ = std::chrono::steady_clock::now();
}

bool Run::is_save_due() const {
    return std::chrono::steady_clock::now() - saved_ >= between_saves;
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
