#include "accounts/identity.h"

#include <gtest/gtest.h>

#include "accounts/import_account.h"
#include "accounts/record.h"
#include "base/failure.h"
#include "base/time.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace accounts;
using store::Table;

namespace {

Json claude(const char* id, const char* alias = "Work") {
    return {{"id", id}, {"alias", alias}, {"method", "claude-code"}, {"status", "connected"}};
}

Json refreshed(store::Connection& db, Json account, const Json& group) {
    refresh_account_identity(db, account, group);
    save_record(db, Table::accounts, account);
    return account;
}

}  // namespace

TEST(AccountIdentity, FingerprintChangesWithTheConnectionOnly) {
    const auto changed = [&](const char* member, Json account) {
        const std::string before = connection_fingerprint(account);
        account[member] = "new";
        return connection_fingerprint(account) != before;
    };
    const Json codex{{"method", "codex"}, {"profile", "default"}};
    EXPECT_TRUE(changed("executable", codex));
    EXPECT_FALSE(changed("endpoint", codex));
    EXPECT_FALSE(changed("alias", codex));
    EXPECT_TRUE(changed("endpoint", {{"method", "api"}}));
}

TEST(AccountIdentity, GroupsDistinguishIdentitiesWithoutRevealingThem) {
    const Json group = claude_identity_group({{"email", "ada@example.com"}});
    EXPECT_EQ(group.get<std::string>().size(), 64u);
    EXPECT_NE(group, claude_identity_group({{"email", "ada@example.com"}, {"orgId", "o"}}));
    EXPECT_TRUE(claude_identity_group({{"email", "  "}, {"orgId", "o"}}).is_null());
    EXPECT_TRUE(api_key_identity_group("https://example.com/", std::nullopt).is_null());
    EXPECT_NE(api_key_identity_group("https://example.com/", "a"),
              api_key_identity_group("https://example.com/", "b"));
}

TEST(AccountIdentity, TheAccountStoredFirstKeepsASharedSubscription) {
    TestWorkspace test;
    const auto db = test.lock();
    save_record(*db, Table::accounts, claude("one", "First"));
    save_record(*db, Table::accounts, claude("two"));
    EXPECT_TRUE(refreshed(*db, claude("one", "First"), "G")["duplicateOf"].is_null());

    const Json second = refreshed(*db, claude("two"), "G");
    EXPECT_EQ(second["duplicateOf"], "one");
    EXPECT_EQ(second["status"], "not-configured");
    EXPECT_EQ(second["diagnostics"],
              "This provider account is already connected as First. Use that connection or sign in with a "
              "different "
              "account.");
    Json first = refreshed(*db, *load_record(*db, Table::accounts, "one"), "G");
    EXPECT_TRUE(first["duplicateOf"].is_null());

    Json other_method = claude("three");
    other_method["method"] = "codex";
    EXPECT_TRUE(refreshed(*db, other_method, "G")["duplicateOf"].is_null());

    EXPECT_EQ(refreshed(*db, second, nullptr)["duplicateOf"], "one");
    first["status"] = "disconnected";
    save_record(*db, Table::accounts, first);
    EXPECT_TRUE(refreshed(*db, second, nullptr)["duplicateOf"].is_null());
}

TEST(AccountIdentity, KeepsTheFirstOfTwoConnectedAccounts) {
    TestWorkspace test;
    const auto db = test.lock();
    for (const char* const id : {"one", "two"}) {
        Json account = claude(id);
        account["verifiedIdentityGroup"] = "G";
        account["verifiedIdentityBinding"] = connection_fingerprint(account);
        save_record(*db, Table::accounts, account);
    }
    EXPECT_EQ(refreshed(*db, *load_record(*db, Table::accounts, "one"), "G")["status"], "connected");
    EXPECT_EQ(refreshed(*db, *load_record(*db, Table::accounts, "two"), "G")["duplicateOf"], "one");
}

TEST(AccountIdentity, ANewIdentityDeletesTheDataOfTheOldOne) {
    TestWorkspace test;
    const auto db = test.lock();
    Json account = refreshed(*db, claude("one"), "old");
    save_record(*db, Table::settings, {{"id", "account-observation:one"}, {"identityGroup", "old"}});
    save_record(*db, Table::settings, {{"id", "account-limit:one"}});
    refresh_account_identity(*db, account, "old");
    EXPECT_TRUE(load_record(*db, Table::settings, "account-limit:one"));
    refresh_account_identity(*db, account, "new");
    EXPECT_FALSE(load_record(*db, Table::settings, "account-observation:one"));
    EXPECT_FALSE(load_record(*db, Table::settings, "account-limit:one"));
}

TEST(AccountIdentity, AnObservationCountsOnlyForTheConnectionItWasMadeWith) {
    TestWorkspace test;
    const auto db = test.lock();
    Json account = claude("one");
    Json observation{{"id", "account-observation:one"},
                     {"binding", connection_fingerprint(account)},
                     {"plan", "max"},
                     {"identityGroup", "G"},
                     {"observedAt", 7}};
    const auto read_with_status = [&](const char* status) {
        observation["status"] = status;
        save_record(*db, Table::settings, observation);
        return read_account_observation(*db, account);
    };
    EXPECT_EQ(read_with_status("reported"),
              (Json{{"plan", "max"}, {"identityGroup", "G"}, {"observedAt", 7}}));
    EXPECT_TRUE(read_with_status("unavailable").is_null());
    account["executable"] = "/opt/claude";
    EXPECT_TRUE(read_with_status("reported").is_null());
}

TEST(AccountIdentity, KeepsOnlyWhatLooksLikeAnEmailAddress) {
    const base::TestClock clock{1'700'000'000};
    Json account = claude("one");
    for (const Json& wrong : {Json("nobody"), Json("a@b\x07"), Json(7), Json(std::string(254, 'a') + "@")})
        save_observed_identity_email(account, wrong);
    EXPECT_EQ(account, claude("one"));
    save_observed_identity_email(account, " ada@example.com ");
    EXPECT_EQ(account["identityEmail"], "ada@example.com");
    EXPECT_EQ(account["identityEmailObservedAt"], 1'700'000'000);
}

TEST(ImportAccount, IsReusedOrCreatedOnce) {
    TestWorkspace test;
    const auto db = test.lock();
    EXPECT_EQ(account_for_import(*db, "openai"), "import-openai");
    EXPECT_EQ(account_for_import(*db, "openai"), "import-openai");
    EXPECT_EQ(load_records(*db, Table::accounts).size(), 1u);
    save_record(*db, Table::accounts, {{"id", "mine"}, {"provider", "anthropic"}});
    EXPECT_EQ(account_for_import(*db, "anthropic"), "mine");
    EXPECT_THROW(account_for_import(*db, "OpenAI"), Failure);
}
