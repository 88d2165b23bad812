#include "store/tasks.h"

#include <algorithm>
#include <array>

#include "base/failure.h"
#include "base/ids.h"
#include "base/parallel.h"
#include "store/quick_record.h"
#include "store/records.h"
#include "store/task_members.h"

namespace store {

namespace {

constexpr std::array<std::string_view, 11> omitted_members = {task::messages,
                                                              task::earlier_messages,
                                                              task::earlier_parts,
                                                              task::skill_packages,
                                                              task::account,
                                                              "projectContext",
                                                              "environmentBindings",
                                                              "connectionBindings",
                                                              "logs",
                                                              "diff",
                                                              task::received_context};

struct TaskList {
    std::shared_ptr<const RowList<CachedTask>> tasks = std::make_shared<const RowList<CachedTask>>();
    std::uint64_t version = 0;
    std::string epoch = base::new_uuid();
    std::uint64_t generation = 0;
    bool changed = false;  // since this generation was sent
};

void mark_as_summary(Json& task, bool has_diff) {
    task["logs"] = Json::array();
    task["hasDiff"] = has_diff;
    task["trimmed"] = true;
}

// Leaves out members before the JSON tree is built, since they are most of a task.
Json open_summary(std::string_view sealed) {
    const QuickRecord task{sealed};
    if (task.text("status") == "waiting-approval") return open_payload(sealed);
    Json summary = task.without(omitted_members);
    mark_as_summary(summary, !task.text("diff").empty());
    return summary;
}

void open_summary(CachedTask& task, std::string_view sealed) {
    Json summary = open_summary(sealed);
    task.summary_bytes = estimate_memory(summary);
    task.summary = std::make_shared<const Json>(std::move(summary));
}

// Opens payloads in parallel, in batches that limit the memory used.
class BatchOpener {
  public:
    void add(CachedTask& task, std::string_view sealed) {
        pending_.emplace_back(&task, sealed);
        bytes_ += sealed.size();
        if (bytes_ > max_bytes) finish();
    }
    void finish() {
        base::in_parallel(pending_.size(), [&](std::size_t i) {
            try {
                open_summary(*pending_[i].first, pending_[i].second);
            } catch (const Failure&) {
                pending_[i].first->is_readable = false;
            }
        });
        pending_.clear();
        bytes_ = 0;
    }

  private:
    static constexpr std::size_t max_bytes = 32 << 20;
    std::vector<std::pair<CachedTask*, std::string>> pending_;
    std::size_t bytes_ = 0;
};

RowList<CachedTask> read_rows(Connection& db, const TaskList& list, std::int64_t first, std::int64_t last) {
    RowList<CachedTask> tasks;
    BatchOpener opener;
    auto known = std::lower_bound(list.tasks->begin(), list.tasks->end(), first,
                                  [](const auto& task, std::int64_t row) { return task->row < row; });
    Rows rows = db.query("SELECT rowid,id,payload FROM tasks WHERE rowid BETWEEN ?1 AND ?2 ORDER BY rowid",
                         first, last);
    while (rows.next()) {
        const std::int64_t row = rows.integer(0);
        const std::uint64_t digest = payload_digest(rows.text(2));
        while (known != list.tasks->end() && (*known)->row < row)
            ++known;
        if (known != list.tasks->end() && (*known)->row == row && (*known)->digest == digest) {
            tasks.push_back(*known);
            continue;
        }
        const auto task = std::make_shared<CachedTask>(CachedTask{
            .row = row, .id = rows.text_copy(1), .digest = digest, .generation = list.generation + 1});
        opener.add(*task, rows.text(2));
        tasks.push_back(task);
    }
    opener.finish();
    std::erase_if(tasks, [](const auto& task) { return !task->is_readable; });
    return tasks;
}

TaskList& current_tasks(Connection& db) {
    auto& list = db.cached<TaskList>();
    const std::uint64_t version = db.version("tasks");
    if (list.version == version) return list;
    const ChangedRows changed = list.version ? db.rows_written_since("tasks", list.version) : std::nullopt;
    auto tasks = update_row_list(list.tasks, changed, [&](std::int64_t first, std::int64_t last) {
        return read_rows(db, list, first, last);
    });
    list.changed = list.changed || *tasks != *list.tasks;
    list.tasks = std::move(tasks);
    list.version = version;
    return list;
}

// Returns the summaries of these tasks. Creates those again that were dropped.
std::vector<Record> summaries_of(Connection& db, const RowList<CachedTask>& tasks) {
    std::vector<Record> summaries;
    std::vector<std::pair<std::size_t, std::unique_ptr<CachedTask>>> reopened;
    BatchOpener opener;
    for (const auto& task : tasks) {
        summaries.push_back(task->summary);
        if (task->summary) continue;
        Rows rows = db.query("SELECT payload FROM tasks WHERE rowid=?1", task->row);
        if (!rows.next()) throw Failure{database_failure};
        reopened.emplace_back(summaries.size() - 1, std::make_unique<CachedTask>(*task));
        opener.add(*reopened.back().second, rows.text(0));
    }
    opener.finish();
    for (const auto& [index, task] : reopened)
        summaries[index] = task->summary;
    return summaries;
}

// Drops the oldest summaries if they take too much memory.
void drop_oldest_summaries(TaskList& list) {
    constexpr std::size_t max_bytes = 16 << 20;
    std::size_t bytes = 0;
    for (const auto& task : *list.tasks)
        bytes += task->summary ? task->summary_bytes : 0;
    if (bytes <= max_bytes) return;
    RowList<CachedTask> tasks = *list.tasks;
    for (auto task = tasks.begin(); task != tasks.end() && bytes > max_bytes; ++task) {
        if (!(*task)->summary) continue;
        bytes -= (*task)->summary_bytes;
        CachedTask bare = **task;
        bare.summary = nullptr;
        *task = std::make_shared<const CachedTask>(std::move(bare));
    }
    list.tasks = std::make_shared<const RowList<CachedTask>>(std::move(tasks));
}

}  // namespace

Json summarize_task(Json task) {
    if (!task.is_object() || base::text_equals(task, "status", "waiting-approval")) return task;
    const bool has_diff = !base::text(task, "diff").empty();
    for (const std::string_view name : omitted_members)
        task.erase(std::string{name});
    mark_as_summary(task, has_diff);
    return task;
}

TaskChanges task_changes(Connection& db, const std::optional<TaskCursor>& cursor) {
    TaskList& list = current_tasks(db);
    if (list.changed) ++list.generation;
    list.changed = false;

    TaskChanges changes{.epoch = list.epoch, .generation = list.generation, .all = list.tasks};
    changes.since_cursor = cursor && cursor->epoch == list.epoch && cursor->generation <= list.generation;
    if (changes.since_cursor && cursor->generation == list.generation) return changes;
    RowList<CachedTask> changed;
    for (const auto& task : *list.tasks) {
        if (!changes.since_cursor || task->generation > cursor->generation) changed.push_back(task);
    }
    changes.summaries = summaries_of(db, changed);
    drop_oldest_summaries(list);
    return changes;
}

const Json& chat_of(const Json& task) {
    const Json& origin = base::member(task, "originConversation");
    return origin.is_string() ? origin : base::member(task, "conversationId");
}

Json read_heading(const QuickRecord& task) {
    Json heading;
    for (const char* const member :
         {"originConversation", "conversationId", "chatPrompt", "prompt", "askedBy", "answeredBy"})
        heading[member] = task.value(member);
    return heading;
}

Record load_parent_run(Connection& db, const Json& task) {
    for (const char* const work : {"teamRunId", "workflowRunId"})
        if (const std::string_view id = base::text(task, work); !id.empty())
            return load_record_strict(db, Table::settings, id);
    return nullptr;
}

}  // namespace store
