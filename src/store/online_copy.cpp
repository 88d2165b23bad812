#include "store/online_copy.h"

#include <chrono>
#include <thread>

#include "base/failure.h"

namespace store {

namespace {

// Without a transaction that holds its view, the copy would begin anew at every write of somebody else.
class View {
  public:
    explicit View(Connection& db) : db_(db) {
        db_.run("BEGIN");
        db_.run("SELECT count(*) FROM main.sqlite_schema");
    }
    ~View() { sqlite3_exec(db_.handle(), "ROLLBACK", nullptr, nullptr, nullptr); }
    View(const View&) = delete;

  private:
    Connection& db_;
};

}  // namespace

void copy_contents(Connection& from, Connection& to, const std::function<void()>& before_step) {
    constexpr int pages = 256;
    constexpr auto pause = std::chrono::milliseconds{1};
    const View view{from};
    // Its end without the last step takes everything back.
    const std::unique_ptr<sqlite3_backup, int (*)(sqlite3_backup*)> copy{
        sqlite3_backup_init(to.handle(), "main", from.handle(), "main"), &sqlite3_backup_finish};
    if (!copy) throw Failure{database_failure};
    while (true) {
        before_step();
        const int result = sqlite3_backup_step(copy.get(), pages);
        if (result == SQLITE_DONE) return;
        if (result != SQLITE_OK && result != SQLITE_BUSY && result != SQLITE_LOCKED)
            throw Failure{database_failure};
        std::this_thread::sleep_for(pause);
    }
}

}  // namespace store
