#include "tools/approvals.h"

#include <future>
#include <gmock/gmock.h>

#include "base/files.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

namespace tools {
namespace {

using store::Table;
using testing::ElementsAre;
using testing::IsEmpty;

class Approvals : public testing::Test {
  protected:
    std::future<Json> ask(Json arguments) {
        return std::async(std::launch::async, [this, arguments = std::move(arguments)] {
            return ask_for_approval(approval_folder(folder, "run-1"), arguments);
        });
    }
    std::vector<Json> wait_for(std::size_t count) {
        for (;;) {
            std::vector<Json> waiting = waiting_requests(folder, "run-1");
            if (waiting.size() == count) return waiting;
        }
    }
    void answer(const Json& request, Answer answer) {
        answer_request(*test.workspace, folder, "run-1", request["id"].get<std::string>(), answer);
    }
    std::string error_of(std::string_view run, std::string_view request, Answer answer = {}) {
        return failure_of([&] { answer_request(*test.workspace, folder, run, request, answer); });
    }

    TestWorkspace test;
    const std::filesystem::path folder = test.folder.path;
};

TEST_F(Approvals, ReturnTheDecisionToTheAgent) {
    const Json input = {{"path", "a.txt"}};
    auto write = ask({{"tool_name", "Write"}, {"input", input}});
    const Json request = wait_for(1)[0];
    EXPECT_EQ(request["tool"], "Write");
    EXPECT_EQ(request["input"], "{\n  \"path\": \"a.txt\"\n}");
    answer(request, {.allow = true});
    EXPECT_EQ(write.get(), (Json{{"behavior", "allow"}, {"updatedInput", input}}));
    EXPECT_THAT(waiting_requests(folder, "run-1"), IsEmpty());

    auto nameless = ask(nullptr);
    const Json second = wait_for(1)[0];
    EXPECT_EQ(error_of("run-1", second["id"].get<std::string>(), {true, true}),
              "This tool cannot be allowed for good; allow it once");
    answer(second, {.allow = false, .always = true});
    EXPECT_EQ(nameless.get()["message"], "The user declined this action in Tavrel");
}

TEST_F(Approvals, ShowTheTextThatAWriteReplaces) {
    base::write_file(folder / "glossary.csv", "invoice;Rechnung\n");
    base::write_file(folder / "photo.png", std::string{"\x89PNG\0", 5});
    std::filesystem::create_symlink(folder / "glossary.csv", folder / "link.csv");
    const std::pair<const char*, Json> files[] = {{"glossary.csv", "invoice;Rechnung\n"},
                                                  {"photo.png", nullptr},
                                                  {"link.csv", nullptr},
                                                  {"new.csv", nullptr}};
    for (const auto& [name, lost] : files) {
        auto write =
            ask({{"tool_name", "Write"}, {"input", {{"file_path", folder / name}, {"content", ""}}}});
        const Json request = wait_for(1)[0];
        EXPECT_EQ(base::member(request, "before"), lost) << name;
        answer(request, {.allow = true});
        write.get();
    }
}

TEST_F(Approvals, AreRemovedWhenNoLongerNeeded) {
    std::atomic<bool> is_over = false;
    auto asked = std::async(std::launch::async, [&] {
        return ask_for_approval(approval_folder(folder, "run-1"), {{"tool_name", "Write"}},
                                [&] { return is_over.load(); });
    });
    const Json request = wait_for(1)[0];
    is_over = true;
    EXPECT_EQ(asked.get()["behavior"], "deny");
    EXPECT_THAT(waiting_requests(folder, "run-1"), IsEmpty());
    EXPECT_EQ(error_of("run-1", base::text(request, "id"), {.allow = true}), "This request no longer exists");
}

TEST_F(Approvals, HandleTwentySimultaneousAnswers) {
    std::vector<std::future<Json>> asked;
    for (int i = 0; i < 20; ++i)
        asked.push_back(ask({{"tool_name", "Tool" + std::to_string(i)}}));
    std::vector<std::future<void>> answers;
    for (const Json& request : wait_for(20)) {
        answers.push_back(std::async(std::launch::async,
                                     [this, request] { answer(request, {.allow = true, .always = true}); }));
    }
    for (auto& one : asked)
        EXPECT_EQ(one.get()["behavior"], "allow");
    for (auto& one : answers)
        one.get();
    const auto allowed =
        base::parse_json(base::read_file(folder / "tool-approvals/run-1/always.json", 10'000));
    EXPECT_EQ(allowed->size(), 20);
}

TEST_F(Approvals, CanBePermanentForRunAndAgent) {
    {
        const auto db = test.lock();
        store::save_record(*db, Table::tasks, {{"id", "run-1"}, {"agentId", "ada"}});
        store::save_record(*db, Table::agents, {{"id", "ada"}, {"alwaysAllow", {"Read", 7}}});
    }
    auto first = ask({{"tool_name", "Bash"}, {"input", 1}});
    answer(wait_for(1)[0], {.allow = true, .always = true});
    first.get();
    const std::string long_input(600 << 10, 'x');
    EXPECT_EQ(ask({{"tool_name", "Bash"}, {"input", long_input}}).get()["updatedInput"], long_input);
    EXPECT_THAT(ask({{"tool_name", "bash"}, {"input", long_input}}).get()["message"].get<std::string>(),
                testing::StartsWith("This action is too long to review in Tavrel"));
    EXPECT_EQ((*store::load_record(*test.lock(), Table::agents, "ada"))["alwaysAllow"],
              (Json{"Read", "Bash"}));
}

TEST_F(Approvals, RejectInvalidIds) {
    EXPECT_EQ(error_of("../run-1", "x"), "Invalid run");
    EXPECT_EQ(error_of(std::string(65, 'a'), "x"), "Invalid run");
    EXPECT_EQ(error_of("run-1", "../x"), "This request no longer exists");
    EXPECT_EQ(error_of("run-1", "x"), "This request no longer exists");
    EXPECT_THAT(waiting_requests(folder, std::string(64, 'a')), IsEmpty());
}

}  // namespace
}  // namespace tools
