#include "app/sweep.h"

#include <fstream>
#include <gtest/gtest.h>

#include "runs/test_profile.h"
#include "store/conversations.h"
#include "store/records.h"

namespace {

namespace fs = std::filesystem;

TEST(Sweep, RemovesWhatNobodyNeeds) {
    TestProfile test;
    std::string chat;
    {
        const auto db = test.lock();
        store::save_record(*db, store::Table::accounts, {{"id", "a"}});
        chat = store::create_conversation(*db, "a", "", "");
        const auto save = [&](const char* id, Json more) {
            more.update({{"id", id}, {"sandbox", "x"}, {"checkpoint", "y"}});
            store::save_record(*db, store::Table::tasks, more);
        };
        save("waiting", {{"pendingMerge", true}});
        save("unlisted", {{"changesUnknown", true}});
        save("applied", {{"pendingMerge", false}});
        store::save_record(*db, store::Table::tasks, {{"id", "not-begun"}, {"sandbox", "x"}});
    }
    const struct {
        std::string path;
        int days;
        bool stays;
    } cases[] = {
        {"run-settings/setup-1", 0, false},
        {"run-settings/personal-settings.json", 1, true},
        {"run-settings/old.json", 3, false},
        {"gemini-run-homes/1", 0, false},
        {"program-probes/1", 0, false},
        {"deleted-sign-ins/1", 0, false},
        {"tool-approvals/run", 0, false},
        {"sandboxes/waiting", 90, true},
        {"sandboxes/waiting.index", 90, true},
        {"sandboxes/waiting.removed", 0, false},
        {"sandboxes/unlisted", 90, true},
        {"sandboxes/unlisted.part", 0, false},
        {"sandboxes/applied", 0, false},
        {"sandboxes/applied.index", 0, false},
        {"sandboxes/not-begun", 0, false},
        {"sandboxes/of-another-workspace", 20, true},
        {"sandboxes/of-nobody", 40, false},
        {"checkpoints/1", 90, true},
        {"checkpoints/1.removed", 0, false},
        {"attachments/conversations/" + chat, 90, true},
        {"attachments/conversations/deleted", 40, false},
        {".config.json.1.part", 3, false},
    };
    for (const auto& [path, days, stays] : cases) {
        const fs::path place = test.profile.folder / path;
        fs::create_directories(place.parent_path());
        if (place.has_extension()) {
            std::ofstream{place} << "x";
        } else {
            fs::create_directories(place / "inner");
        }
        fs::last_write_time(place, fs::file_time_type::clock::now() - std::chrono::days{days});
    }
    app::sweep(test.profile)({});
    for (const auto& [path, days, stays] : cases)
        EXPECT_EQ(fs::exists(test.profile.folder / path), stays) << path;
}

}  // namespace
