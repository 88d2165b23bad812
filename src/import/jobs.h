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

// An import in two steps, one at a time. First the file is looked through and its conversations are laid
// aside; the record of the import says what is in it. Then the person has them brought in, all or none, or
// lets them go. The front end hears "quarn:import-progress".
class Jobs {
  public:
    explicit Jobs(const store::Profile& profile) : profile_(profile) {}
    ~Jobs();
    Jobs(const Jobs&) = delete;

    std::string begin(const Source& source, const std::string& account);  // goes on beside; gives its id
    void cancel(const std::string& id);
    Json finish(const std::string& id, const std::string& project);  // the report; an empty project: none

    // Both steps at once, for what agents have logged on this computer about one folder.
    Json adopt(const LocalWork& work, const std::string& name);

  private:
    struct Running {
        std::string id;
        std::atomic<bool> is_cancelled = false;
        std::atomic<bool> is_finishing = false;
        std::optional<store::ActiveWork::Entry> entry;
    };
    using Job = std::shared_ptr<Running>;

    Job start(store::Connection& db, const Json& record);
    Job find(const std::string& id);
    void end(Running& job);
    void look_through(Running& job, const Source& source, const Origin& origin, Json record);
    void read_into(Running& job, const Origin& origin, Json& record,
                   const std::function<void(const Consumer&)>& read);
    void read_logs(Running& job, const std::string& provider, const std::vector<std::filesystem::path>& logs,
                   Json& record);
    void let_go(const std::string& id);
    Json commit(Running& job, const std::string& project);
    void note_failure(const Running& job, const std::string& error);

    const store::Profile& profile_;
    std::mutex mutex_;
    Job current_ GUARDED_BY(mutex_);
    std::atomic<bool> is_ending_ = false;  // what is under way is left for the next start to clear
    std::jthread thread_;                  // last: it works with what stands above
};

}  // namespace imports
