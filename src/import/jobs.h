#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/guarded.h"
#include "import/export_reader.h"
#include "store/profile.h"

namespace imports {

struct LocalWork;

// Imports conversations in two steps, one import at a time. First the file is read and its conversations are
// staged; the record of the import says what it contains. Then the user imports all of them or discards them.
// Progress is reported as "quarn:import-progress".
class Jobs {
  public:
    explicit Jobs(const store::Profile& profile) : profile_(profile) {}
    ~Jobs();
    Jobs(const Jobs&) = delete;

    // Returns the id of the import, which continues in the background.
    std::string begin(const Source& source, const std::string& account);
    void cancel(const std::string& id);
    // Returns the report. An empty `project` leaves the chats without one.
    Json finish(const std::string& id, const std::string& project);

    // Runs both steps for the sessions that agent programs have logged on this computer for one folder.
    Json adopt(const LocalWork& work, const std::string& name);

  private:
    struct JobState {
        std::string id;
        std::atomic<bool> is_cancelled = false;
        std::atomic<bool> is_finishing = false;
        std::optional<store::ActiveWork::Entry> entry;
    };
    using Job = std::shared_ptr<JobState>;

    Job start(store::Connection& db, const Json& record);
    Job find(const std::string& id);
    void end(JobState& job);
    void analyze(JobState& job, const Source& source, const Origin& origin, Json record);
    void stage_conversations(JobState& job, const Origin& origin, Json& record,
                             const std::function<void(const Consumer&)>& read);
    void stage_session_logs(JobState& job, const std::string& provider,
                            const std::vector<std::filesystem::path>& logs, Json& record);
    void discard_staged(const std::string& id);
    Json commit(JobState& job, const std::string& project);
    void record_failure(const JobState& job, const std::string& error);

    const store::Profile& profile_;
    std::mutex mutex_;
    Job current_ GUARDED_BY(mutex_);
    std::atomic<bool> is_shutting_down_ = false;  // the next start of the app cleans up an unfinished import
    std::jthread thread_;                         // last, since it uses the members above
};

}  // namespace imports
