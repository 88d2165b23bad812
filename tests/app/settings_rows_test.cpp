#include "app/settings_rows.h"

#include "store/records.h"
#include "store/settings_rows.h"
#include "store/test_workspace.h"

using namespace store;

namespace {

using RowFunction = Record (*)(const Record& row);
Json apply(RowFunction function, const Json& row) {
    const Record shown = function(std::make_shared<const Json>(row));
    return shown ? *shown : Json();
}

TEST(SettingsRows, AreShownWithoutSecrets) {
    app::set_settings_rows();
    const std::pair<Json, Json> cases[] = {
        {{{"id", "api-key:a"}, {"key", "secret"}}, nullptr},
        {{{"id", "journal:today"}}, nullptr},
        {{{"id", "todos"}}, nullptr},
        {{{"id", "local-preferences"}}, nullptr},
        {{{"id", "routing"}, {"mode", "quality"}}, {{"id", "routing"}, {"mode", "quality"}}},
        {{{"id", "zelmail-link"}, {"token", "secret"}}, {{"id", "zelmail-link"}, {"token", "saved"}}},
        {{{"id", "zelmail-ideas"}}, {{"id", "zelmail-ideas"}, {"token", ""}}},
        {{{"id", "p"}, {"kind", "agent-plan"}, {"versions", {1, 2}}},
         {{"id", "p"}, {"kind", "agent-plan"}, {"versions", nullptr}, {"versionCount", 2}}},
        {{{"id", "promotion-account:1"}, {"tokens", {1}}, {"clientSecret", "secret"}},
         {{"id", "promotion-account:1"}, {"hasClientSecret", true}}},
        {{{"id", "publish-channel:1"},
          {"credentials", {{"user", "me"}, {"password", "secret"}, {"key", ""}, {"_tiktok", 1}}}},
         {{"id", "publish-channel:1"},
          {"credentials", {{"user", "me"}, {"password", "saved"}, {"key", ""}}}}},
        {{{"id", "mobile-relay"}, {"key", "secret"}}, nullptr},
        // The user edits these rows directly, so they keep their secrets.
        {{{"id", "mcp-servers"}, {"servers", {{{"env", {{"API_TOKEN", "mine"}}}}}}},
         {{"id", "mcp-servers"}, {"servers", {{{"env", {{"API_TOKEN", "mine"}}}}}}}},
        // Rows of unknown kinds are hidden if they contain a secret.
        {{{"id", "new-service"}, {"login", {{"accessToken", "secret"}}}}, nullptr},
        {{{"id", "new-service-2"}, {"cookies", {"secret"}}}, nullptr},
        {{{"id", "new-service-3"}, {"password", ""}, {"tokens", 5}},
         {{"id", "new-service-3"}, {"password", ""}, {"tokens", 5}}},
    };
    for (const auto& [stored, shown] : cases)
        EXPECT_EQ(apply(visible_setting, stored), shown) << stored;
}

TEST(SettingsRows, AreSwitchedOffInARestoredBackup) {
    app::set_settings_rows();
    const std::pair<Json, Json> cases[] = {
        // The stored row, and the members that change.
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
        {{{"id", "workspace-folder"}, {"automatic", true}, {"path", "/another/home"}}, {{"path", nullptr}}},
        {{{"id", "routing"}, {"enabled", true}}, Json::object()},
    };
    TestWorkspace test;
    const auto db = test.lock();
    for (const auto& [row, changes] : cases)
        save_record(*db, Table::settings, row);
    adapt_restored_settings(*db);
    for (const auto& [row, changes] : cases) {
        Json expected = row;
        expected.update(changes);
        EXPECT_EQ(*load_record(*db, Table::settings, row["id"].get<std::string>()), expected);
    }
}

}  // namespace
