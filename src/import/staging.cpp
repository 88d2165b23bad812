#include "import/staging.h"

#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "import/chat_record.h"

namespace imports {

namespace {

constexpr std::size_t most_bytes_under_way = 16 << 20;
constexpr std::size_t most_warned_records = 100;
constexpr std::uint64_t between_tellings = 25;

// Leaves some processors free, so that the window stays responsive.
std::size_t worker_count() {
    return std::clamp<std::size_t>(std::thread::hardware_concurrency() * 5 / 8, 1, 5);
}

}  // namespace

FoundRecord found(Json conversation) {
    std::size_t bytes = 0;
    for (const Json& message : base::array(conversation, "messages"))
        bytes += base::text(message, "content").size();
    const auto kept = std::make_shared<Json>(std::move(conversation));
    return {[kept] { return std::move(*kept); }, bytes};
}

Staging::Staging(store::Workspace& workspace, std::string job, Origin origin,
                 const std::atomic<bool>& cancelled, std::function<void(const Progress&)> tell)
    : workspace_(workspace),
      job_(std::move(job)),
      origin_(std::move(origin)),
      cancelled_(cancelled),
      tell_(std::move(tell)) {
    for (std::size_t i = 0; i < worker_count(); ++i)
        threads_.emplace_back([this] { work(); });
}

Staging::~Staging() {
    {
        const std::lock_guard held{mutex_};
        is_over_ = true;
        waiting_.clear();
    }
    changed_.notify_all();
}

void Staging::check() const {
    if (cancelled_) throw Failure{"Cancelled"};
}

void Staging::take(FoundRecord record) {
    check();
    std::unique_lock held{mutex_};
    changed_.wait(held, [&] { return failure_ || bytes_ < most_bytes_under_way; });
    if (failure_) std::rethrow_exception(failure_);
    bytes_ += record.bytes;
    waiting_.push_back({++taken_, std::move(record)});
    held.unlock();
    changed_.notify_all();
}

void Staging::finish() {
    std::unique_lock held{mutex_};
    changed_.wait(held, [&] { return failure_ || (waiting_.empty() && working_ == 0); });
    if (failure_) std::rethrow_exception(failure_);
}

void Staging::work() {
    std::unique_lock held{mutex_};
    while (true) {
        changed_.wait(held, [&] { return is_over_ || !waiting_.empty(); });
        if (is_over_) return;
        Numbered item = std::move(waiting_.front());
        waiting_.pop_front();
        ++working_;
        held.unlock();
        std::exception_ptr failure;
        try {
            handle(item);
        } catch (...) {
            failure = std::current_exception();
        }
        const std::size_t bytes = item.record.bytes;
        item = {};
        held.lock();
        --working_;
        bytes_ -= bytes;
        if (failure) {
            if (!failure_) failure_ = failure;
            waiting_.clear();
        }
        changed_.notify_all();
    }
}

void Staging::handle(const Numbered& item) {
    check();
    Json record = item.record.read();
    const std::string name = "Record " + std::to_string(item.number);
    store::ImportedConversation conversation;
    try {
        conversation = read_chat_record(origin_.provider, origin_.account, std::move(record));
    } catch (const Failure& failure) {
        warn({Warning::loss, item.number}, {name + " skipped: " + failure.what()});
        return count(false, 0);
    }
    if (origin_.provider == own_exports &&
        account_provider(conversation.provider) != origin_.account_provider)
        throw Failure{"Choose an account matching the provider recorded in this Tavrel export"};
    constexpr std::size_t most_notes = 3;
    std::vector<std::string> losses;
    std::vector<std::string> notes;
    for (const std::string& warning : conversation.warnings) {
        if (warning.starts_with("Skipped session ")) {
            losses.push_back(warning);
        } else if (notes.size() < most_notes) {
            notes.push_back(name + ": " + warning);
        }
    }
    warn({Warning::loss, item.number}, std::move(losses));
    warn({Warning::note, item.number}, std::move(notes));
    const std::size_t messages = conversation.messages.size();
    stage(item.number, std::move(conversation));
    count(true, messages);
}

void Staging::stage(std::uint64_t number, store::ImportedConversation conversation) {
    Known& known = known_[base::quick_hash(conversation.id) % known_.size()];
    const std::lock_guard held{known.mutex};
    std::uint64_t& last = known.numbers[conversation.id];
    if (last > number) return;
    last = number;
    stage_conversation(workspace_, job_, std::move(conversation));
}

void Staging::warn(Warning warning, std::vector<std::string> lines) {
    if (lines.empty()) return;
    const std::lock_guard held{mutex_};
    warnings_[warning] = std::move(lines);
    if (warnings_.size() > most_warned_records) warnings_.erase(std::prev(warnings_.end()));
}

void Staging::count(bool is_read, std::size_t messages) {
    Progress now;
    {
        const std::lock_guard held{mutex_};
        ++(is_read ? progress_.count : progress_.skipped);
        progress_.messages += messages;
        now = progress_;
    }
    if ((now.count + now.skipped) % between_tellings != 0) return;
    const std::lock_guard alone{telling_};
    tell_(now);
}

Progress Staging::progress() {
    const std::lock_guard held{mutex_};
    return progress_;
}

std::vector<std::string> Staging::warnings() {
    const std::lock_guard held{mutex_};
    std::vector<std::string> all;
    for (const auto& [warning, lines] : warnings_) {
        if (all.size() >= most_warned_records) break;
        all.insert(all.end(), lines.begin(), lines.end());
    }
    return all;
}

}  // namespace imports
