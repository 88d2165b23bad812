#include "store/chats/search_indexer.h"

#include <chrono>

#include "base/failure.h"
#include "platform/low_priority.h"
#include "store/chats/saved_search_index.h"
#include "store/chats/searchable_texts.h"
#include "store/disk_space.h"

namespace store {

namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
// Time limit of a step. The lock is held slightly longer, since SQLite writes the words at the end of the
// step.
constexpr auto max_step_time = std::chrono::milliseconds{2};

std::uintmax_t size_of(const fs::path& file) {
    std::error_code missing;
    const std::uintmax_t size = fs::file_size(file, missing);
    return missing ? 0 : size;
}

// A smaller workspace is indexed within a second or two.
bool is_large_enough_to_save(const fs::path& workspace) {
    return size_of(workspace) >= 16 << 20 && has_disk_space(workspace, size_of(workspace));
}

// Words of deleted texts must leave the file within a week.
bool is_old(const fs::path& file) {
    std::error_code missing;
    const fs::file_time_type time = fs::last_write_time(file, missing);
    return missing || fs::file_time_type::clock::now() - time > std::chrono::days{7};
}

}  // namespace

SearchIndexer::SearchIndexer(Workspace& workspace) : workspace_(workspace) {
    workspace.lock()->wake_indexer =
        background_.on_demand([this](const std::stop_token& stop) { work(stop); });
}

void SearchIndexer::work(const std::stop_token& stop) {
    try {
        const auto reader = open_read_only(workspace_.file());
        while (index_next(stop, *reader)) {
        }
        while (!stop.stop_requested() && merge_index_segments(*workspace_.lock())) {
        }
        if (!stop.stop_requested() && std::exchange(is_outdated_, false))
            platform::run_at_low_priority([&] { return save(stop); });
    } catch (const Failure&) {
        mark_failed();
    }
}

// Returns false if the index could not be saved. Then everything is indexed in short steps.
bool SearchIndexer::save(const std::stop_token& stop) {
    if (!is_large_enough_to_save(workspace_.file())) {
        std::error_code ignored;
        fs::remove(saved_index_file(workspace_.file()), ignored);
        return false;
    }
    try {
        save_search_index(workspace_, stop);
        return !stop.stop_requested();
    } catch (const std::exception&) {
        return false;  // usually a full disk, or a deletion meanwhile
    }
}

void SearchIndexer::load_or_build(const std::stop_token& stop, Connection& reader) {
    if (!workspace_.is_first_process()) return;  // the first process maintains the file
    const fs::path saved = saved_index_file(workspace_.file());
    try {
        if (is_saved_index_intact(saved, stop) && load_saved(saved, stop, reader)) return;
        // Tries once more after a deletion: indexing in short steps takes four times as long.
        bool is_saved = false;
        for (int tries = 0; tries < 2 && !is_saved && !stop.stop_requested(); ++tries)
            is_saved = save(stop);
        if (is_saved) load_saved(saved, stop, reader);
    } catch (const Failure&) {
        // Rebuilds the index from the tables.
        const auto db = workspace_.lock();
        index_all_later(*db);
        db->cached<IndexingState>().has_begun = true;
    }
}

// Loads the saved index and compares it with the tables. Returns false if so much is missing that the file
// should be rebuilt first.
bool SearchIndexer::load_saved(const fs::path& saved, const std::stop_token& stop, Connection& reader) {
    std::uint64_t number = 0;
    {
        const auto db = workspace_.lock();
        load_saved_index(*db, saved);
        number = db->cached<IndexingState>().number;
    }
    IndexComparison compared = compare_saved_index(reader, saved, stop);
    if (stop.stop_requested()) return true;
    const bool is_enough = compared.different <= compared.same / 2;
    is_outdated_ = compared.different > compared.same / 32 || (compared.has_stale && is_old(saved));
    for (auto entry = compared.stale.begin(); entry != compared.stale.end();) {
        const auto db = workspace_.lock();
        if (db->cached<IndexingState>().number != number) return true;  // a restore replaced the contents
        const auto end = Clock::now() + max_step_time;
        Savepoint savepoint{*db, "forget_step", Savepoint::memory};
        do
            remove_index_entry(*db, *entry++);
        while (entry != compared.stale.end() && Clock::now() < end);
        savepoint.release();
    }
    const auto db = workspace_.lock();
    if (db->cached<IndexingState>().number == number) apply_index_comparison(*db, std::move(compared));
    return is_enough;
}

void SearchIndexer::mark_failed() {
    try {
        workspace_.lock()->cached<IndexingState>().has_stopped = true;
    } catch (const Failure&) {
        // The workspace can't be locked, so nobody can search it either.
    }
}

bool SearchIndexer::index_next(const std::stop_token& stop, Connection& reader) {
    IndexPart part;
    std::uint64_t number = 0;
    bool has_begun = true;
    {
        auto db = workspace_.lock();
        IndexingState& work = db->cached<IndexingState>();
        if (work.parts.empty()) return false;
        part = work.parts.front();
        number = work.number;
        has_begun = std::exchange(work.has_begun, true);
    }
    if (!has_begun) {
        load_or_build(stop, reader);
        return !stop.stop_requested();
    }
    const SearchableTexts found = read_texts(reader, part);
    for (std::size_t next = 0; next < found.texts.size();) {
        if (stop.stop_requested()) return false;
        auto db = workspace_.lock();
        if (db->cached<IndexingState>().number != number) return true;  // a restore replaced the contents
        const auto end = Clock::now() + max_step_time;
        Savepoint savepoint{*db, "index_step", Savepoint::memory};
        do {
            const SearchableText& text = found.texts[next++];
            if (still_exists(*db, text)) index(*db, text);
        } while (next < found.texts.size() && Clock::now() < end);
        savepoint.release();
    }
    auto db = workspace_.lock();
    IndexingState& work = db->cached<IndexingState>();
    if (work.number != number) return true;
    work.has_stopped = false;
    work.is_incomplete |= !found.unreadable.empty();
    for (const UnreadableRow& row : found.unreadable)
        mark_unreadable(*db, row);
    if (found.is_end) {
        work.parts.pop_front();
    } else {
        work.parts.front().before = found.last_row;
    }
    return !stop.stop_requested();
}

}  // namespace store
