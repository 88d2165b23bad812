#include "import/staging.h"

#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "import/chat_record.h"

namespace imports {

namespace {

constexpr std::size_t max_pending_bytes = 16 << 20;
constexpr std::size_t max_warned_records = 100;
constexpr std::uint64_t progress_interval = 25;

// Leaves some processors free, so that the window stays responsive.
std::size_t worker_count() {
    return std::clamp<std::size_t>(std::thread::hardware_concurrency() * 5 / 8, 1, 5);
}

}  // namespace

LazyRecord make_record(Json conversation) {
    std::size_t bytes = 0;
    for (const Json& message : base::array(conversation, "messages"))
        bytes += base::text(message, "content").size();
    const auto shared = std::make_shared<Json>(std::move(conversation));
    return {[shared] { return std::move(*shared); }, bytes};
}

Staging::Staging(store::Workspace& workspace, std::string job, Origin origin,
                 const std::atomic<bool>& cancelled, std::function<void(const Progress&)> on_progress)
    : workspace_(workspace),
      job_(std::move(job)),
      origin_(std::move(origin)),
      cancelled_(cancelled),
      on_progress_(std::move(on_progress)) {
    for (std::size_t i = 0; i < worker_count(); ++i)
        threads_.emplace_back([this] { work(); });
}

Staging::~Staging() {
    {
        const std::lock_guard lock{mutex_};
        is_stopping_ = true;
        queue_.clear();
    }
    changed_.notify_all();
}

void Staging::check_canceled() const {
    if (cancelled_) throw Failure{"Cancelled"};
}

void Staging::add(LazyRecord record) {
    check_canceled();
    std::unique_lock lock{mutex_};
    changed_.wait(lock, [&] { return failure_ || bytes_ < max_pending_bytes; });
    if (failure_) std::rethrow_exception(failure_);
    bytes_ += record.bytes;
    queue_.push_back({++record_count_, std::move(record)});
    lock.unlock();
    changed_.notify_all();
}

void Staging::finish() {
    std::unique_lock lock{mutex_};
    changed_.wait(lock, [&] { return failure_ || (queue_.empty() && working_ == 0); });
    if (failure_) std::rethrow_exception(failure_);
}

void Staging::work() {
    std::unique_lock lock{mutex_};
    while (true) {
        changed_.wait(lock, [&] { return is_stopping_ || !queue_.empty(); });
        if (is_stopping_) return;
        NumberedRecord item = std::move(queue_.front());
        queue_.pop_front();
        ++working_;
        lock.unlock();
        std::exception_ptr failure;
        try {
            handle(item);
        } catch (...) {
            failure = std::current_exception();
        }
        const std::size_t bytes = item.record.bytes;
        item = {};
        lock.lock();
        --working_;
        bytes_ -= bytes;
        if (failure) {
            if (!failure_) failure_ = failure;
            queue_.clear();
        }
        changed_.notify_all();
    }
}

void Staging::handle(const NumberedRecord& item) {
    check_canceled();
    Json record = item.record.parse();
    const std::string name = "Record " + std::to_string(item.number);
    store::ImportedConversation conversation;
    try {
        conversation = read_chat_record(origin_.provider, origin_.account, std::move(record));
    } catch (const Failure& failure) {
        add_warning({Warning::loss, item.number}, {name + " skipped: " + failure.what()});
        return count_record(false, 0);
    }
    if (origin_.provider == tavrel_source &&
        account_provider(conversation.provider) != origin_.account_provider)
        throw Failure{"Choose an account matching the provider recorded in this Tavrel export"};
    constexpr std::size_t max_notes = 3;
    std::vector<std::string> losses;
    std::vector<std::string> notes;
    for (const std::string& warning : conversation.warnings) {
        if (warning.starts_with("Skipped session ")) {
            losses.push_back(warning);
        } else if (notes.size() < max_notes) {
            notes.push_back(name + ": " + warning);
        }
    }
    add_warning({Warning::loss, item.number}, std::move(losses));
    add_warning({Warning::note, item.number}, std::move(notes));
    const std::size_t messages = conversation.messages.size();
    stage(item.number, std::move(conversation));
    count_record(true, messages);
}

void Staging::stage(std::uint64_t number, store::ImportedConversation conversation) {
    StagedIds& staged_ids = staged_ids_[base::quick_hash(conversation.id) % staged_ids_.size()];
    const std::lock_guard lock{staged_ids.mutex};
    std::uint64_t& last = staged_ids.numbers[conversation.id];
    if (last > number) return;
    last = number;
    stage_conversation(workspace_, job_, std::move(conversation));
}

void Staging::add_warning(Warning warning, std::vector<std::string> lines) {
    if (lines.empty()) return;
    const std::lock_guard lock{mutex_};
    warnings_[warning] = std::move(lines);
    if (warnings_.size() > max_warned_records) warnings_.erase(std::prev(warnings_.end()));
}

void Staging::count_record(bool is_read, std::size_t messages) {
    Progress now;
    {
        const std::lock_guard lock{mutex_};
        ++(is_read ? progress_.count : progress_.skipped);
        progress_.messages += messages;
        now = progress_;
    }
    if ((now.count + now.skipped) % progress_interval != 0) return;
    const std::lock_guard progress_lock{progress_mutex_};
    on_progress_(now);
}

Progress Staging::progress() {
    const std::lock_guard lock{mutex_};
    return progress_;
}

std::vector<std::string> Staging::warnings() {
    const std::lock_guard lock{mutex_};
    std::vector<std::string> all;
    for (const auto& [warning, lines] : warnings_) {
        if (all.size() >= max_warned_records) break;
        all.insert(all.end(), lines.begin(), lines.end());
    }
    return all;
}

}  // namespace imports
