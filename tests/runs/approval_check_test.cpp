#include "runs/approval_check.h"

#include <gtest/gtest.h>

#include "folders/work_folder.h"
#include "runs/test_profile.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/failure_of.h"
#include "store/private_answers.h"
#include "store/records.h"

using store::Table;

namespace {

class ApprovalCheck : public testing::Test {
  protected:
    ApprovalCheck() {
        const auto db = test.lock();
        store::save_record(*db, Table::accounts, account);
        store::save_record(*db, Table::settings, {{"id", "workspace-folder"}, {"path", work.path.string()}});
        task["conversationId"] = store::create_conversation(*db, "mine", "", "");
        task["contextConversationId"] = task["conversationId"];
    }
    std::string check(const Json& changes) {
        Json changed = task;
        changed.update(changes);
        providers::Run run{test.profile, changed, test.active.begin("run:t")};
        const std::string failure = failure_of([&] { runs::check_approval(run); });
        after = run.task();
        return failure;
    }
    std::size_t messages() {
        return store::load_messages(*test.lock(), base::text(task, "conversationId"))["messages"].size();
    }

    TestProfile test;
    TestFolder work;
    const Json account{{"id", "mine"}, {"method", "api"}, {"endpoint", "https://example.org/"}};
    Json task{{"id", "t"},
              {"accountId", "mine"},
              {"accountSnapshot", account},
              {"prompt", "Say hello"},
              {"requestMessages", Json::array()}};
    Json after;
};

TEST_F(ApprovalCheck, RejectsAnAccountOrFolderChangedSinceTheApproval) {
    Json moved = account;
    moved["endpoint"] = "https://example.com/";
    Json with_null = account;
    with_null["profile"] = nullptr;
    Json other_program = account;
    other_program["args"] = {"--acp"};
    const char* const other_account =
        "Account configuration changed after this request. Create a new run for approval.";
    const std::pair<Json, const char*> cases[] = {
        {{{"accountId", nullptr}}, "Invalid account"},
        {{{"accountId", "gone"}}, "Account removed"},
        {{{"contextConversationId", 7}}, "Invalid conversation"},
        {{{"accountSnapshot", moved}}, other_account},
        {{{"accountSnapshot", with_null}}, other_account},
        {{{"accountSnapshot", other_program}}, other_account},
        {{{"accountSnapshot", nullptr}}, other_account},
        {{{"executionMode", "work"}, {"workingFolderCanonical", "/elsewhere"}},
         "The work folder changed after approval. Create a new request."},
        {{{"executionMode", "project-read"}, {"workingFolder", "/elsewhere"}},
         "The working folder changed after approval preview. Create a new request."},
        {{{"requestMessages", Json::object()}},
         "This older request has no context preview. Retry with new approval before running."},
    };
    for (const auto& [changes, error] : cases)
        EXPECT_EQ(check(changes), error) << changes;
    EXPECT_EQ(messages(), 0u);
}

TEST_F(ApprovalCheck, AcceptsTheApprovedWorkFolder) {
    const auto folder = folders::work_folder(*test.lock(), "", test.folder.path);
    EXPECT_EQ(check({{"executionMode", "work"}, {"workingFolderCanonical", folder.string()}}), "");
}

TEST_F(ApprovalCheck, AddsTheUsersMessageOnce) {
    for (const char* const again : {"continued", "switchedForTask", "resumeRetry"})
        EXPECT_EQ(check({{again, true}}), "");
    EXPECT_EQ(check({{"triedAccounts", {"other"}}}), "");
    for (const char* const asked_by_the_app : {"reviewOf", "memorySummary"})
        EXPECT_EQ(check({{asked_by_the_app, "x"}}), "");
    EXPECT_EQ(messages(), 0u);
    EXPECT_EQ(check(Json::object()), "");
    EXPECT_EQ(after["userMessageFor"], "t");
    EXPECT_EQ(check({{"userMessageFor", "t"}}), "");
    EXPECT_EQ(messages(), 1u);
}

TEST_F(ApprovalCheck, MarksMessagesFromPrivateRunsAsPrivate) {
    store::save_record(*test.lock(), Table::tasks, {{"id", "mail"}, {"private", true}});
    store::save_record(*test.lock(), Table::tasks, {{"id", "other"}});
    for (const char* const run : {"other", "mail"})
        EXPECT_EQ(check({{"agentId", "bob"}, {"answeredBy", {{"runId", run}}}}), "");
    const Json all = store::load_messages(*test.lock(), base::text(task, "conversationId"))["messages"];
    EXPECT_FALSE(store::is_private(all[0]["metadata"]));
    EXPECT_TRUE(store::is_private(all[1]["metadata"]));
}

}  // namespace
