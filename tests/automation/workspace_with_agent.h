#pragma once

#include "runs/queue.h"
#include "runs/test_profile.h"
#include "store/records.h"

// A workspace with an agent on Claude Code. Its runs start and last until they are stopped.
class WorkspaceWithAgent : public testing::Test {
  protected:
    WorkspaceWithAgent() {
        save_record(store::Table::accounts, {{"id", "claude"},
                                             {"method", "claude-code"},
                                             {"status", "connected"},
                                             {"provider", "anthropic"},
                                             {"capabilities", {"chat"}}});
        add_agent("ada");
    }
    void add_agent(const std::string& name) {
        save_record(store::Table::agents,
                    {{"id", name}, {"name", name}, {"accountId", "claude"}, {"permission", "read-only"}});
    }
    void change_agent(const Json& settings) {
        Json agent = record(store::Table::agents, "ada");
        agent.update(settings);
        save_record(store::Table::agents, agent);
    }
    Json record(store::Table table, const Json& id) {
        const auto stored =
            store::load_record(*test.lock(), table, id.is_string() ? id.get<std::string>() : "");
        return stored ? *stored : Json();
    }
    void save_record(store::Table table, const Json& record) {
        store::save_record(*test.lock(), table, record);
    }
    void remove(store::Table table, std::string_view id) { store::delete_record(*test.lock(), table, id); }

    TestProfile test;
    runs::Queue queue{test.profile, [](const Json&, store::ActiveWork::Entry work) {
                          std::mutex mutex;
                          std::unique_lock lock{mutex};
                          std::condition_variable_any{}.wait(lock, work.stop(), [] { return false; });
                      }};
};
