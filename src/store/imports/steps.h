#pragma once

#include <chrono>
#include <stop_token>

#include "store/workspace.h"

namespace store {

// An import writes its messages in short steps, between which others get the lock. Messages can only be found
// through their conversation, so they stay invisible until the last step adds the conversations. Until then,
// the rows in `staged` tell what to remove if the import is canceled.

// Returns the temporary conversation id of new messages for an existing conversation.
std::string temporary_conversation_id(std::string_view conversation);

// One step of an import: a transaction in which messages need no conversation yet. It doesn't wait for the
// disk, since the last step syncs everything written before.
class ImportStep {
  public:
    explicit ImportStep(Workspace& workspace);
    Connection& operator*() const { return *guard_; }
    // Whether the step has used up its time. It may take longer while nobody waits for the workspace, since
    // each step has a fixed cost.
    bool is_time_up() const;
    void commit() { savepoint_.release(); }

  private:
    using Clock = std::chrono::steady_clock;
    class RelaxedChecks {
      public:
        explicit RelaxedChecks(Connection& db);
        ~RelaxedChecks();
        RelaxedChecks(const RelaxedChecks&) = delete;

      private:
        Connection& db_;
    };
    Workspace& workspace_;
    Workspace::Guard guard_;
    Clock::time_point begin_;
    RelaxedChecks relaxed_checks_;
    Savepoint savepoint_;
};

// Fails unless the disk has room for `bytes` and for removing the import again, which also uses the log.
void require_import_space(const Workspace& workspace, std::size_t bytes);
inline constexpr const char* disk_full_failure = "The disk has too little free space for this import";

// Removes everything that a job has staged and prepared. The caller holds `workspace.import_mutex()`.
void clear_import_or_retry_later(Workspace& workspace, std::string_view job);  // on failure, retried later

// Imports that were interrupted by the end of the program or could not be removed. They can be large, so a
// start only lists them.
struct AbandonedImports {
    std::vector<std::string> jobs;
};
void collect_abandoned_imports(Connection& db);
void clear_abandoned_imports(Workspace& workspace, const std::stop_token& stop = {});  // removes them

}  // namespace store
