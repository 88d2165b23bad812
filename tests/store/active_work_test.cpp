#include "store/active_work.h"

#include <gtest/gtest.h>

using store::ActiveWork;

TEST(ActiveWork, ListsWorkWhileItsEntryExists) {
    ActiveWork active;
    {
        auto run = active.begin("run:a");
        const auto other = active.begin("restore:x");
        EXPECT_EQ(active.keys("run:"), std::vector<std::string>{"a"});
        EXPECT_TRUE(active.stop("run:a", "user"));
        EXPECT_TRUE(active.stop("run:a", "exit"));
        EXPECT_TRUE(run.stop().stop_requested());
        EXPECT_FALSE(other.stop().stop_requested());
        const auto moved = std::move(run);
        EXPECT_EQ(moved.stop_reason(), "user");
    }
    EXPECT_TRUE(active.keys().empty());
    EXPECT_FALSE(active.stop("run:a", "user"));
}

TEST(ActiveWork, KeepsTheNewerEntryOfAKey) {
    ActiveWork active;
    std::optional<ActiveWork::Entry> older{active.begin("run:a")};
    const auto newer = active.begin("run:a");
    older.reset();
    EXPECT_TRUE(active.stop("run:a", "user"));
    EXPECT_TRUE(newer.stop().stop_requested());
}

TEST(ActiveWork, RefusesConflictingWork) {
    ActiveWork active;
    {
        const auto merge = active.try_begin("merge:a");
        EXPECT_TRUE(merge);
        EXPECT_FALSE(active.try_begin("merge:a"));
        EXPECT_TRUE(active.try_begin("merge:b"));
        EXPECT_FALSE(active.begin_exclusive("restore:a"));
    }
    EXPECT_TRUE(active.begin_exclusive("restore:a"));
}
