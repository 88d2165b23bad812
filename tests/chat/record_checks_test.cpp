#include "chat/record_checks.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace store;

namespace {

struct RecordChecks : testing::Test {
    RecordChecks() {
        save_record(db, Table::projects, {{"id", "garden"}});
        save_record(db, Table::settings, {{"id", "publish-channel:1"}});
        for (const char* const id : {"a", "b", "c", "d"})
            save_record(db, Table::agents, {{"id", id}});
        for (const auto& [id, method] : {std::pair{"codex", "codex"}, std::pair{"agent", "acp"}})
            save_record(db, Table::accounts, {{"id", id}, {"method", method}});
    }
    std::string save(const char* kind, const Json& value) {
        return failure_of([&] { chat::save_checked_record(db, {{"kind", kind}, {"value", value}}); });
    }
    // Saves a valid agent with these members changed. Returns the error message.
    std::string save_agent(Json members) {
        members.update({{"id", "own"}, {"name", "Ada"}});
        return save("agents", members);
    }

    TestWorkspace test;
    store::Workspace::Guard guard = test.lock();
    Connection& db = *guard;
};

TEST_F(RecordChecks, RejectUnsupportedKinds) {
    EXPECT_EQ(failure_of([&] { chat::save_checked_record(db, {{"kind", 5}}); }), "Missing entity type");
    EXPECT_EQ(failure_of([&] { chat::save_checked_record(db, "agents"); }), "Missing entity type");
    EXPECT_EQ(save("models", {{"id", "m"}}), "This record is managed by the application");
    EXPECT_EQ(save("settings", nullptr), "Invalid record identifier");
}

TEST_F(RecordChecks, RejectSettingsThatAreChangedElsewhere) {
    const std::pair<Json, const char*> cases[] = {
        {{{"id", "routing"}, {"mode", "quality"}}, ""},
        {{{"id", "schedules"}}, ""},
        {{{"id", "todos-2"}}, ""},
        {{{"id", "api-key:a"}}, "Use the connection form for API keys"},
        {{{"id", "x"}, {"kind", "team-run"}},
         "Team executions require their own scope preview and confirmation"},
        {{{"id", "schedule:1"}}, "Use the schedule workflow"},
        {{{"id", "workflow-run:1"}}, "Use the Workflows screen"},
        {{{"id", "todos"}}, "Use the Tasks window"},
        {{{"id", "agent-folders"}}, "Use the folders for agents setting"},
        {{{"id", "x"}, {"kind", "connection-preview"}}, "Use the reviewed service connection workflow"},
        {{{"id", "mcp-servers"}, {"servers", Json::array()}}, ""},
        {{{"id", "mcp-servers"}, {"kind", "schedule"}}, "Use the schedule workflow"},
    };
    for (const auto& [row, message] : cases)
        EXPECT_EQ(save("settings", row), message) << row;
}

TEST_F(RecordChecks, ValidateProjectsAndNotes) {
    const auto project = [&](const std::string& name, const std::string& icon = "") {
        return save("projects", {{"id", "p"}, {"name", name}, {"icon", icon}});
    };
    constexpr const char* bad_name = "Provide a name up to 120 characters";
    constexpr const char* bad_icon = "The project icon must be a PNG, JPEG, GIF or WebP picture up to 1 MB";
    std::string long_name;
    for (int i = 0; i < 120; ++i)
        long_name += "ř";
    EXPECT_EQ(project(long_name, "rocket"), "");
    EXPECT_EQ(project(long_name + "x"), bad_name);
    EXPECT_EQ(project(" \t"), bad_name);
    EXPECT_EQ(project("P", std::string(41, 'x')), bad_icon);
    EXPECT_EQ(project("P", "data:image/png;base64,AAAA"), "");
    EXPECT_EQ(project("P", "data:image/svg+xml;base64,AAAA"), bad_icon);

    const auto note = [&](Json members) {
        members["id"] = "n";
        return save("memory", members);
    };
    EXPECT_EQ(note({{"text", std::string(40'000, 'x')}, {"projectId", "garden"}}), "");
    EXPECT_EQ(note({{"text", std::string(40'001, 'x')}}), "A note needs 1–40000 characters");
    EXPECT_EQ(note({{"text", "x"}, {"projectId", "moon"}}), "Choose an existing project for this note");
    EXPECT_EQ(note({{"text", "x"}, {"generated", true}, {"sources", Json::array()}}),
              "Generated memory requires source references");
}

TEST_F(RecordChecks, ValidateAgents) {
    const auto texts = [](std::size_t count) { return Json(std::vector<std::string>(count, "x")); };
    const std::pair<Json, const char*> cases[] = {
        {Json::object(), ""},
        {{{"permission", "root"}}, "Permission must be read-only, work, ask or full"},
        {{{"allowedCommands", {" Node.EXE ", "python3"}}}, ""},
        {{{"allowedCommands", {"bash"}}}, "bash cannot be allowed: shells and network tools stay blocked"},
        {{{"allowedCommands", {"rm -rf"}}},
         "Program names may contain letters, digits, dot, dash and underscore only"},
        {{{"allowedCommands", texts(11)}}, "Allow at most 10 programs"},
        {{{"tavrelSkills", {"bug-fix"}}}, ""},
        {{{"tavrelSkills", {"juggling"}}}, "Choose skills from the Tavrel skill list"},
        {{{"accountId", "codex"}, {"model", "gpt-5"}}, ""},
        {{{"accountId", "auto"}, {"model", "sonnet"}}, ""},
        {{{"accountId", "codex"}, {"model", "sonnet"}},
         "The selected model belongs to another provider. Choose this account's model or its official CLI "
         "default."},
        {{{"effort", "ultra"}}, ""},
        {{{"effort", "enormous"}}, "Effort must be low, medium, high, xhigh or max"},
        {{{"promotionKit", "yes"}}, "Marketing kit selection must be on or off"},
        {{{"historyAccess", "some"}}, "History access must be project, all or off"},
        {{{"juniors", {"a", "b", "c"}}}, ""},
        {{{"juniors", {"a", "b", "c", "d"}}}, "An agent can have at most 3 juniors"},
        {{{"juniors", {"own"}}}, "Juniors must be other existing agents"},
        {{{"juniors", {"nobody"}}}, "Juniors must be other existing agents"},
        {{{"testCommand", "make\nrm"}}, "The check command must be one line up to 300 characters"},
        {{{"publishChannels", {"publish-channel:1"}}}, ""},
        {{{"publishChannels", {"publish-channel:2"}}}, "Publishing channels must be existing channels"},
        {{{"publishChannels", Json::array_t(11, "publish-channel:1")}},
         "An agent can have up to ten channels"},
        {{{"fallbackAccounts", {"codex", 5}}}, "Fallback accounts must be up to 4 existing accounts"},
        {{{"advisorId", "a"}}, ""},
        {{{"advisorId", "own"}}, "The advisor must be another existing agent"},
        {{{"tools", {{"web", false}}}}, ""},
        {{{"tools", {{"rocket", false}}}}, "Unknown tool switch"},
        {{{"plugins", {""}}}, "Choose up to 100 plugins by name"},
        {{{"avatar", "data:text/html,x"}}, "Use a catalog avatar or PNG/JPEG/WebP/GIF up to 4 MiB"},
    };
    for (const auto& [members, message] : cases)
        EXPECT_EQ(save_agent(members), message) << members;
}

TEST_F(RecordChecks, DisableThePersonalSetupWhenRightsAreWidened) {
    const auto setup = [&] { return base::member(*load_record(db, Table::agents, "own"), "personalSetup"); };
    save_agent({{"permission", "work"}});
    EXPECT_EQ(setup(), nullptr);
    save_agent({{"permission", "full"}});
    EXPECT_EQ(setup(), false);
    save_agent({{"permission", "full"}});
    EXPECT_EQ(setup(), nullptr);
}

TEST_F(RecordChecks, KeepCheckResultsIfTheConnectionIsUnchanged) {
    Json account{{"id", "one"},           {"alias", "One"},       {"method", "codex"},
                 {"provider", "openai"},  {"profile", "default"}, {"status", "connected"},
                 {"models", {"invented"}}};
    EXPECT_EQ(save("accounts", account), "");
    Json stored = *load_record(db, Table::accounts, "one");
    EXPECT_EQ(stored["status"], "not-configured");
    EXPECT_EQ(stored["models"], Json::array());

    stored.update({{"status", "connected"}, {"models", {"gpt-5"}}});
    save_record(db, Table::accounts, stored);
    account["alias"] = "Renamed";
    EXPECT_EQ(save("accounts", account), "");
    stored["alias"] = "Renamed";
    EXPECT_EQ(*load_record(db, Table::accounts, "one"), stored);

    account["id"] = "two";
    EXPECT_EQ(save("accounts", account),
              "The default CLI identity is already assigned to another account. Use an isolated profile for "
              "a separate "
              "login.");
    account["profile"] = "isolated";
    EXPECT_EQ(save("accounts", account), "");
    account["id"] = "one";
    EXPECT_EQ(save("accounts", account), "");
    stored = *load_record(db, Table::accounts, "one");
    EXPECT_EQ(stored["status"], "not-configured") << "the new profile has no sign-in yet";
    EXPECT_EQ(stored["models"], Json::array());
    account["token"] = "secret";
    EXPECT_EQ(save("accounts", account), "Keys are stored separately, never in account metadata");
}

TEST_F(RecordChecks, RequireAnExistingProjectFolder) {
    const std::string folder = test.folder.path;
    base::write_file(folder + "/file", "");
    constexpr const char* unavailable =
        "The project folder is unavailable. Choose an existing folder or leave it empty.";
    const std::pair<Json, const char*> cases[] = {
        {Json::object(), ""},
        {{{"folder", ""}}, ""},
        {{{"folder", folder}}, ""},
        {{{"folder", "~"}}, ""},
        {{{"folder", "~/not-there"}}, unavailable},
        {{{"folder", folder + "/file"}}, unavailable},
        {{{"folder", folder + "/none"}}, unavailable},
    };
    for (const auto& [project, message] : cases)
        EXPECT_EQ(failure_of([&] { chat::check_project_folder(project); }), message) << project;
}

}  // namespace
