#include <gtest/gtest.h>

#include "providers/claude/claude.h"

namespace {

Json uses(const char* tool, const Json& input) {
    return {{"type", "tool_use"}, {"name", tool}, {"input", input}};
}
providers::AgentEvent read(const std::vector<Json>& content, const Json& plan = nullptr) {
    return providers::read_claude_event({{"type", "assistant"}, {"message", {{"content", content}}}}, plan);
}

TEST(ClaudeEvents, DescribeToolCallsAsSteps) {
    const struct {
        Json part;
        const char* kind;
        std::string text;
    } cases[] = {
        {{{"type", "text"}, {"text", std::string(700, 'x')}}, "say", std::string(600, 'x')},
        {uses("Bash", {{"command", "make \n\t all"}}), "terminal", "make all"},
        {uses("Grep", {{"pattern", "x"}}), "read", "Grep x"},
        {uses("WebSearch", {{"query", "rain"}}), "web", "Search: rain"},
        {uses("mcp__tavrel_agents__save_plan", nullptr), "tool", "mcp__tavrel_agents · save_plan"},
        {uses("mcp__tavrel_work_programs__execute", {{"program", "npm"}, {"args", {"run", "test"}}}),
         "terminal", "npm run test"},
        {uses("mcp__playwright__browser_click", nullptr), "browser", "browser_click "},
    };
    for (const auto& [part, kind, text] : cases) {
        const Json shown = read({part}).activity.at(0);
        EXPECT_EQ(shown["kind"], kind);
        EXPECT_EQ(shown["text"], text);
    }
}

TEST(ClaudeEvents, OmitTextsOfSubagentsFromTheAnswer) {
    Json event = {{"type", "stream_event"}, {"event", {{"delta", {{"type", "text_delta"}, {"text", "Hi"}}}}}};
    EXPECT_EQ(providers::read_claude_event(event, nullptr).delta, "Hi");
    event["parent_tool_use_id"] = "toolu_1";
    EXPECT_EQ(providers::read_claude_event(event, nullptr).delta, "");
}

TEST(ClaudeEvents, ContainTheOutputOfCommands) {
    Json command = uses("Bash", {{"command", "make"}});
    command["id"] = "toolu_1";
    EXPECT_EQ(read({command}).activity.at(0)["call"], "toolu_1");
    const auto printed = [](const Json& content) {
        const Json part{{"type", "tool_result"}, {"tool_use_id", "toolu_1"}, {"content", content}};
        const Json event{{"type", "user"}, {"message", {{"content", {part}}}}};
        return providers::read_claude_event(event, nullptr).tool_results.at(0).text;
    };
    EXPECT_EQ(printed("Exit code 2\nno rule"), "Exit code 2\nno rule");
    EXPECT_EQ(printed({{{"type", "text"}, {"text", "done"}}}), "done");
}

// Another account can then continue the work.
TEST(ClaudeEvents, DetectTheUsageLimitByItsStatus) {
    const auto is_used_up = [](int status) {
        const Json event{{"type", "result"},
                         {"is_error", true},
                         {"api_error_status", status},
                         {"result", "Come back on Monday"}};
        return providers::read_claude_event(event, nullptr).is_limit;
    };
    EXPECT_TRUE(is_used_up(429));
    EXPECT_FALSE(is_used_up(500));
}

TEST(ClaudeEvents, TriggerARetryWithoutInvalidUserSettings) {
    const providers::AgentEvent read = providers::read_claude_event(
        Json::parse(
            R"({"type":"system","subtype":"informational","content":"Claude Code is blocking every prompt",
            "prompt_submit_outcome":{"kind":"no_verdict","no_verdict_kind":"personal_config_refused"}})"),
        nullptr);
    platform::Program start;
    EXPECT_TRUE(providers::prepare_claude_retry(start, read.failure.value()));
    EXPECT_EQ(start.arguments, std::vector<std::string>{"--setting-sources=project,local"});
    EXPECT_FALSE(providers::prepare_claude_retry(start, read.failure.value()));
}

TEST(ClaudeEvents, UpdateThePlan) {
    Json plan =
        read({uses("TaskCreate", {{"subject", "Look\n around"}}), uses("TaskCreate", {{"subject", "Build"}})})
            .plan.value();
    EXPECT_EQ(plan, (Json{{{"text", "Look around"}, {"status", "pending"}},
                          {{"text", "Build"}, {"status", "pending"}}}));
    const auto update = [&](const char* id) {
        return read({uses("TaskUpdate", {{"taskId", id}, {"status", "completed"}})}, plan).plan;
    };
    EXPECT_EQ(update("2").value()[1]["status"], "completed");
    for (const char* const id : {"0", "3", "x", ""})
        EXPECT_FALSE(update(id)) << id;

    // The numbers of the steps continue in the next message of a chat.
    const Json made{{"type", "user"}, {"tool_use_result", {{"task", {{"id", "3"}, {"subject", "Build"}}}}}};
    plan = providers::read_claude_event(made, plan).plan.value();
    EXPECT_FALSE(update("2"));
    EXPECT_EQ(update("3").value()[1]["status"], "completed");
    const Json left = read({uses("TaskUpdate", {{"taskId", "3"}, {"status", "deleted"}})}, plan).plan.value();
    EXPECT_EQ(left, (Json{{{"text", "Look around"}, {"status", "pending"}}}));

    EXPECT_FALSE(read({uses("mcp__tavrel_agents__show_steps", {{"steps", Json::array()}})}, plan).plan);
    EXPECT_TRUE(read({uses("TodoWrite", {{"todos", Json::array()}})}, plan).plan.value().empty());
}

}  // namespace
