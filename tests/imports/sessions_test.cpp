#include "import/sessions.h"

#include <fstream>

#include "import/local_work.h"
#include "imports/importing_user.h"
#include "store/failure_of.h"

using namespace testing;

namespace {

constexpr const char* hello = R"({"type":"user","uuid":"1","message":{"role":"user","content":"Hello"}})";

Json read(const std::string& provider, const std::vector<std::string>& lines) {
    const std::string text = base::join(lines, "\n");
    const imports::Stream stream = [text, at = std::size_t{0}](char* bytes, std::size_t requested) mutable {
        const std::size_t count = text.copy(bytes, requested, at);
        at += count;
        return count;
    };
    return imports::read_session(stream, provider, false, "by-name");
}

TEST(Sessions, ContainOnlyMessagesOfUserAndAgent) {
    const Json session = read(
        "claude-code",
        {R"({"type":"summary","cwd":"/shop"})", hello,
         R"({"type":"assistant","uuid":"2","message":{"role":"assistant","content":[{"type":"text","text":"Hi"},{"type":"tool_use"},{"type":"text","text":"there"}]}})",
         R"({"type":"user","uuid":"3","message":{"role":"user","content":[{"type":"tool_result","content":"long"}]}})",
         R"({"type":"user","uuid":"1","timestamp":"later","message":{"role":"user","content":"Hello \ud83d"}})"});
    EXPECT_EQ(session["id"], "by-name");
    EXPECT_EQ(session["title"], "Hello \uFFFD");
    EXPECT_EQ(session["sessionImport"]["omittedNonTextBlocks"], 2);
    ASSERT_THAT(session["messages"], SizeIs(2));
    EXPECT_EQ(session["messages"][0],
              (Json{{"id", "1"}, {"role", "user"}, {"content", "Hello \uFFFD"}, {"timestamp", "later"}}));
    EXPECT_EQ(session["messages"][1]["content"], "Hi\nthere");
}

TEST(Sessions, AreNamedAfterTheFirstRequest) {
    const auto message_line = [](const std::string& text) {
        return R"({"type":"response_item","payload":{"type":"message","role":"user","content":[{"type":"input_text","text":")" +
               text + R"("}]}})";
    };
    const auto title = [&](const std::vector<std::string>& lines) { return read("codex", lines)["title"]; };
    const std::string instructions =
        message_line("# AGENTS.md instructions for /home/eva/shop\\n\\nUse tabs.");
    EXPECT_EQ(title({instructions, message_line("<environment_context>"), message_line("Mend the till")}),
              "Mend the till");
    EXPECT_EQ(title({message_line("# AGENTS.md is too long")}), "# AGENTS.md is too long");
    EXPECT_EQ(title({instructions}), "Imported codex session");
}

TEST(Sessions, ThatAreInvalidReportTheReason) {
    const auto message_line = [](const std::string& provider, const std::vector<std::string>& lines) {
        return failure_of([&] { read(provider, lines); });
    };
    constexpr const char* malformed = "Malformed JSONL session; nothing was committed";
    const auto nested = [](int levels) {
        return R"({"a":)" + std::string(levels - 1, '[') + std::string(levels - 1, ']') + "}";
    };
    EXPECT_EQ(message_line("claude-code", {hello, "", hello}), malformed);
    EXPECT_EQ(message_line("claude-code", {hello, R"({"type":"us)"}), malformed);
    EXPECT_EQ(message_line("claude-code", {hello, nested(127)}), "");
    EXPECT_EQ(message_line("claude-code", {hello, nested(128)}), malformed);
    EXPECT_EQ(message_line("codex", {hello}),
              "No compatible user/assistant text in selected session; check the CLI source provider");
}

// Agents' session logs of a user who has worked in one folder.
struct LocalWork : Test {
    LocalWork() {
        ::setenv("QUARN_LOCAL_WORK_HOME", home.path.c_str(), 1);
        const std::filesystem::path claude = home.path / ".claude/projects/shop";
        std::filesystem::create_directories(claude);
        std::filesystem::copy(files / "home", home.path, std::filesystem::copy_options::recursive);
        std::ofstream{claude / "one.jsonl"}
            << R"({"type":"user","uuid":"1","cwd":"/home/ann/shop/","message":{"role":"user","content":"Prices?"}})";
        std::ofstream{claude / "cut.jsonl"} << R"({"cwd":"/home/ann/shop"})" << '\n' << "{\"type\":";
        std::ofstream{claude / "silent.jsonl"} << R"({"cwd":"/home/ann/shop"})";
    }
    ~LocalWork() override { ::unsetenv("QUARN_LOCAL_WORK_HOME"); }

    TestFolder home;
    ImportingUser ann;
};

TEST_F(LocalWork, BecomesAProjectWithItsSessions) {
    Json found = imports::list_local_work(*ann.workspace);
    ASSERT_THAT(found, SizeIs(1));
    found[0].erase("last");
    EXPECT_EQ(found[0], (Json{{"folder", "/home/ann/shop"},
                              {"name", "shop"},
                              {"exists", false},
                              {"codex", 2},
                              {"claude", 3},
                              {"project", nullptr}}));

    const Json adopted = ann.jobs.adopt(imports::load_local_work("/home/ann/shop"), "Flowers");
    EXPECT_EQ(adopted["created"], true);
    EXPECT_EQ(adopted["newConversations"], 3);
    EXPECT_EQ(adopted["skipped"], 1);
    auto chats = ann.chats();
    EXPECT_EQ(chats.at("Prices?")["organization"]["projectId"], adopted["projectId"]);
    // A subagent's log also contains the ids of its parent; its own id comes first.
    EXPECT_EQ(chats.at("SLOW question")["header"]["sourceId"], "01a0c0de-1111-7222-8333-444455556666");
    EXPECT_THAT(message_lines(chats.at("How do I water a cactus in winter?")), SizeIs(3));
    EXPECT_EQ(chats.at("SLOW question")["header"]["timestamp"], "2026-12-31T19:37:35.237Z");

    const Json again = ann.jobs.adopt(imports::load_local_work("/home/ann/shop"), "");
    EXPECT_EQ(again["created"], false);
    EXPECT_EQ(again["newConversations"], 0);
    EXPECT_EQ(again["newMessages"], 0);
    EXPECT_EQ(failure_of([] { imports::load_local_work("/gone"); }), "This folder has no sessions any more");
}

}  // namespace
