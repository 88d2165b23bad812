#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/guarded.h"
#include "store/connection.h"

// Earlier conversations, as agents may search and read them.
namespace history {

struct Scope {
    std::string project;   // "*": all of them; empty: conversations without a project
    std::string excluded;  // the conversation that asks: no search finds it
};

struct Conversation {
    Json header;
    Json organization;
};
std::optional<Conversation> find_visible(store::Connection& db, const Scope& scope, std::string_view id);

// Connections that only read, one for each thread of a search.
class Connections {
  public:
    explicit Connections(std::filesystem::path file) : file_(std::move(file)) { give_back(take()); }

    template <class Work>
    auto with_one(Work&& work) {
        auto connection = take();
        auto result = work(*connection);
        give_back(std::move(connection));
        return result;
    }

  private:
    std::unique_ptr<store::Connection> take();
    void give_back(std::unique_ptr<store::Connection> connection);

    std::filesystem::path file_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<store::Connection>> idle_ GUARDED_BY(mutex_);
};

// The answers of both tools. `arguments` are as the agent sent them.
std::string search(Connections& connections, const Scope& scope, const Json& arguments);
std::string read_conversation(store::Connection& db, const Scope& scope, const Json& arguments);

double in_seconds(double time);      // some imports wrote milliseconds
std::string day_of(double seconds);  // "2024-01-31"

// The tool server.
void serve(const std::filesystem::path& workspace, const Scope& scope);

}  // namespace history
