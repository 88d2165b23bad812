#include "providers/agent_jobs.h"

#include "home.h"

using AgentJobs = Home;
using std::chrono::seconds;

TEST_F(AgentJobs, AreRemovedOnlyIfStaleAndKnownBefore) {
    const auto create_job = [&](const std::string& name, seconds age) {
        const auto file = put("profiles/account/jobs/" + name + "/deep/file");
        std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() - age);
        return home_ / "profiles/account/jobs" / name;
    };
    const auto kept = put("valuable/file").parent_path();
    const auto working = create_job("working", seconds{840});
    const auto silent = create_job("silent", seconds{901});
    const auto future = create_job("future", seconds{-3600});
    const auto empty = home_ / "profiles/account/jobs/empty";
    std::filesystem::create_directories(empty);
    const auto linked = link("profiles/account/jobs/linked", "valuable");
    std::filesystem::last_write_time(kept / "file", std::filesystem::file_time_type{});
    const auto loose = put("profiles/account/jobs/loose-file");

    const auto sweep = providers::stale_job_cleanup(home_);
    const auto later = home_ / "profiles/account/jobs/later";
    std::filesystem::create_directories(later);
    sweep({});
    const auto is_there = [](const auto& path) {
        return std::filesystem::exists(std::filesystem::symlink_status(path));
    };
    for (const auto& stale : {silent, future, empty, linked})
        EXPECT_FALSE(is_there(stale)) << stale;
    for (const auto& path : {working, loose, later, kept / "file"})
        EXPECT_TRUE(is_there(path)) << path;
}

TEST_F(AgentJobs, ListsFilesUpToSevenLevelsDeep) {
    const auto file = put("a/1/2/3/4/5/6/seventh");
    put("a/1/2/3/4/5/6/7/eighth");
    EXPECT_EQ(providers::list_files_under(home_ / "a"), std::vector{file});
    EXPECT_EQ(providers::list_files_under(file), std::vector{file});
    EXPECT_TRUE(providers::list_files_under(home_ / "none").empty());
}
