#include "app/stale_files.h"

#include <fstream>
#include <gtest/gtest.h>

#include "base/time.h"
#include "chat/deletion.h"
#include "runs/test_profile.h"
#include "store/chats/conversations.h"
#include "store/deletion.h"
#include "store/health/automatic_backups.h"
#include "store/health/copies.h"
#include "store/health/profile_files.h"
#include "store/records.h"

namespace {

namespace fs = std::filesystem;

// The app was killed after it deleted the chat and before it removed the chat's files.
TEST(DeletedChats, LoseTheirFilesAtTheNextStart) {
    TestProfile test;
    store::save_record(*test.lock(), store::Table::accounts, {{"id", "a"}});
    const std::string restored = store::create_conversation(*test.lock(), "a", "", "");
    const fs::path folders = test.profile.folder / "attachments/conversations";
    for (const std::string& chat : {std::string{"gone"}, restored})
        fs::create_directories(folders / chat);
    const fs::path transcript = test.profile.folder / "profiles/a/projects/work/session-1.jsonl";
    fs::create_directories(transcript.parent_path());
    base::write_file(transcript, "what was said there");
    const Json session{{"account", "a"}, {"method", "claude-code"}, {"sessionId", "session-1"}};
    store::save_record(
        *test.lock(), store::Table::settings,
        {{"id", "deleted-chats:1"}, {"chats", {{{"id", "gone"}, {"session", session}}, {{"id", restored}}}}});
    chat::delete_leftover_files(test.profile)({});
    EXPECT_FALSE(fs::exists(folders / "gone"));
    EXPECT_FALSE(fs::exists(transcript));
    EXPECT_TRUE(fs::exists(folders / restored));
    EXPECT_FALSE(store::has_record(*test.lock(), store::Table::settings, "deleted-chats:1"));
}

TEST(StaleFiles, AreDeleted) {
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
        {"agent-requests/waiting", 3, true},
        {"agent-requests/vision-waiting", 3, true},
        {"agent-requests/vision-of-no-run", 3, false},
        {"sandboxes/waiting", 90, true},
        {"sandboxes/waiting.index", 90, true},
        {"sandboxes/waiting.removed", 0, false},
        {"sandboxes/unlisted", 90, true},
        {"sandboxes/unlisted.part", 0, false},
        {"sandboxes/applied", 0, false},
        {"sandboxes/applied.index", 0, false},
        {"sandboxes/not-begun", 0, false},
        {"sandboxes/of-another-workspace", 90, true},
        {"checkpoints/1", 90, true},
        {"checkpoints/1.removed", 0, false},
        {"attachments/conversations/" + chat, 90, true},
        {"attachments/conversations/deleted", 90, true},
        {"promotion-media/assets/media-1.jpg", 90, true},
        {"promotion-media/small/media-1.jpg", 0, false},
        {"promotion-media/jobs/edit-1", 0, false},
        {"promotion-media/imports/1", 0, false},
        {"backups/unfinished/left", 0, false},
        {"tools/claude-auth-2.1.0", 0, false},
        {"tools/claude-auth-2.1.318", 90, true},
        {"tools/playwright-mcp", 90, true},
        {"backups/..unfinished.1.part", 3, false},
        {".config.json.1.part", 3, false},
    };
    for (const auto& [path, days, stays] : cases) {
        const fs::path target = test.profile.folder / path;
        fs::create_directories(target.parent_path());
        if (target.has_extension()) {
            std::ofstream{target} << "x";
        } else {
            fs::create_directories(target / "inner");
        }
        fs::last_write_time(target, fs::file_time_type::clock::now() - std::chrono::days{days});
    }
    app::stale_file_cleanup(test.profile)({});
    for (const auto& [path, days, stays] : cases)
        EXPECT_EQ(fs::exists(test.profile.folder / path), stays) << path;
}

// The workspace that a restore replaces is kept as a copy. It can contain chats and photos that the restored
// one lacks.
TEST(StaleFiles, AreKeptIfABackupRefersToThem) {
    TestProfile test;
    const auto folder_of = [&](const std::string& chat) {
        return test.profile.folder / "attachments/conversations" / chat;
    };
    base::TestClock clock{base::now_seconds()};
    store::save_record(*test.lock(), store::Table::accounts, {{"id", "a"}});
    const std::string chat = store::create_conversation(*test.lock(), "a", "", "");
    fs::create_directories(folder_of(chat));
    const fs::path photo = test.profile.folder / "promotion-media/assets/media-1.jpg";
    fs::create_directories(photo.parent_path());
    std::ofstream{photo} << "x";
    store::save_record(*test.lock(), store::Table::attachments, {{"id", "media-1"}});
    const auto browsers_of = [&](const char* agent) {
        return std::array{test.profile.folder / "browser-pane/browser" / agent,
                          test.profile.folder / "browser" / agent};
    };
    for (const char* const agent : {"ada", "of-nobody"})
        for (const fs::path& browser : browsers_of(agent))
            fs::create_directories(browser);
    store::save_record(*test.lock(), store::Table::agents, {{"id", "ada"}});
    health::make_due_backup(test.profile.workspace);
    const fs::path manual_copy = health::make_manual_copy(test.profile.workspace.file());
    fs::create_directories(folder_of("of-nobody"));
    store::delete_conversation(*test.lock(), chat);
    store::delete_record(*test.lock(), store::Table::attachments, "media-1");
    store::delete_record(*test.lock(), store::Table::agents, "ada");

    const auto clean_up_after_days = [&](int days) {
        clock.advance(days * 86'400);
        app::stale_file_cleanup(test.profile)({});
        EXPECT_EQ(fs::exists(photo), fs::exists(folder_of(chat)));
        for (const fs::path& browser : browsers_of("ada"))
            EXPECT_EQ(fs::exists(browser), fs::exists(folder_of(chat)));
        for (const fs::path& browser : browsers_of("of-nobody"))
            EXPECT_EQ(fs::exists(browser), fs::exists(folder_of("of-nobody")));
    };
    clean_up_after_days(90);  // the first cleanup only marks them as unused
    EXPECT_TRUE(fs::exists(folder_of("of-nobody")));
    clean_up_after_days(31);
    EXPECT_FALSE(fs::exists(folder_of("of-nobody")));
    EXPECT_TRUE(fs::exists(folder_of(chat)));
    fs::remove(manual_copy);
    clean_up_after_days(1);
    EXPECT_TRUE(fs::exists(folder_of(chat)));
    for (const auto& archive : health::automatic_backups(test.profile.folder / "backups"))
        fs::remove(archive.path);
    clean_up_after_days(1);
    EXPECT_FALSE(fs::exists(folder_of(chat)));
}

}  // namespace
