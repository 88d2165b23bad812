#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/guarded.h"
#include "store/connection.h"

// Lets agents search and read earlier conversations.
namespace history {

struct Scope {
    std::string project;   // "*": all projects; empty: conversations without one
    std::string excluded;  // conversation that asks; omitted from the search
};

struct Conversation {
    Json header;
    Json organization;
};
std::optional<Conversation> find_visible(store::Connection& db, const Scope& scope, std::string_view id);

// Pool of read-only connections, one for each thread of a search.
class ConnectionPool {
  public:
    explicit ConnectionPool(std::filesystem::path file) : file_(std::move(file)) { release(acquire()); }

    template <class Work>
    auto with_one(Work&& work) {
        auto connection = acquire();
        auto result = work(*connection);
        release(std::move(connection));
        return result;
    }

  private:
    std::unique_ptr<store::Connection> acquire();
    void release(std::unique_ptr<store::Connection> connection);

    std::filesystem::path file_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<store::Connection>> idle_ GUARDED_BY(mutex_);
};

// Return the answers of the two tools. `arguments` come from the agent and are not validated.
std::string search(ConnectionPool& connections, const Scope& scope, const Json& arguments);
std::string read_conversation(store::Connection& db, const Scope& scope, const Json& arguments);

double in_seconds(double time);      // some imports wrote milliseconds
std::string day_of(double seconds);  // "2024-01-31"

// Runs the tool server for the history.
void serve(const std::filesystem::path& workspace, const Scope& scope);

}  // namespace history
