#include "tools/user_servers/mcp_client.h"

#include <algorithm>
#include <tavrel_version.h>

#include "base/failure.h"
#include "base/text.h"

namespace user_servers {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::size_t max_line_bytes = 1 << 20;
constexpr std::size_t max_tools = 100;
constexpr std::size_t max_description_characters = 200;

std::optional<std::string> error_in(const Json& answer) {
    if (!answer.contains("error")) return std::nullopt;
    return std::string{base::text(answer["error"], "message", "unknown error")};
}

bool has_name(const Json& tool) {
    const std::string_view name = base::text(tool, "name");
    return !name.empty() && name.size() <= 200;
}

Json summarize(const Json& tools) {
    Json summary = Json::array();
    for (const Json& tool : tools) {
        if (summary.size() == max_tools) break;
        summary.push_back({{"name", tool["name"]},
                           {"description", base::first_characters(base::text(tool, "description"),
                                                                  max_description_characters)}});
    }
    return summary;
}

}  // namespace

McpClient::McpClient(platform::Child& server, std::chrono::milliseconds timeout)
    : server_(server), output_(server.output(), max_line_bytes), deadline_(Clock::now() + timeout) {}

Json McpClient::list_tools() {
    send({{"jsonrpc", "2.0"},
          {"id", 1},
          {"method", "initialize"},
          {"params",
           {{"protocolVersion", "2025-06-18"},
            {"capabilities", Json::object()},
            {"clientInfo", {{"name", "Tavrel"}, {"version", platform::version}}}}}});
    const Json greeting = wait_for_response(1, "The server did not answer; it may need setting up first");
    if (const auto error = error_in(greeting)) throw Failure{"The server refused to start: " + *error};
    const Json& introduction = base::member(greeting, "result");
    if (!introduction.is_object()) throw Failure{"The server returned an invalid initialization answer"};

    send({{"jsonrpc", "2.0"}, {"method", "notifications/initialized"}});
    send({{"jsonrpc", "2.0"}, {"id", 2}, {"method", "tools/list"}});
    const Json list = wait_for_response(2, "The server started but did not list its tools");
    if (const auto error = error_in(list)) throw Failure{"The server could not list its tools: " + *error};
    const Json& tools = base::member(base::member(list, "result"), "tools");
    if (!tools.is_array()) throw Failure{"The server returned an invalid tool list"};
    if (!std::ranges::all_of(tools, has_name)) throw Failure{"The server returned an invalid tool name"};
    return {{"ok", true}, {"server", base::member(introduction, "serverInfo")}, {"tools", summarize(tools)}};
}

// A write error is ignored: a server that has ended may have written the reason, which is still read.
void McpClient::send(const Json& message) {
    server_.write(base::serialize_json(message) + '\n');
}

// Returns the response with this id, and skips log lines, notifications and requests of the server. Fails
// with the message `timeout_message` if it doesn't come in time.
Json McpClient::wait_for_response(int id, const char* timeout_message) {
    while (true) {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(deadline_ - Clock::now());
        std::string_view line;
        if (left.count() <= 0 || output_.next(line, left) != platform::LineReader::line)
            throw Failure{timeout_message};
        auto answer = base::parse_json(line);
        if (answer && base::member(*answer, "id").is_number_integer() && (*answer)["id"] == id)
            return std::move(*answer);
    }
}

}  // namespace user_servers
