#include "accounts/run_figures.h"

#include "../store/test_workspace.h"
#include "store/records.h"

namespace {

using accounts::AllRuns;
using accounts::not_reported;
using accounts::run_figures;

Json run(int number, const Json& more = Json::object()) {
    Json task{{"id", "run-" + std::to_string(number)}, {"createdAt", 1000 + number}, {"status", "completed"}};
    task.update(more);
    return task;
}

void save(TestWorkspace& workspace, const Json& task) {
    save_record(*workspace.lock(), store::Table::tasks, task);
}

TEST(RunFigures, AreUpdatedWhenRunsChange) {
    TestWorkspace workspace;
    {
        const auto db = workspace.lock();
        store::Savepoint savepoint{*db, "many_runs"};
        for (int number = 0; number < 3000; ++number)  // so many are read by several connections
            save_record(*db, store::Table::tasks, run(number));
        savepoint.release();
    }
    const AllRuns first = run_figures(*workspace.workspace);
    ASSERT_EQ(first->size(), 3000);
    EXPECT_EQ(first->at(7)->created, 1007);
    EXPECT_EQ(run_figures(*workspace.workspace), first);

    save(workspace, run(7, {{"status", "failed"}}));
    save(workspace, run(3000));
    delete_record(*workspace.lock(), store::Table::tasks, "run-0");
    const AllRuns later = run_figures(*workspace.workspace);
    ASSERT_EQ(later->size(), 3000);
    EXPECT_EQ(later->at(6)->status, "failed");
    EXPECT_EQ(later->back()->created, 4000);
    EXPECT_EQ(later->at(9), first->at(10));  // unchanged records are not read again
}

TEST(RunFigures, ReadTokensFromAllStoredFormats) {
    struct Case {
        Json task;
        std::uint64_t tokens, input, cache_read, total;
    };
    const Json claude{{"accountSnapshot", {{"method", "claude-code"}}}};
    const Json old_usage{{"input_tokens", 5},
                         {"output_tokens", 7},
                         {"cache_read_input_tokens", 100},
                         {"cache_creation_input_tokens", 20}};
    Json old_claude = claude;
    old_claude["usage"] = old_usage;
    const Case cases[] = {
        {{{"usage", {{"schemaVersion", 1}, {"inputTokens", 3}, {"totalTokens", 9}}}}, 9, 3, not_reported, 9},
        {{{"usage", {{"promptTokens", 30}, {"completionTokens", 4}, {"cost", nullptr}}}},
         34,
         30,
         not_reported,
         34},
        {{{"usage", {{"input_tokens", 100}, {"cached_input_tokens", 40}, {"output_tokens", 10}}}},
         110,
         100,
         40,
         110},
        {old_claude, 12, 5, 100, 132},
        {{{"usage", {{"outputTokens", 4}}}}, 0, not_reported, not_reported, not_reported},
        {{{"usage", nullptr}}, 0, not_reported, not_reported, not_reported},
    };
    TestWorkspace workspace;
    for (int number = 0; const Case& one : cases)
        save(workspace, run(number++, one.task));
    const AllRuns runs = run_figures(*workspace.workspace);
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const accounts::RunFigures& figures = *runs->at(i);
        SCOPED_TRACE(cases[i].task.dump());
        EXPECT_EQ(figures.tokens, cases[i].tokens);
        EXPECT_EQ(figures.share.tokens[accounts::input], cases[i].input);
        EXPECT_EQ(figures.share.tokens[accounts::cache_read], cases[i].cache_read);
        EXPECT_EQ(figures.share.tokens[accounts::total], cases[i].total);
    }
}

}  // namespace
