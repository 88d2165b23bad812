#include "tools/server.h"

#include <gtest/gtest.h>
#include <tavrel_version.h>

#include "platform/child.h"
#include "platform/folders.h"

namespace tools {
namespace {

platform::Outcome start(std::vector<std::string> arguments, const std::string& input) {
    arguments.insert(arguments.begin(), platform::executable_path().parent_path() / "tavrel");
    return platform::run_program({.arguments = std::move(arguments)}, input);
}

struct Exchange {
    const char* what;
    std::vector<std::string> arguments;
    std::string input;
    std::string output;
    std::string errors = {};  // empty: the server exits with 0
};

std::string request(const std::string& id, const std::string& method, const std::string& rest = {}) {
    return R"({"jsonrpc":"2.0","id":)" + id + R"(,"method":")" + method + "\"" + rest + "}\n";
}

std::string ping(std::size_t length) {
    const std::string line = request("1", "ping");
    return std::string(length - line.size(), ' ') + line;
}

const std::string pong = R"({"id":1,"jsonrpc":"2.0","result":{}})"
                         "\n";

TEST(ToolServer, AnswersOneRequestPerLine) {
    const std::vector<std::string> projects{"--projects-mcp", "/tmp", "a|b", "-"};
    const std::vector<std::string> skills{"--tavrel-skills-mcp", "ignored"};
    const Exchange cases[] = {
        {"the client's protocol version comes back", projects,
         request("\"x\"", "initialize", R"(,"params":{"protocolVersion":"2025-06-18"})"),
         R"({"id":"x","jsonrpc":"2.0","result":{"capabilities":{"tools":{}},"protocolVersion":"2025-06-18","serverInfo":{"name":"tavrel-projects","version":"1.0.0"}}})"
         "\n"},
        {"some servers know one version only", skills,
         request("1", "initialize", R"(,"params":{"protocolVersion":"2025-06-18"})"),
         R"({"id":1,"jsonrpc":"2.0","result":{"capabilities":{"tools":{}},"protocolVersion":"2024-11-05","serverInfo":{"name":"tavrel-skills","version":")" +
             std::string{platform::version} +
             R"("}}})"
             "\n"},
        {"what is no request gets no answer", projects,
         "\n  \n[1]\n7\n{\"id\":\n{\"id\":1} {\"id\":2}\n"
         R"({"method":"notifications/initialized"})"
         "\r\n" +
             ping(60),
         pong},
        {"a null id and a missing line feed", projects, R"({"id":null,"method":"ping"})",
         R"({"id":null,"jsonrpc":"2.0","result":{}})"
         "\n"},
        {"unknown methods", projects,
         request("1", "resources/list") + R"({"id":2,"method":3})"
                                          "\n",
         R"({"error":{"code":-32601,"message":"Unsupported method"},"id":1,"jsonrpc":"2.0"})"
         "\n"
         R"({"error":{"code":-32601,"message":"Unsupported method"},"id":2,"jsonrpc":"2.0"})"
         "\n"},
        {"lists that some servers have", skills, request("1", "resources/list") + request("2", "prompts/get"),
         R"({"id":1,"jsonrpc":"2.0","result":{"resources":[]}})"
         "\n"
         R"({"error":{"code":-32601,"message":"Unknown method"},"id":2,"jsonrpc":"2.0"})"
         "\n"},
        {"an unknown tool", projects, request("1", "tools/call"),
         R"({"id":1,"jsonrpc":"2.0","result":{"content":[{"text":"Unknown tool","type":"text"}],"isError":true}})"
         "\n"},
        {"the longest line", skills, ping(8192), pong},
        {"a line past the limit ends some servers", skills, ping(8193) + ping(60), "",
         "MCP request too large\n"},
        {"others drop it", projects, std::string(70'000, 'x').append("\n").append(ping(60)), pong},
        {"bytes that are no text", projects, ping(60) + "\xff\n" + ping(60), pong, "MCP input failed\n"},
        {"the end at once", projects, "", ""},
    };
    for (const Exchange& exchange : cases) {
        const platform::Outcome outcome = start(exchange.arguments, exchange.input);
        EXPECT_EQ(outcome.output, exchange.output) << exchange.what;
        EXPECT_EQ(outcome.errors, exchange.errors) << exchange.what;
        EXPECT_EQ(outcome.status, exchange.errors.empty() ? 0 : 1) << exchange.what;
    }
}

// Claude Code withholds longer answers from its model unless the tool's entry allows them.
TEST(ToolServer, DeclaresToolsWithLongResults) {
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"--files-mcp", "/tmp"}, "read_attachment"},
        {{"--projects-mcp", "/tmp", "a", "-"}, "read_file"},
        {{"--work-folder-mcp", "/tmp"}, "read_file"},
        {{"--approval-mcp", "/tmp", "run"}, "approve"},
    };
    for (const auto& [arguments, name] : cases) {
        const Json reply = Json::parse(start(arguments, request("1", "tools/list")).output);
        const Json& tools = reply["result"]["tools"];
        const auto tool = std::find_if(tools.begin(), tools.end(),
                                       [&](const Json& entry) { return entry["name"] == name; });
        ASSERT_NE(tool, tools.end()) << arguments[0];
        EXPECT_EQ((*tool)["_meta"]["anthropic/maxResultSizeChars"], 500'000) << arguments[0];
    }
}

TEST(ToolServer, ReportsMissingArguments) {
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"--mail-mcp", "x"}, "Usage: --mail-mcp <workspace.sqlite3> <channel id>"},
        {{"--files-mcp"}, "Usage: --files-mcp <folder>"},
        {{"--vision-mcp"}, "Missing board tools folder"},
        {{"--agents-mcp"}, "Usage: --agents-mcp <folder>"},
        {{"--history-mcp", "x"}, "Usage: --history-mcp <workspace.sqlite3> <project id or *>"},
        {{"--approval-mcp", "x"}, "Usage: --approval-mcp <data dir> <run id>"},
        {{"--projects-mcp", "x", "y"}, "Usage: --projects-mcp <base> <allowed|names> <target or ->"},
        {{"--work-folder-mcp"}, "Usage: --work-folder-mcp <work folder>"},
        {{"--work-programs-mcp"}, "Missing sandbox policy"},
        {{"--promotion-media-mcp", "x"}, "Missing managed media scope"},
        {{"--reviewed-skill-reader"}, "Missing skill workspace"},
    };
    for (const auto& [arguments, sentence] : cases) {
        const platform::Outcome outcome = start(arguments, "");
        EXPECT_EQ(outcome.errors, sentence + "\n");
        EXPECT_EQ(outcome.output, "");
        EXPECT_EQ(outcome.status, 1);
    }
}

}  // namespace
}  // namespace tools
