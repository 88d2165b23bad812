#include "tools/server.h"

#include <cerrno>
#include <cstring>
#include <unistd.h>

#include "base/failure.h"
#include "base/text.h"

namespace tools {

namespace {

constexpr std::string_view oldest_protocol = "2024-11-05";

// Reads request lines from standard input. A line longer than the limit is returned in pieces of that size.
class Input {
  public:
    explicit Input(std::size_t limit) : limit_(limit) {}

    // Returns the next line, an empty one at the end of the input. Valid until the next call.
    std::string_view next() {
        buffer_.erase(0, consumed_);
        std::size_t scanned = 0;
        while (true) {
            const auto end = buffer_.find('\n', scanned);
            if (end != std::string::npos && end < limit_) return take(end + 1);
            if (buffer_.size() >= limit_) return take(limit_);
            scanned = buffer_.size();
            if (!read_more()) return take(buffer_.size());
        }
    }

  private:
    std::string_view take(std::size_t length) {
        consumed_ = length;
        return std::string_view{buffer_}.substr(0, length);
    }

    bool read_more() {
        char piece[16'384];
        ssize_t count = 0;
        do
            count = ::read(STDIN_FILENO, piece, sizeof piece);
        while (count < 0 && errno == EINTR);
        if (count < 0) throw Failure{"MCP input failed"};
        buffer_.append(piece, static_cast<std::size_t>(count));
        return count > 0;
    }

    std::size_t limit_;
    std::string buffer_;
    std::size_t consumed_ = 0;
};

void write_line(std::string line) {
    line += '\n';
    std::string_view rest = line;
    while (!rest.empty()) {
        const ssize_t count = ::write(STDOUT_FILENO, rest.data(), rest.size());
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) throw Failure{"MCP output failed"};
        rest.remove_prefix(static_cast<std::size_t>(count));
    }
}

class Server {
  public:
    Server(const ServerProfile& profile, const std::vector<Tool>& tools) : profile_(profile), tools_(tools) {}

    Json answer(const Json& request) const {
        const std::string_view method = base::text(request, "method");
        const Json& parameters = base::member(request, "params");
        if (method == "ping") return result(request, Json::object());
        if (method == "initialize") return result(request, introduction(parameters));
        if (method == "tools/list") return result(request, {{"tools", descriptors()}});
        if (method == "tools/call") return call(request, parameters);
        if (profile_.lists_prompts_and_resources) {
            if (method == "prompts/list") return result(request, {{"prompts", Json::array()}});
            if (method == "resources/list") return result(request, {{"resources", Json::array()}});
        }
        return unsupported(request);
    }

  private:
    static Json result(const Json& request, Json value) {
        return {{"jsonrpc", "2.0"}, {"id", request["id"]}, {"result", std::move(value)}};
    }

    Json unsupported(const Json& request) const {
        if (profile_.unsupported_is_a_result) return result(request, text_result(profile_.unsupported, true));
        return {{"jsonrpc", "2.0"},
                {"id", request["id"]},
                {"error", {{"code", -32601}, {"message", profile_.unsupported}}}};
    }

    Json introduction(const Json& parameters) const {
        Json protocol = base::member(parameters, "protocolVersion");
        if (profile_.protocol == ServerProfile::fixed ||
            (profile_.protocol == ServerProfile::of_client && !protocol.is_string()))
            protocol = oldest_protocol;
        return {{"protocolVersion", std::move(protocol)},
                {"capabilities", {{"tools", Json::object()}}},
                {"serverInfo", {{"name", profile_.name}, {"version", profile_.version}}}};
    }

    Json descriptors() const {
        Json list = Json::array();
        for (const Tool& tool : tools_) {
            if (!tool.is_listed) continue;
            list.push_back(tool.descriptor);
            if (tool.is_long) list.back()["_meta"] = {{"anthropic/maxResultSizeChars", 500'000}};
        }
        return list;
    }

    Json call(const Json& request, const Json& parameters) const {
        for (const Tool& tool : tools_) {
            if (!base::text_equals(parameters, "name", base::text(tool.descriptor, "name"))) continue;
            return result(request, run(tool, base::member(parameters, "arguments")));
        }
        if (!profile_.unknown_tool) return unsupported(request);
        return result(request, text_result(profile_.unknown_tool, true));
    }

    static Json run(const Tool& tool, const Json& arguments) {
        try {
            Json outcome = tool.run(arguments);
            if (!outcome.is_string()) return outcome;
            return text_result(outcome.get_ref<const std::string&>());
        } catch (const std::exception& failure) {
            return text_result(failure.what(), true);
        }
    }

    const ServerProfile& profile_;
    const std::vector<Tool>& tools_;
};

}  // namespace

Json describe(const char* name, const char* description, Json properties, const Json& required,
              bool only_reads) {
    Json schema = {
        {"type", "object"}, {"properties", std::move(properties)}, {"additionalProperties", false}};
    if (!required.empty()) schema["required"] = required;
    return {{"name", name},
            {"description", description},
            {"inputSchema", std::move(schema)},
            {"annotations",
             {{"readOnlyHint", only_reads}, {"destructiveHint", false}, {"openWorldHint", false}}}};
}

std::vector<const char*> names_of(const Json& descriptors) {
    std::vector<const char*> names;
    for (const Json& tool : descriptors)
        names.push_back(tool["name"].get_ref<const std::string&>().c_str());
    return names;
}

Json text_result(std::string_view text, bool is_error) {
    Json result = plain_text(text);
    result["isError"] = is_error;
    return result;
}

Json plain_text(std::string_view text) {
    return {{"content", Json::array({{{"type", "text"}, {"text", text}}})}};
}

void serve(const ServerProfile& profile, const std::vector<Tool>& tools) {
    const Server server{profile, tools};
    Input input{profile.read_limit};
    while (true) {
        const std::string_view line = input.next();
        if (line.empty()) return;
        if (!base::is_utf8(line)) throw Failure{"MCP input failed"};
        if (profile.long_line == ServerProfile::end_server && line.size() >= profile.read_limit) {
            throw Failure{"MCP request too large"};
        }
        const std::optional<Json> request = base::parse_json(line);
        if (!request || !request->is_object() || !request->contains("id")) continue;
        write_line(base::serialize_json(server.answer(*request)));
    }
}

}  // namespace tools
