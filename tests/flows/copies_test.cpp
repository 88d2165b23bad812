#include <fstream>

#include "base/ids.h"
#include "flows/end_to_end.h"

using namespace testing;
namespace fs = std::filesystem;

namespace {

struct DamagedWorkspace : EndToEndTest {
    Json health(const char* action, const Json& more = Json::object()) {
        Json arguments{{"action", action}};
        arguments.update(more);
        return tavrel->call("db_health", arguments);
    }
    Json status() { return tavrel->call("startup_database_status"); }
    fs::path file() const { return tavrel->folder() / "workspace.sqlite3"; }
    void close() {
        EXPECT_EQ(tavrel->finish(), 0);
        folder = tavrel->folder();
        tavrel.reset();
    }
    void overwrite_middle() const {
        const fs::path damaged = folder / "workspace.sqlite3";
        std::fstream opened{damaged, std::ios::in | std::ios::out | std::ios::binary};
        opened.seekp(static_cast<std::streamoff>(fs::file_size(damaged) / 2));
        opened << std::string(100'000, '\x5a');
    }
    std::size_t chats() { return call_workspace("search")["total"]; }

    fs::path folder;
};

TEST_F(DamagedWorkspace, IsRepairedWithItsConversations) {
    open_tavrel();
    save("accounts", {{"id", "local"}, {"alias", "Local"}, {"provider", "ollama"}, {"method", "ollama"}});
    for (int i = 0; i < 300; ++i)
        call_workspace("newConversation", {{"accountId", "local"}});
    for (int i = 0; i < 300; ++i)
        save("memory", {{"id", std::to_string(i)}, {"text", std::string(2000, 'x')}});
    call_workspace("backup");
    close();
    overwrite_middle();

    open_tavrel();
    EXPECT_TRUE(status()["error"].is_string());
    EXPECT_EQ(health("examine")["cause"], "damaged");
    EXPECT_THAT(tavrel->error_from("db_health", {{"action", "repair"}}),
                HasSubstr("to avoid losing records"));
    const Json report = health("repair", {{"salvage", true}});
    EXPECT_EQ(report["missing"], 0);
    health("restart");
    tavrel->desktop_call("restart");
    close();

    open_tavrel();
    EXPECT_EQ(status()["error"], nullptr);
    EXPECT_EQ(chats(), 300);
    EXPECT_THAT(tavrel->error_from("db_health", {{"action", "restoreLatest"}}), HasSubstr("backup preview"));
}

TEST_F(DamagedWorkspace, WithoutItsKeyIsRestoredFromAPortableCopy) {
    open_tavrel();
    tavrel->call("save_entry", {{"key", "lang"}, {"value", "de"}});
    save("agents", {{"id", "ada"}, {"name", "Ada"}, {"role", "x"}});
    const Json made = tavrel->call(
        "portable_backup",
        {{"action", "export"}, {"payload", {{"password", "correct horse"}, {"path", home.path.string()}}}});
    close();
    fs::remove(home.path / ".config/tavrel/seal.key");
    base::write_file(home.path / ".config/tavrel/seal.key", base::random_bytes(32));

    open_tavrel();
    const Json findings = health("examine");
    EXPECT_EQ(findings["cause"], "key");
    EXPECT_EQ(findings["keyFile"], (home.path / ".config/tavrel/seal.key").string());
    const Json payload{{"password", "correct horse"}, {"path", made["path"]}};
    const Json imported = tavrel->call("portable_backup", {{"action", "import"}, {"payload", payload}});
    EXPECT_EQ(health("restoreLatest", {{"filename", imported["backup"]}})["ready"], true);
    close();

    open_tavrel();
    EXPECT_EQ(status()["error"], nullptr);
    EXPECT_EQ(call_workspace("bootstrap")["agents"][0]["name"], "Ada");
    EXPECT_EQ(tavrel->call("load_state")["lang"], "de");
    tavrel->call("save_entry", {{"key", "lang"}, {"value", "fr"}});
    EXPECT_EQ(tavrel->call("load_state")["lang"], "fr");
}

TEST_F(EndToEndTest, ABackupIsPreviewedAndRestored) {
    open_tavrel();
    save("agents", {{"id", "ada"}, {"name", "Ada"}, {"role", "x"}});
    call_workspace("backup");
    save("agents", {{"id", "ada"}, {"name", "Bob"}, {"role", "x"}});
    const std::string newest = call_workspace("backups")[0]["filename"];
    const Json preview = call_workspace("previewBackup", {{"filename", newest}});
    EXPECT_EQ(preview["counts"]["agents"], 1);
    const auto error_of = [&](const Json& payload) {
        return tavrel->error_from("workspace_call", {{"action", "restoreBackup"}, {"payload", payload}});
    };
    EXPECT_EQ(error_of({{"confirmed", "true"}}), "Confirm replacement after previewing the backup");
    EXPECT_EQ(error_of({{"confirmed", true}}), "Choose a backup");
    EXPECT_EQ(error_of({{"confirmed", true}, {"filename", newest}}), "Preview the backup first");
    const Json report = call_workspace(
        "restoreBackup", {{"confirmed", true}, {"filename", newest}, {"token", preview["token"]}});
    EXPECT_EQ(report["restored"], true);
    EXPECT_EQ(call_workspace("bootstrap")["agents"][0]["name"], "Ada");

    const Json policy{{"enabled", true}, {"intervalHours", 24}, {"keep", 3}};
    EXPECT_EQ(call_workspace("saveBackupPolicy", policy), policy);
    EXPECT_EQ(call_workspace("backupPolicy")["policy"], policy);
}

TEST_F(EndToEndTest, OnlyTheUserCanUnlockTheApp) {
    open_tavrel();
    const auto lock = [&](const char* action, const Json& payload = Json::object()) {
        return tavrel->call("app_lock", {{"action", action}, {"payload", payload}});
    };
    const Json settings{{"enabled", true}, {"idleMinutes", 10}};
    EXPECT_EQ(lock("status"),
              (Json{{"enabled", false}, {"idleMinutes", 15}, {"locked", false}, {"available", "no-device"}}));
    EXPECT_THAT(tavrel->error_from("app_lock", {{"action", "set"}, {"payload", settings}}),
                StartsWith("Set up Windows Hello first"));
    tavrel->send_line(R"({"person": false})");
    EXPECT_EQ(tavrel->error_from("app_lock", {{"action", "set"}, {"payload", settings}}),
              "The check did not confirm it; the lock stays off");
    tavrel->send_line(R"({"person": true})");
    EXPECT_EQ(lock("set", settings),
              (Json{{"enabled", true}, {"idleMinutes", 15}, {"locked", false}, {"available", "available"}}));
    EXPECT_EQ(lock("lock")["locked"], true);
    tavrel->send_line(R"({"person": false})");
    EXPECT_EQ(lock("unlock")["locked"], true);
    tavrel->send_line(R"({"person": true})");
    EXPECT_EQ(lock("unlock")["locked"], false);
    EXPECT_EQ(tavrel->finish(), 0);

    open_tavrel();
    tavrel->send_line(R"({"person": true})");
    EXPECT_EQ(lock("status")["locked"], true);
    EXPECT_EQ(lock("set", {{"enabled", false}, {"idleMinutes", 5}})["locked"], false);
}

TEST_F(EndToEndTest, AConversationIsExported) {
    open_tavrel();
    save("accounts", {{"id", "local"}, {"alias", "Local"}, {"provider", "ollama"}, {"method", "ollama"}});
    const Json chat = call_workspace("newConversation", {{"accountId", "local"}});
    tavrel->answer_next_dialog(nullptr);
    EXPECT_EQ(tavrel->call("export_conversation", chat), nullptr);
    const std::string file = home.path / "saved.json";
    tavrel->answer_next_dialog({file});
    EXPECT_EQ(tavrel->call("export_conversation", chat), file);
    const std::string text = base::read_file(file, 1 << 20);
    EXPECT_TRUE(text.starts_with("{\n  \"conversations\""));
    EXPECT_TRUE(text.ends_with("}"));
}

}  // namespace
