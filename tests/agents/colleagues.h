#pragma once

#include <deque>
#include <gmock/gmock.h>
#include <map>

#include "agents/requests.h"
#include "base/failure.h"
#include "runs/decision.h"
#include "runs/task_execution.h"
#include "runs/test_profile.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "tools/agents/request_folder.h"
#include "tools/agents/request_log.h"
#include "wait_until.h"

// Agents whose answers and tool requests are scripted by the test.
class Colleagues : public testing::Test {
  protected:
    struct Turn {
        std::string answer;
        std::vector<Json> requests = {};  // requests that the agent makes with its tools
    };

    Colleagues() {
        save(store::Table::accounts, {{"id", "a"},
                                      {"method", "claude-code"},
                                      {"provider", "anthropic"},
                                      {"status", "connected"},
                                      {"capabilities", {"chat"}},
                                      {"profile", "own"}});
        for (const char* const id : {"garden", "house"})
            save(store::Table::projects, {{"id", id}, {"name", id}});
        add_agent("ada");
        add_agent("bob");
        chat = store::create_conversation(*test.lock(), "a", "garden", "ada");
    }

    void save(store::Table table, const Json& record) { store::save_record(*test.lock(), table, record); }
    Json load(store::Table table, std::string_view id) {
        const store::Record record = store::load_record(*test.lock(), table, id);
        return record ? *record : Json{};
    }
    void add_agent(const std::string& id, Json more = Json::object()) {
        Json agent{{"id", id},
                   {"name", std::string(1, static_cast<char>(id[0] - 32)) + id.substr(1)},
                   {"accountId", "a"},
                   {"projects", {"garden"}},
                   {"permission", "read-only"},
                   {"autoApprove", true}};
        agent.update(more);
        save(store::Table::agents, agent);
    }
    static Json ask_request(const char* agent, const char* message) {
        return {{"kind", "ask"}, {"agent", agent}, {"agentId", agent}, {"message", message}};
    }

    // Prepares and queues a message from the user. Returns the task's id.
    std::string send_message(const std::string& text) {
        Json task;
        {
            const auto db = test.lock();
            task = runs::prepare(*db, test.profile.folder,
                                 {.conversation = chat,
                                  .account = "a",
                                  .agent = "ada",
                                  .prompt = text,
                                  .starts_if_allowed = true});
        }
        queue.start_next();
        return task["id"];
    }
    std::vector<Json> tasks() {
        std::vector<Json> all;
        for (const store::Record& task : store::load_records(*test.lock(), store::Table::tasks))
            all.push_back(*task);
        return all;
    }
    // Waits until no run is active or queued.
    void wait_until_idle() {
        wait_until(
            [&] {
                const auto db = test.lock();
                return test.active.keys("run:").empty() &&
                       store::find_ids(*db, store::Table::tasks, {.statuses = {"queued", "running"}})
                           .empty() &&
                       ended_runs == started_runs;
            },
            "the end of all runs");
    }
    std::vector<std::string> messages_in(std::string_view conversation) {
        std::vector<std::string> texts;
        const Json loaded = store::load_messages(*test.lock(), conversation);
        for (const Json& message : loaded["messages"])
            texts.push_back(message["text"]);
        return texts;
    }

    providers::Turn run_turn(providers::Run& run) {
        const std::lock_guard lock{mutex};
        std::deque<Turn>& own = turns[std::string{base::text(run.task(), "agentId")}];
        if (own.empty()) throw Failure{"Nothing to say"};
        const Turn turn = own.front();
        if (own.size() > 1) own.pop_front();
        const auto folder = agent_tools::request_folder(test.profile.folder, run.id());
        base::make_private_folder(folder);
        for (const Json& request : turn.requests)
            agent_tools::log_request(folder, request);
        run.add_answer(turn.answer);
        return {turn.answer, nullptr};
    }

    TestProfile test;
    std::string chat;
    std::mutex mutex;
    std::map<std::string, std::deque<Turn>> turns;  // per agent; the last one is repeated
    std::atomic<int> started_runs = 0;
    std::atomic<int> ended_runs = 0;
    runs::ExecutionOptions options{.run_turn = [this](providers::Run& run) { return run_turn(run); },
                                   .open_approvals = {},
                                   .wait_unit = std::chrono::milliseconds{1}};
    runs::Queue queue{test.profile, [this](Json task, store::ActiveWork::Entry work) {
                          ++started_runs;
                          runs::execute_task(test.profile, queue, options, std::move(task), std::move(work));
                          ++ended_runs;
                      }};
};
