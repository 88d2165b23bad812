#include <gmock/gmock.h>

#include "base/failure.h"
#include "base/text.h"
#include "platform/folders.h"
#include "providers/acp/account_migration.h"
#include "providers/acp/acp.h"
#include "providers/acp/models.h"
#include "providers/acp/session.h"
#include "providers/home.h"
#include "providers/turn.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace providers::acp;
using store::Rights;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr const char* folder = "/home/ann/work";

Request request(Rights rights) {
    return {.prompt = {{{"type", "text"}, {"text", "see @/go"}}},
            .folder = folder,
            .servers = Json::array(),
            .permissions = {.rights = rights,
                            .folder = folder,
                            .tools = {"mcp__tavrel_history__search_history", "mcp__user_notes"}},
            .has_gemini_restrictions = true};
}

// Messages and results of a recorded session in which the user denies every request.
struct SessionRecord {
    std::vector<Json> sent;
    std::vector<std::string> asked;
    std::vector<std::string> steps;
    std::vector<std::string> failed;
    std::string text;

    std::string mode() const {
        for (const Json& message : sent)
            if (base::text_equals(message, "method", "session/set_mode"))
                return std::string{base::text(message["params"], "modeId")};
        return "";
    }
    // Returns how the requests were answered: "allow", "reject" …
    std::vector<std::string> outcomes() const {
        std::vector<std::string> chosen;
        for (const Json& message : sent)
            if (const Json& outcome = base::member(base::member(message, "result"), "outcome");
                outcome.is_object())
                chosen.emplace_back(base::text(outcome, "optionId", "cancelled"));
        return chosen;
    }
};

SessionRecord replay(const std::string& program, Rights rights) {
    Session session{request(rights)};
    SessionRecord record{{session.begin()}, {}, {}, {}, {}};
    const auto file = platform::executable_path().parent_path() / "standins" / "acp" / (program + ".jsonl");
    const std::string lines = base::read_file(file, 1 << 20);
    for (const std::string_view line : base::lines(lines)) {
        MessageEffects effects = session.receive(*base::parse_json(line));
        for (Json& reply : effects.replies)
            record.sent.push_back(std::move(reply));
        for (const Json& step : effects.activity)
            record.steps.push_back(std::string{base::text(step, "kind")} + ": " +
                                   std::string{base::text(step, "text")});
        if (effects.tool_result && effects.tool_result->failed)
            record.failed.push_back(effects.tool_result->call + ": " + effects.tool_result->text);
        record.text += effects.text;
        if (!effects.permission_request) continue;
        record.asked.emplace_back(base::text(effects.permission_request->approval_request, "tool_name"));
        record.sent.push_back(session.answer(*effects.permission_request, false));
    }
    return record;
}

TEST(AcpSession, RestrictsEachProgramToItsRights) {
    using Names = std::vector<std::string>;
    const struct {
        const char* program;
        Rights rights;
        const char* mode;
        Names asked;
        Names outcomes;
    } cases[] = {
        {"claude", Rights::asks, "default", {"execute", "edit"}, {"allow-once", "reject", "reject"}},
        {"claude", Rights::files, "default", {"execute", "edit"}, {"allow-once", "reject", "reject"}},
        {"claude", Rights::answers, "default", {}, {"allow-once", "reject", "reject"}},
        {"claude", Rights::everything, "bypassPermissions", {}, {"allow-once", "allow-once", "allow-once"}},
        {"codex", Rights::asks, "read-only", {"execute"}, {"allow_once", "cancel"}},
        {"codex", Rights::answers, "read-only", {}, {"allow_once", "cancel"}},
        {"gemini", Rights::asks, "default", {"edit", "execute"}, {"proceed_once", "cancel", "cancel"}},
        {"gemini", Rights::files, "default", {"execute"}, {"proceed_once", "proceed_once", "cancel"}},
        {"opencode", Rights::files, "tavrel", {"", "execute"}, {"once", "reject", "reject"}},
    };
    for (const auto& [program, right, mode, asked, outcomes] : cases) {
        const SessionRecord record = replay(program, right);
        EXPECT_EQ(record.mode(), mode) << program;
        EXPECT_EQ(record.asked, asked) << program << static_cast<int>(right);
        EXPECT_EQ(record.outcomes(), outcomes) << program << static_cast<int>(right);
    }
}

TEST(AcpSession, RejectsRequestsForFilesAndTerminals) {
    const std::vector<Json> sent = replay("opencode", Rights::everything).sent;  // it asks to write a file
    EXPECT_TRUE(std::ranges::any_of(sent, [](const Json& reply) {
        return base::member(base::member(reply, "error"), "code") == -32601;
    }));
}

TEST(AcpSession, DescribesToolCallsAsSteps) {
    EXPECT_THAT(replay("claude", Rights::asks).steps,
                ElementsAre("tool: tavrel_history · search_history", "terminal: id > shell-ran.txt",
                            "file: Write /home/ann/outside.txt"));
    EXPECT_THAT(replay("codex", Rights::asks).steps,
                ElementsAre("tool: tavrel_history · search_history", "terminal: id > shell-ran.txt",
                            "terminal: id > /home/ann/outside.txt"));
    EXPECT_THAT(replay("claude", Rights::asks).text, HasSubstr("the file.\n\nI will write"));
}

TEST(AcpSession, ReportsFailedToolCalls) {
    EXPECT_THAT(replay("claude", Rights::asks).failed,
                Contains("toolu_1: User refused permission to run tool"));
    EXPECT_THAT(replay("codex", Rights::asks).failed,
                ElementsAre("call_0: user cancelled MCP tool call", "call_3: "));
}

TEST(AcpSession, RefusesGeminiWithoutItsRestrictions) {
    Request unprepared = request(Rights::asks);
    unprepared.has_gemini_restrictions = false;
    Session session{std::move(unprepared)};
    const Json gemini = {{"id", 1},
                         {"result", {{"protocolVersion", 1}, {"agentInfo", {{"name", "gemini-cli"}}}}}};
    EXPECT_THAT(failure_of([&] { session.receive(gemini); }), HasSubstr("chosen by name"));
}

TEST(AcpSession, KeepsClaudeCodeFromIncludingMentionedFiles) {
    for (const Json& message : replay("claude", Rights::everything).sent) {
        if (!base::text_equals(message, "method", "session/prompt")) continue;
        const Json& parts = message["params"]["prompt"];
        ASSERT_EQ(parts.size(), 2u);
        EXPECT_EQ(parts[0]["text"], "see @/");
        EXPECT_EQ(parts[1]["text"], "go");
        return;
    }
    FAIL() << "no prompt was sent";
}

// An agent can write anything into its input, its titles and the names of its tools.
TEST(AcpPermissions, AreNotExtendedByTextsOfTheAgent) {
    const auto judged = [](Rights rights, const char* call, const Quirks* quirks = nullptr) {
        const Json tool_call = *base::parse_json(call);
        return check_permission(request(rights).permissions, tool_call, tool_of(quirks, tool_call));
    };
    const char* const own_name =
        R"({"rawInput":{"ServerName":"tavrel_history","ToolName":"search_history"}})";
    EXPECT_EQ(judged(Rights::answers, own_name), Verdict::allow);
    const Quirks* const claude =
        quirks_of({{"agentInfo", {{"name", "@agentclientprotocol/claude-agent-acp"}}}});
    const std::tuple<Rights, const char*, const Quirks*, Verdict> cases[] = {
        {Rights::answers, own_name, claude, Verdict::deny},
        {Rights::answers, R"({"rawInput":{"ServerName":"tavrel_history","ToolName":"search_history","x":1}})",
         nullptr, Verdict::deny},
        {Rights::answers, R"({"kind":"read","rawInput":{"command":"rm a"}})", nullptr, Verdict::deny},
        {Rights::answers, R"({"kind":"read","locations":[{"path":"/home/ann/.ssh/id"}]})", nullptr,
         Verdict::deny},
        {Rights::answers, R"({"kind":"read","locations":[{"path":"a.txt"}]})", nullptr, Verdict::allow},
        {Rights::files, R"({"kind":"edit","locations":[{"path":"/home/ann/work/a"}]})", nullptr,
         Verdict::allow},
        {Rights::files, R"({"kind":"edit","locations":[{"path":"/home/ann/work/a/.git/hooks/x"}]})", nullptr,
         Verdict::ask},
        {Rights::files, R"({"kind":"edit","locations":[{"path":"/home/ann/work/../b"}]})", nullptr,
         Verdict::ask},
        {Rights::files, R"({"kind":"edit","locations":[{"path":"a"}],"rawInput":{"file_path":"/etc/a"}})",
         nullptr, Verdict::ask},
        {Rights::answers, R"({"kind":"read","rawInput":{"paths":["a","/home/ann/.ssh/id"]}})", nullptr,
         Verdict::deny},
        {Rights::files, R"({"kind":"edit","rawInput":{"path":"a","files":[{"filePath":"/etc/a"}]}})", nullptr,
         Verdict::ask},
        {Rights::files, R"({"kind":"edit","rawInput":{"files":[{"filePath":"a","before":"/x"}]}})", nullptr,
         Verdict::allow},
        {Rights::files, R"({"kind":"edit","title":"Edit a"})", nullptr, Verdict::ask},
        {Rights::files, R"({"kind":"think","name":"mcp__user_notes__add"})", claude, Verdict::allow},
        {Rights::files, R"({"kind":"other","name":"mcp__user_notes2__add"})", claude, Verdict::ask},
    };
    for (const auto& [right, call, quirks, verdict] : cases)
        EXPECT_EQ(judged(right, call, quirks), verdict) << call;
}

TEST(AcpPermissions, AlwaysRequireApprovalForAutorunFiles) {
    Request asks = request(Rights::asks);
    asks.permissions.always_allowed = {"edit"};
    const auto judged = [&](const char* path) {
        return check_permission(asks.permissions, {{"kind", "edit"}, {"locations", {{{"path", path}}}}},
                                std::nullopt);
    };
    EXPECT_EQ(judged("notes.txt"), Verdict::allow);
    EXPECT_EQ(judged(".vscode/tasks.json"), Verdict::ask);
}

TEST(AcpPermissions, DenyDisabledToolsDespiteFullAccess) {
    Request free = request(Rights::everything);
    free.permissions.disabled_groups = {"shell"};
    Session session{free};
    session.receive(
        {{"id", 1}, {"result", {{"protocolVersion", 1}, {"agentInfo", {{"name", "codex-acp"}}}}}});
    const MessageEffects opened = session.receive(*base::parse_json(
        R"({"id":2,"result":{"sessionId":"s","modes":{"availableModes":[{"id":"agent-full-access"},{"id":"read-only"}]}}})"));
    ASSERT_EQ(opened.replies.size(), 1);  // nothing else is sent until the program has confirmed the mode
    EXPECT_EQ(opened.replies[0]["params"]["modeId"], "read-only");
    EXPECT_EQ(check_permission(free.permissions, {{"kind", "execute"}}, std::nullopt), Verdict::deny);
    EXPECT_EQ(check_permission(free.permissions, {{"kind", "edit"}}, std::nullopt), Verdict::allow);
    EXPECT_EQ(failure_of([&] { session.receive({{"id", 4}, {"error", {{"code", 1}}}}); }), cannot_restrict);
}

TEST(AcpPermissions, RequireApprovalForLinksOutOfTheFolder) {
    const std::filesystem::path work = std::filesystem::path{testing::TempDir()} / base::new_uuid();
    std::filesystem::create_directories(work);
    std::filesystem::create_symlink("/etc", work / "here");
    std::filesystem::create_symlink("/tmp/not there yet", work / "new");
    const Permissions limits{.rights = Rights::files, .folder = std::filesystem::canonical(work)};
    for (const char* const path : {"here/hosts", "new", "/tmp"})
        EXPECT_EQ(
            check_permission(limits, {{"kind", "edit"}, {"locations", {{{"path", path}}}}}, std::nullopt),
            Verdict::ask);
    EXPECT_EQ(check_permission(limits, {{"kind", "edit"}, {"locations", {{{"path", "a"}}}}}, std::nullopt),
              Verdict::allow);
    std::filesystem::remove_all(work);
}

// OpenCode names the file in its first message, and then asks with empty members.
TEST(AcpToolCalls, KeepEarlierDetailsIfAnUpdateIsEmpty) {
    ToolCalls calls;
    calls.add({{"toolCallId", "1"}, {"kind", "read"}, {"locations", {{{"path", "/home/ann/key"}}}}});
    const Json call =
        calls.add({{"toolCallId", "1"}, {"locations", Json::array()}, {"rawInput", Json::object()}});
    EXPECT_EQ(check_permission(request(Rights::files).permissions, call, std::nullopt), Verdict::ask);
}

TEST(AcpSession, CancelsOpenPermissionRequestsWhenStopped) {
    Session session{request(Rights::asks)};
    EXPECT_FALSE(session.stop());
    session.receive({{"id", 1}, {"result", {{"protocolVersion", 1}}}});
    session.receive({{"id", 2}, {"result", {{"sessionId", "s"}}}});
    const MessageEffects effects = session.receive(*base::parse_json(
        R"({"id":"q","method":"session/request_permission","params":{"toolCall":{"toolCallId":"1","kind":"execute"},)"
        R"("options":[{"optionId":"yes","kind":"allow_once"}]}})"));
    ASSERT_TRUE(effects.permission_request);
    EXPECT_EQ((*session.stop())["method"], "session/cancel");
    EXPECT_EQ(session.answer(*effects.permission_request, true)["result"]["outcome"],
              Json({{"outcome", "cancelled"}}));
    EXPECT_EQ(failure_of([&] {
                  session.receive({{"id", 3}, {"result", {{"stopReason", "cancelled"}}}});
              }),
              "Run cancelled");
}

TEST(AcpSession, ShowsTheCommandOfAFileChangeForApproval) {
    const auto shown_input = [](const char* raw) {
        Session session{request(Rights::asks)};
        session.receive({{"id", 1}, {"result", {{"protocolVersion", 1}}}});
        session.receive({{"id", 2}, {"result", {{"sessionId", "s"}}}});
        const Json change = {{"type", "diff"}, {"path", "a"}, {"oldText", ""}, {"newText", "b"}};
        const Json call = {{"toolCallId", "1"},
                           {"kind", "edit"},
                           {"content", {change}},
                           {"rawInput", *base::parse_json(raw)}};
        const MessageEffects effects =
            session.receive({{"id", "q"},
                             {"method", "session/request_permission"},
                             {"params", {{"toolCall", call}, {"options", Json::array()}}}});
        return effects.permission_request->approval_request["input"]["input"];
    };
    EXPECT_EQ(shown_input(R"({"command":"rm b"})"), Json({{"command", "rm b"}}));
    EXPECT_EQ(shown_input(R"({"content":"b"})"), nullptr);
}

TEST(AcpModels, AreSelectedByTheNamesOfTheProgram) {
    const Json session = {{"models",
                           {{"currentModelId", "m[high]"},
                            {"availableModels",
                             {{{"modelId", "m[low]"}},
                              {{"modelId", "m[high]"}},
                              {{"modelId", "m[medium]"}},
                              {{"modelId", "x[fast]"}}}}}}};
    EXPECT_EQ(read_models(session),
              Json({{"models", {"m", "x[fast]"}}, {"modelEfforts", {{"m", {"low", "medium", "high"}}}}}));
    const auto chosen = [&](const char* model, const char* effort) {
        const auto choice = choose_model(session, model, effort);
        return choice ? std::string{base::text((*choice)["params"], "modelId")} : "";
    };
    EXPECT_EQ(chosen("m", "low"), "m[low]");
    EXPECT_EQ(chosen("m", ""), "m[high]");
    EXPECT_EQ(chosen("x[fast]", "low"), "x[fast]");
    EXPECT_EQ(chosen(" ", "low"), "");
    Json by_setting = {
        {"configOptions",
         {{{"id", "model"},
           {"category", "model"},
           {"options", {{{"value", "default"}}, {{"value", "opus"}}}}},
          {{"id", "effort"}, {"category", "thought_level"}, {"options", {{{"value", "low"}}}}}}}};
    EXPECT_EQ(read_models(by_setting), Json({{"models", {"opus"}}, {"modelEfforts", {{"opus", {"low"}}}}}));
    by_setting["models"] = {{"availableModels", {{{"modelId", "opus"}}}}};
    EXPECT_EQ((*choose_model(by_setting, "opus", ""))["method"], "session/set_config_option")
        << "session/set_model would change future sessions, too";
}

TEST(AcpSession, SelectsModelAndEffortBeforeThePrompt) {
    const auto option = [](const char* category, const std::vector<std::string>& values) {
        Json options = Json::array();
        for (const std::string& value : values)
            options.push_back({{"value", value}});
        return Json{{"id", category}, {"category", category}, {"options", std::move(options)}};
    };
    Request new_request = request(Rights::everything);
    new_request.model = "new";
    new_request.effort = "max";
    Session session{std::move(new_request)};
    const auto replies = [&](int id, const Json& result) {
        std::vector<std::string> sent;
        for (const Json& message : session.receive({{"id", id}, {"result", result}}).replies)
            sent.push_back(std::string{base::text(message, "method")} + ' ' +
                           std::string{base::text(message["params"], "value")});
        return sent;
    };
    replies(1, {{"protocolVersion", 1}});
    const Json models = option("model", {"old", "new"});
    EXPECT_THAT(
        replies(2, {{"sessionId", "s"}, {"configOptions", {models, option("thought_level", {"low"})}}}),
        ElementsAre("session/set_config_option new"));
    EXPECT_THAT(replies(5, {{"configOptions", {models, option("thought_level", {"low", "max"})}}}),
                ElementsAre("session/set_config_option max", "session/prompt "));
}

// Other programs may never answer it.
TEST(AcpSession, WaitsForTheAnswerToSetModelOnlyFromCodex) {
    for (const auto& [agent, last] :
         {std::pair{"codex-acp", "session/set_model"}, {"other", "session/prompt"}}) {
        Request new_request = request(Rights::everything);
        new_request.model = "new";
        Session session{std::move(new_request)};
        session.receive({{"id", 1}, {"result", {{"protocolVersion", 1}, {"agentInfo", {{"name", agent}}}}}});
        const Json models = {{"availableModels", {{{"modelId", "new"}}}}};
        const MessageEffects effects =
            session.receive({{"id", 2}, {"result", {{"sessionId", "s"}, {"models", models}}}});
        EXPECT_EQ(effects.replies.back()["method"], last) << agent;
    }
}

TEST(AcpToolCalls, KeepOnlyTheChangedPartOfAFile) {
    std::string before, after;
    for (int line = 0; line < 1000; ++line) {
        before += "line " + std::to_string(line) + "\n";
        after += line == 500 ? "new\n" : "line " + std::to_string(line) + "\n";
    }
    const Change change = changed_part(before, after);
    EXPECT_EQ(change.before, "line 497\nline 498\nline 499\nline 500\nline 501\nline 502\nline 503\n");
    EXPECT_EQ(change.after, "line 497\nline 498\nline 499\nnew\nline 501\nline 502\nline 503\n");
    EXPECT_EQ(changed_part("", "a").after, "a");
}

TEST(AcpAccountMigration, SeparatesModelsAndEfforts) {
    TestWorkspace test;
    const auto save = [&](const Json& account) {
        store::save_record(*test.lock(), store::Table::accounts, account);
    };
    save({{"id", "old"}, {"method", "acp"}, {"models", {"large[low]", "large[high]", "small"}}});
    save({{"id", "plain"}, {"method", "acp"}, {"models", {"small"}}});
    migrate_model_efforts(*test.workspace);
    const store::Record account = store::load_record(*test.lock(), store::Table::accounts, "old");
    EXPECT_EQ((*account)["models"], Json::array({"large", "small"}));
    EXPECT_EQ((*account)["modelEfforts"]["large"], Json::array({"low", "high"}));
    EXPECT_FALSE(store::load_record(*test.lock(), store::Table::accounts, "plain")->contains("modelEfforts"));
}

}  // namespace
