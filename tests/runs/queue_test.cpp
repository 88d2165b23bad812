#include "runs/queue.h"

#include <gmock/gmock.h>

#include "base/time.h"
#include "runs/decision.h"
#include "runs/test_profile.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "wait_until.h"

using namespace runs;
using store::Table;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

// A queue whose runs last until finish() or until they are stopped.
class Queues : public testing::Test {
  protected:
    void add(Json task) {
        task.emplace("status", "queued");
        task.emplace("createdAt", 100);
        task.emplace("logs", Json::array());
        const auto db = test.lock();
        store::save_record(*db, Table::tasks, task);
    }
    std::string status(std::string_view id) {
        const auto db = test.lock();
        return std::string{base::text(*store::load_record(*db, Table::tasks, id), "status")};
    }
    std::vector<std::string> running() { return test.active.keys("run:"); }
    void finish(const std::string& id) {
        add({{"id", id}, {"status", "completed"}});
        test.active.stop(run_key(id), "done");
        wait_until([&] { return !test.active.contains(run_key(id)); }, "the end of the run");
    }

    TestProfile test;
    Queue queue{test.profile, [this](const Json&, store::ActiveWork::Entry work) {
                    std::mutex mutex;
                    std::unique_lock lock{mutex};
                    std::condition_variable_any{}.wait(lock, work.stop(), [] { return false; });
                }};
};

TEST_F(Queues, RunSixTasksAtOnceOldestFirst) {
    for (int i = 0; i < 8; ++i)
        add({{"id", std::to_string(i)}, {"createdAt", 100 - i}});
    queue.start_next();
    EXPECT_THAT(running(), ElementsAre("2", "3", "4", "5", "6", "7"));
    finish("5");
    queue.start_next();
    EXPECT_THAT(running(), ElementsAre("1", "2", "3", "4", "6", "7"));
}

TEST_F(Queues, RunOneTaskPerAgentConversationAndWorkFolder) {
    add({{"id", "a"}, {"agentId", "ada"}, {"conversationId", "1"}});
    add({{"id", "b"}, {"agentId", "ben"}, {"conversationId", "1"}});  // blocks its agent while it waits
    add({{"id", "c"}, {"agentId", "ben"}, {"conversationId", "2"}});
    add({{"id", "d"}, {"executionMode", "work"}, {"workingFolderCanonical", "/x"}});
    add({{"id", "e"}, {"executionMode", "work"}, {"workingFolderCanonical", "/x"}});
    add({{"id", "f"}, {"executionMode", "chat"}, {"workingFolderCanonical", "/x"}});
    queue.start_next();
    EXPECT_THAT(running(), ElementsAre("a", "d", "f"));
}

TEST_F(Queues, KeepTheOrderOfMessagesAndPreemptSummaries) {
    add({{"id", "photo"}, {"status", "preparing-attachments"}, {"conversationId", "1"}});
    add({{"id", "text"}, {"conversationId", "1"}});
    add({{"id", "summary"}, {"memorySummary", "2"}, {"conversationId", "2"}});
    queue.start_next();
    EXPECT_THAT(running(), ElementsAre("summary"));
    add({{"id", "next summary"}, {"memorySummary", "2"}, {"conversationId", "2"}, {"createdAt", 50}});
    add({{"id", "message"}, {"conversationId", "2"}});
    queue.start_next();
    wait_until([&] { return running() == std::vector<std::string>{"message"}; }, "the summary's end");

    add({{"id", "first"}, {"conversationId", "3"}});
    add({{"id", "second"}, {"conversationId", "3"}, {"createdAt", 50}});  // after the clock was set back
    queue.start_next();
    EXPECT_THAT(running(), ElementsAre("first", "message"));
}

TEST_F(Queues, WaitForDependencies) {
    add({{"id", "done"}, {"status", "completed"}});
    add({{"id", "stopped"}, {"status", "cancelled"}});
    add({{"id", "first"}, {"agentId", "ada"}});
    add({{"id", "second"}, {"agentId", "ada"}, {"dependsOn", {"first"}}});  // created in the same second
    add({{"id", "third"},
         {"agentId", "ada"},
         {"dependsOn", {"second"}},
         {"createdAt", 50}});  // after the clock was set back
    add({{"id", "ready"}, {"dependsOn", {"done"}}});
    add({{"id", "blocked"}, {"agentId", "ben"}, {"dependsOn", {"done", "stopped"}}});
    add({{"id", "orphan"}, {"agentId", "cyd"}, {"dependsOn", {"removed"}}});
    add({{"id", "after"}, {"agentId", "ben"}});
    add({{"id", "after-orphan"}, {"agentId", "cyd"}});
    queue.start_next();
    EXPECT_THAT(running(), UnorderedElementsAre("first", "ready", "after", "after-orphan"));
    EXPECT_EQ(status("blocked"), "blocked");
    EXPECT_THAT(test.events(), ElementsAre(Json{{"id", "blocked"}, {"status", "blocked"}}));
    EXPECT_EQ(status("orphan"), "queued");
}

TEST_F(Queues, WaitForTheLastPartOfAnAnswer) {
    const auto part = [&](const char* id, const char* status, const char* said, Json more = Json::object()) {
        more.update({{"id", id},
                     {"status", status},
                     {"output", said},
                     {"prompt", "Sort the mail"},
                     {"agentId", "ada"},
                     {"conversationId", "chat"}});
        add(more);
    };
    part("half", "completed", "Half.\n[[tavrel:continue]]");
    store::save_record(*test.lock(), store::Table::settings, {{"id", "next-part:half"}});
    add({{"id", "after"}, {"agentId", "ada"}, {"dependsOn", {"half"}}});
    queue.start_next();
    EXPECT_EQ(status("after"), "queued") << "the next part is being prepared";

    store::delete_record(*test.lock(), store::Table::settings, "next-part:half");
    add({{"id", "meanwhile"}, {"status", "completed"}, {"prompt", "Hello"}, {"conversationId", "chat"}});
    part("rest", "queued", "", {{"continued", true}});
    queue.start_next();
    EXPECT_THAT(running(), ElementsAre("rest"))
        << "the next part uses the agent for which the other task waits";
    test.active.stop(run_key("rest"), "done");
    wait_until([&] { return running().empty(); }, "the end of the run");
    part("rest", "completed", "The rest.", {{"continued", true}});
    part("next message", "failed", "");
    queue.start_next();
    EXPECT_EQ(status("after"), "running");
}

TEST_F(Queues, WaitForAWholeTeamButForASingleWorkflowStep) {
    const auto work_is = [&](const char* status) {
        store::save_record(*test.lock(), store::Table::settings, {{"id", "work"}, {"status", status}});
    };
    const auto turn = [&](const char* stage, const char* status) {
        add({{"id", stage},
             {"status", status},
             {"agentId", "ada"},
             {"teamStage", stage},
             {"teamRunId", "work"},
             {"createdAt", 200}});
    };
    work_is("running");
    turn("planning", "completed");
    turn("worker", "failed");
    turn("review", "queued");
    add({{"id", "after"}, {"agentId", "ada"}, {"dependsOn", {"planning", "worker"}}});
    add({{"id", "step"}, {"status", "completed"}, {"workflowRunId", "work"}});
    add({{"id", "after step"}, {"agentId", "ben"}, {"dependsOn", {"step"}}});
    queue.start_next();
    EXPECT_THAT(running(), UnorderedElementsAre("after step", "review"));
    finish("review");
    queue.start_next();
    EXPECT_EQ(status("after"), "queued");
    work_is("completed");
    queue.start_next();
    EXPECT_EQ(status("after"), "running");
}

TEST_F(Queues, ReportTheirErrors) {
    add({{"id", "a"}, {"logs", "none"}, {"agentId", "ada"}});
    add({{"id", "b"}, {"agentId", "ben"}});
    queue.start_next();
    EXPECT_THAT(running(), ElementsAre("b"));
    EXPECT_THAT(test.events(), ElementsAre(Json{{"status", "queue-error"}, {"error", "Invalid task log"}}));
}

TEST_F(Queues, StartARequestOnceItIsApproved) {
    add({{"id", "a"}, {"status", "waiting-approval"}, {"requestMessages", Json::array()}});
    add({{"id", "old"}, {"status", "waiting-approval"}});
    EXPECT_EQ(decide(test.profile, queue, "a", true)["status"], "queued");
    EXPECT_THAT(running(), ElementsAre("a"));
    const auto error_of = [&](const char* id, bool approve) {
        return failure_of([&] { decide(test.profile, queue, id, approve); });
    };
    EXPECT_EQ(error_of("a", false), "Task has already been decided");
    EXPECT_EQ(error_of("none", true), "Task not found");
    EXPECT_EQ(error_of("old", true),
              "This older request has no frozen context preview. Request a retry with new approval.");
    EXPECT_EQ(decide(test.profile, queue, "old", false)["status"], "rejected");
}

TEST_F(Queues, StartWithoutApprovalIfTheRightsAllowIt) {
    {
        const auto db = test.lock();
        store::save_record(*db, Table::agents, {{"id", "full"}, {"permission", "full"}});
        store::save_record(*db, Table::agents,
                           {{"id", "auto"}, {"permission", "ask"}, {"autoApprove", true}});
        store::save_record(*db, Table::agents,
                           {{"id", "asks"}, {"permission", "ask"}, {"autoApprove", "yes"}});
    }
    const std::pair<Json, const char*> cases[] = {
        {{{"agentId", "full"}}, "queued"},
        {{{"agentId", "auto"}}, "queued"},
        {{{"agentId", "asks"}}, "waiting-approval"},
        {{{"agentId", "gone"}}, "waiting-approval"},
        {{{"executionMode", "chat"}}, "queued"},
        {{{"executionMode", "chat"}, {"askDepth", 1}}, "waiting-approval"},
        {{{"executionMode", "chat"}, {"askedBy", "ada"}}, "waiting-approval"},
        {{{"executionMode", "work"}}, "waiting-approval"},
    };
    int number = 0;
    for (const auto& [fields, status] : cases) {
        Json task = fields;
        task["id"] = std::to_string(++number);
        task["status"] = "waiting-approval";
        add(task);
        EXPECT_EQ(start_if_allowed(test.profile, queue, task)["status"], status) << task;
    }
}

TEST_F(Queues, RemoveCanceledTasks) {
    add({{"id", "a"}, {"agentId", "ada"}});
    add({{"id", "b"}, {"agentId", "ada"}});
    add({{"id", "c"}, {"agentId", "ada"}});
    queue.start_next();
    cancel(test.profile, queue, "b", "user");
    EXPECT_EQ(status("b"), "cancelled");
    cancel(test.profile, queue, "a", "user");
    wait_until([&] { return !test.active.contains("run:a"); }, "the end of the run");
    queue.start_next();
    EXPECT_THAT(running(), ElementsAre("c"));

    add({{"id", "photo"}, {"status", "preparing-attachments"}, {"conversationId", "1"}});
    add({{"id", "text"}, {"conversationId", "1"}});
    queue.start_next();
    EXPECT_EQ(status("text"), "queued");
    cancel(test.profile, queue, "photo", "user");
    EXPECT_EQ(status("text"), "running") << "cancel() has to start the task that waited for this one";

    EXPECT_EQ(failure_of([&] { cancel(test.profile, queue, "b", "user"); }),
              "This task is not running or queued");
}

}  // namespace
