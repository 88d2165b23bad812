#pragma once

#include <chrono>
#include <stop_token>

#include "store/workspace.h"

namespace store {

// Messages are only ever found through their conversation. So an import writes its messages beforehand, in
// short steps between which everybody else gets the lock, and its last step only adds the conversations.
// Until then its staged rows tell what has to be taken back when it ends early.

// New messages for a conversation that exists wait under this name instead.
std::string waiting_place(std::string_view conversation);

// One such step: a transaction whose messages need no conversation yet. It waits for no disk, because the
// last step does so for all that was written before it.
class ImportStep {
  public:
    explicit ImportStep(Workspace& workspace);
    Connection& operator*() const { return *guard_; }
    // Longer while nobody waits for the workspace: each step costs something of its own.
    bool is_long() const;
    void commit() { savepoint_.release(); }

  private:
    using Clock = std::chrono::steady_clock;
    class LooseRules {
      public:
        explicit LooseRules(Connection& db);
        ~LooseRules();
        LooseRules(const LooseRules&) = delete;

      private:
        Connection& db_;
    };
    Workspace& workspace_;
    Workspace::Guard guard_;
    Clock::time_point begin_;
    LooseRules rules_;
    Savepoint savepoint_;
};

// Fails as long as there is room to take the import back, which needs the log, too. `bytes` are to be
// written.
void refuse_full_disk(const Workspace& workspace, std::size_t bytes);
inline constexpr const char* disk_is_full = "The disk has too little free space for this import";

// Takes back what a job has staged and prepared. The caller holds `workspace.importing()`.
void clear_import_or_later(Workspace& workspace, std::string_view job);  // what fails now is tried again

// Imports that were under way when the program ended, or could not be taken back. They can be large, so the
// start only notes them.
struct AbandonedImports {
    std::vector<std::string> jobs;
};
void note_abandoned_imports(Connection& db);
void clear_abandoned_imports(Workspace& workspace, const std::stop_token& stop = {});  // the same

}  // namespace store
