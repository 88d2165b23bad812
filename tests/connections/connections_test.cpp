// Repository content that the user approves for an agent, from the connection to the run. A script stands in
// for GitHub's program.
#include "connections/connections.h"

#include <fstream>
#include <gmock/gmock.h>

#include "base/ids.h"
#include "base/time.h"
#include "connections/approved_data.h"
#include "connections/request_checks.h"
#include "runs/next_account.h"
#include "runs/preparation.h"
#include "runs/test_profile.h"
#include "store/chats/conversations.h"
#include "store/failure_of.h"
#include "store/records.h"

using namespace connections;
using store::Table;
using testing::HasSubstr;

namespace {

constexpr const char* script = R"SCRIPT(#!/bin/sh
cd "${0%/*}"
printf '%s\n' "$*" "token: $GH_TOKEN$GITHUB_TOKEN prompt: $GH_PROMPT_DISABLED" >> asked
cat "$(printf %s "$6" | tr '/?&' '___')" 2>/dev/null || { echo "the token gho_secret is refused" >&2; exit 4; }
)SCRIPT";

const std::string commit(40, 'c');
const std::string root(40, 'a');
const std::string docs(40, 'b');
const std::string guide(40, 'd');

class Repositories : public testing::Test {
  protected:
    Repositories() {
        ::setenv("GH_TOKEN", "gho_secret", 1);
        std::ofstream{program()} << script;
        std::filesystem::permissions(program(), std::filesystem::perms::owner_all);
        set_response("user", {{"login", "ana"}, {"id", 7}, {"name", "Ana"}});
        set_response("user/repos?per_page=100&sort=updated",
                     {{{"full_name", "Ana/Site"}}, {{"full_name", "-x/y"}}, nullptr});
        set_response("repos/ana/site", {{"id", 5}, {"full_name", "Ana/Site"}, {"private", true}});
        set_response("repos/ana/site/commits?per_page=1",
                     {{{"sha", commit}, {"commit", {{"tree", {{"sha", root}}}}}}});
        set_tree(root, {entry("docs", "tree", "040000", docs), entry("link", "blob", "120000", docs),
                        entry("big.md", "blob", "100644", guide, 32'769)});
        set_tree(docs, Json::array({entry("guide.md", "blob", "100644", guide, 9)}));
        set_response("repos/ana/site/git/blobs/" + guide,
                     {{"encoding", "base64"}, {"content", "UMWZw61y\ndcSNa2E=\n"}});
        const auto db = test.lock();
        store::save_record(*db, Table::accounts, account);
        store::save_record(*db, Table::accounts,
                           {{"id", "key"}, {"method", "api"}, {"status", "connected"}, {"models", {"m"}}});
        for (const char* const agent : {"ada", "bob"})
            store::save_record(*db, Table::agents,
                               {{"id", agent}, {"name", agent}, {"fallbackAccounts", {"key"}}});
        store::save_record(*db, Table::projects, {{"id", "home"}, {"name", "Home"}});
    }
    ~Repositories() override { ::unsetenv("GH_TOKEN"); }

    std::string program() const { return tools.path / "gh"; }
    void set_response(std::string path, const Json& answer) {
        for (char& c : path)
            if (c == '/' || c == '?' || c == '&') c = '_';
        std::ofstream{tools.path / path} << answer;
    }
    static Json entry(const char* path, const char* type, const char* mode, const std::string& sha,
                      int size = 0) {
        return {{"path", path}, {"type", type}, {"mode", mode}, {"sha", sha}, {"size", size}};
    }
    void set_tree(const std::string& id, const Json& entries) {
        set_response("repos/ana/site/git/trees/" + id, {{"tree", entries}, {"truncated", false}});
    }
    Json connection_request(const Json& changes = Json::object()) const {
        Json payload{{"confirmed", true}, {"executable", program()}, {"repository", "Ana/Site"},
                     {"accountId", "c"},  {"agentId", "ada"},        {"projectId", "home"}};
        payload.update(changes);
        return payload;
    }
    Json create_connection() {
        const Json preview = build_github_connect_preview(*test.workspace, github(), connection_request());
        return connect(*test.workspace, github(), connection_request({{"digest", preview["digest"]}}));
    }
    Json read(const Json& connection, const std::string& path = "docs/guide.md") {
        return preview_data(
            *test.workspace, github(),
            {{"confirmed", true}, {"id", connection["id"]}, {"operation", "file"}, {"path", path}});
    }
    Json approve(const Json& preview) {
        return apply_data(*test.lock(),
                          {{"confirmed", true}, {"previewId", preview["id"]}, {"digest", preview["digest"]}});
    }
    Json request(const std::string& agent, const std::string& project = "home") {
        const auto db = test.lock();
        runs::Request request{.conversation = store::create_conversation(*db, "c", project, agent),
                              .account = "c",
                              .agent = agent,
                              .prompt = "Hello"};
        return runs::prepare(*db, test.profile.folder, request);
    }
    GitHub github() const { return GitHub{test.profile.folder}; }

    TestProfile test;
    TestFolder tools;
    Json account{{"id", "c"}, {"method", "claude-code"}, {"profile", "own"}, {"status", "connected"}};
};

TEST_F(Repositories, AreAddedOnlyToRunsForWhichTheyWereApproved) {
    const Json connection = create_connection();
    EXPECT_EQ(connection["repository"], "ana/site");
    EXPECT_EQ(connection["githubIdentity"], (Json{{"id", 7}, {"login", "ana"}}));
    const Json preview = read(connection);
    EXPECT_EQ((*base::parse_json(base::text(preview["data"], "content")))["content"], "Příručka");
    EXPECT_FALSE(request("ada").contains("connectionBindings"));  // previewed, but not approved

    const Json snapshot = approve(preview);
    const Json task = request("ada");
    EXPECT_THAT(std::string{base::text(task, "projectContext")},
                HasSubstr("\nUser-reviewed GitHub data snapshot. Repository: \"ana/site\". Retrieved at: " +
                          preview["data"]["fetchedAt"].dump()));
    EXPECT_EQ(task["connectionBindings"], Json::array({{{"id", snapshot["id"]},
                                                        {"digest", preview["digest"]},
                                                        {"connectionId", connection["id"]},
                                                        {"connectionDigest", preview["connectionDigest"]}}}));
    EXPECT_FALSE(request("bob").contains("connectionBindings"));
    EXPECT_FALSE(request("ada", "").contains("connectionBindings"));
    EXPECT_EQ(failure_of([&] { check_approved_data(*test.lock(), task); }), "");

    disable_data(*test.lock(), {{"id", snapshot["id"]}});
    EXPECT_EQ(failure_of([&] { check_approved_data(*test.lock(), task); }),
              "Connection grant or snapshot changed after preview; request a new approval");
    EXPECT_FALSE(request("ada").contains("connectionBindings"));
    EXPECT_EQ(approve(preview)["id"], snapshot["id"]);
    disconnect(*test.lock(), {{"id", connection["id"]}});
    EXPECT_EQ(failure_of([&] { check_approved_data(*test.lock(), task); }),
              "Connection is disconnected; explicitly review and reconnect");
    EXPECT_FALSE(request("ada").contains("connectionBindings"));
}

TEST_F(Repositories, PreventSwitchingToAnotherAccount) {
    const auto has_access = [&](Json task) {
        return runs::switch_to_next_account(*test.lock(), task, "limit").has_value();
    };
    EXPECT_TRUE(has_access(request("ada")));
    approve(read(create_connection()));
    EXPECT_FALSE(has_access(request("ada")));
}

TEST_F(Repositories, AreRequestedWithoutTokensOfTheEnvironment) {
    EXPECT_EQ(list_repositories(github(), program()), Json::array({"Ana/Site"}));
    std::ifstream asked{tools.path / "asked"};
    EXPECT_EQ((std::string{std::istreambuf_iterator<char>{asked}, {}}),
              "api --hostname github.com --method GET user/repos?per_page=100&sort=updated --header Accept: "
              "application/vnd.github+json\ntoken:  prompt: 1\n");
}

TEST_F(Repositories, MustBeReadAgainAfterAnyChange) {
    const char* const changed = "Preview changed, was revoked or expired; read again before approval";
    const Json connection = create_connection();
    const Json first = read(connection);
    base::TestClock clock{base::now_seconds() + 5};
    const Json second = read(connection);
    EXPECT_EQ(failure_of([&] { approve(first); }), changed);
    clock.advance(600);
    EXPECT_EQ(failure_of([&] { approve(second); }), "");
    clock.advance(1);
    EXPECT_EQ(failure_of([&] { approve(second); }), changed);

    set_response("user", {{"login", "ana"}, {"id", 8}});
    EXPECT_EQ(failure_of([&] { read(connection); }),
              "The active GitHub identity changed. No repository content was fetched; reconnect with a new "
              "preview.");
    EXPECT_EQ(check(*test.workspace, github(), {{"id", connection["id"]}})["status"], "needs-authorization");
    EXPECT_EQ(failure_of([&] { read(connection); }),
              "Connection is disconnected; explicitly review and reconnect");

    const Json again = create_connection();
    account["profile"] = "default";
    store::save_record(*test.lock(), Table::accounts, account);
    EXPECT_EQ(failure_of([&] { read(again); }), "AI account profile changed; review this connection again");
}

TEST_F(Repositories, AreConnectedOnlyAsPreviewed) {
    const auto error_of = [&](const Json& changes) {
        return failure_of([&] { connect(*test.workspace, github(), connection_request(changes)); });
    };
    const std::pair<Json, const char*> cases[] = {
        {{{"confirmed", "true"}}, "Confirm the selected GitHub identity/repository check first"},
        {{{"accountId", "key"}}, "Choose a Codex or Claude account"},
        {{{"agentId", "Zozeva"}}, "Choose an existing supported agent"},
        {{{"projectId", ""}}, "Choose a specific project"},
        {{{"repository", "https://github.com/ana/site"}},
         "Use owner/repository on github.com, not a URL or command"},
        {{{"repository", "ana/other"}},
         "GitHub GET failed. Check the active official gh login and repository access. No raw "
         "credential-bearing diagnostics are displayed."},
        {{{"executable", "/bin/sh"}}, "Choose official gh, not a script or shell wrapper"},
        {{{"executable", "/nowhere/gh"}}, "GitHub CLI executable unavailable"},
        {{{"digest", "of something else"}}, "Connection scope or GitHub identity changed; preview again"},
    };
    for (const auto& [changes, error] : cases)
        EXPECT_EQ(error_of(changes), error) << changes;
    EXPECT_TRUE(store::find_records(*test.lock(), Table::settings, {.kind = "service-connection"}).empty());
}

TEST_F(Repositories, StayConnectedAfterATimeout) {
    const std::string id = create_connection()["id"];
    const GitHub slow{test.profile.folder, {}, std::chrono::milliseconds{0}};
    EXPECT_EQ(failure_of([&] {
                  check(*test.workspace, slow, {{"id", id}});
              }),
              "GitHub request timed out; no credentials were copied");
    EXPECT_EQ(check(*test.workspace, github(), {{"id", id}})["status"], "connected");
}

TEST_F(Repositories, ProvideOnlyPlainTextFiles) {
    const Json connection = create_connection();
    const char* const no_path =
        "Choose a regular relative text-file path; hidden/configuration/secret paths are excluded";
    const std::pair<const char*, const char*> cases[] = {
        {"docs/../guide.md", no_path},
        {"/docs/guide.md", no_path},
        {"docs/my guide.md", no_path},
        {".env.md", no_path},
        {"config/Credentials/x.md", "Secret or excluded paths cannot be requested"},
        {"certs/server.PEM", "Secret or excluded paths cannot be requested"},
        {"README", "Choose a supported text documentation/source file"},
        {"a/b/c/d/e/f/g/h/i.md", "Choose a file within eight directory levels"},
        {"docs/Guide.md", "Selected file not found in this repository revision"},
        {"link/guide.md", "Directory links/submodules are not followed"},
        {"big.md", "Choose a regular UTF-8 text file up to 32 KiB; symlinks/submodules are excluded"},
    };
    for (const auto& [path, error] : cases)
        EXPECT_EQ(failure_of([&] { read(connection, path); }), error) << path;
}

}  // namespace
