#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "base/text.h"
#include "platform/child.h"
#include "platform/folders.h"

// A tool server's answer to a call: its text, and whether it is an error.
struct ToolAnswer {
    std::string text;
    bool is_error;
    bool operator==(const ToolAnswer&) const = default;
};

inline std::ostream& operator<<(std::ostream& out, const ToolAnswer& answer) {
    return out << (answer.is_error ? "failure: " : "answer: ") << answer.text;
}

struct ToolCall {
    std::string tool;
    Json arguments;
};

inline std::vector<Json> ask_server(std::vector<std::string> mode, const std::vector<Json>& requests) {
    mode.insert(mode.begin(), platform::executable_path().parent_path() / "tavrel");
    std::string input;
    for (const Json& request : requests)
        input += request.dump() + "\n";
    const platform::Outcome outcome = platform::run_program({.arguments = std::move(mode)}, input);
    std::vector<Json> results;
    for (const std::string_view line : base::lines(outcome.output))
        results.push_back(Json::parse(line)["result"]);
    return results;
}

inline std::vector<ToolAnswer> call_tools(const std::vector<std::string>& mode,
                                          const std::vector<ToolCall>& calls) {
    std::vector<Json> requests;
    for (const ToolCall& call : calls) {
        requests.push_back({{"id", 1},
                            {"method", "tools/call"},
                            {"params", {{"name", call.tool}, {"arguments", call.arguments}}}});
    }
    std::vector<ToolAnswer> answers;
    for (const Json& result : ask_server(mode, requests))
        answers.push_back({result["content"][0]["text"], base::flag(result, "isError")});
    return answers;
}

// Returns the answers of a server's tools to the official client of the protocol, by tool name.
inline Json call_with_official_client(std::vector<std::string> mode, const Json& calls) {
    const std::filesystem::path programs = platform::executable_path().parent_path();
    std::vector<std::string> arguments{"node", programs / "standins" / "protocol-client.mjs",
                                       programs / "tavrel"};
    arguments.insert(arguments.end(), mode.begin(), mode.end());
    const platform::Outcome outcome = platform::run_program({.arguments = arguments}, calls.dump());
    if (outcome.status != 0) return outcome.errors;
    Json texts = Json::object();
    const Json answers = Json::parse(outcome.output);
    for (const auto& [name, result] : answers.items())
        texts[name] = result["content"][0]["text"];
    return texts;
}
