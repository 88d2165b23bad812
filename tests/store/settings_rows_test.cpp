#include "store/settings_rows.h"

#include <gtest/gtest.h>

#include "store/records.h"
#include "test_workspace.h"

using namespace store;

namespace {

TEST(SettingsRows, LeaveWithoutWhatOnlyThePageMaySee) {
    const auto exported = [](const Json& row) {
        const Record shown = exported_setting(std::make_shared<const Json>(row));
        return shown ? *shown : Json();
    };
    EXPECT_EQ(exported({{"id", "mcp-servers"}, {"servers", {{{"name", "a"}, {"env", {{"KEY", "mine"}}}}}}}),
              (Json{{"id", "mcp-servers"}, {"servers", {{{"name", "a"}, {"env", {{"KEY", "saved"}}}}}}}));
    EXPECT_EQ(exported({{"id", "zelmail-link"}, {"token", "secret"}})["token"], "saved");
    EXPECT_EQ(exported({{"id", "todos"}}), nullptr);
}

TEST(SettingsRows, ArePutToRestInARestoredCopy) {
    const std::pair<Json, Json> cases[] = {
        // what stands there, and what changes
        {{{"id", "mobile-access"}, {"enabled", true}, {"port", 7731}}, {{"enabled", false}}},
        {{{"id", "team-run:1"}, {"kind", "team-run"}, {"status", "running"}},
         {{"status", "interrupted"},
          {"error",
           "Restored team run does not resume automatically. Review its outputs before starting a new "
           "run."}}},
        {{{"id", "team-run:2"}, {"kind", "team-run"}, {"status", "queued"}}, Json::object()},
        {{{"id", "service-connection:1"}, {"kind", "service-connection"}, {"status", "connected"}},
         {{"enabled", false}, {"revoked", true}, {"status", "needs-authorization"}}},
        {{{"id", "publish-channel:1"}, {"enabled", true}}, {{"enabled", false}}},
        {{{"id", "routing"}, {"enabled", true}}, Json::object()},
    };
    TestWorkspace test;
    const auto db = test.lock();
    for (const auto& [row, changes] : cases)
        save_record(*db, Table::settings, row);
    settle_restored_settings(*db);
    for (const auto& [row, changes] : cases) {
        Json settled = row;
        settled.update(changes);
        EXPECT_EQ(*load_record(*db, Table::settings, row["id"].get<std::string>()), settled);
    }
}

}  // namespace
