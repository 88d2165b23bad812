#pragma once

#include <functional>
#include <gmock/gmock.h>
#include <map>
#include <memory>
#include <string>

#include "app/headless.h"
#include "standins/agent.h"
#include "standins/service.h"
#include "store/test_workspace.h"
#include "wait_until.h"

// A user's home with the real program and a stand-in for Claude Code. Base of all tests in this folder.
class EndToEndTest : public testing::Test {
  protected:
    EndToEndTest() { script_claude(answer_with("Done")); }

    // Starts the program with the data of its last run.
    void open_tavrel(platform::Environment environment = {}) {
        environment["PATH"] = claude.program().parent_path().string() + ":/usr/bin:/bin";
        tavrel.reset();  // ends the previous program first
        tavrel = std::make_unique<HeadlessApp>(
            HeadlessApp::Settings{.home = home.path, .environment = std::move(environment)});
    }
    Json call_workspace(const char* action, const Json& payload = Json::object()) {
        return tavrel->call("workspace_call", {{"action", action}, {"payload", payload}});
    }
    void save(const char* kind, const Json& value) {
        call_workspace("save", {{"kind", kind}, {"value", value}});
    }

    void connect(const Json& account) {
        save("accounts", account);
        ASSERT_EQ(tavrel->call("check_account", {{"id", account["id"]}})["status"], "connected");
    }
    void connect_claude() {
        connect({{"id", "claude"},
                 {"alias", "Claude"},
                 {"provider", "anthropic"},
                 {"method", "claude-code"},
                 {"profile", "isolated"}});
    }
    // Saves an agent on Claude Code that starts without approval. Returns the id of a new chat with it.
    std::string chat_with(const std::string& agent, Json settings = Json::object()) {
        Json record{
            {"id", agent}, {"name", agent}, {"role", "x"}, {"accountId", "claude"}, {"autoApprove", true}};
        record.update(settings);
        save("agents", record);
        const Json chat{
            {"accountId", "claude"}, {"agentId", agent}, {"projectId", base::text(settings, "projectId")}};
        return call_workspace("newConversation", chat)["id"];
    }

    Json message(const std::string& chat, const std::string& agent, const std::string& text) const {
        return {{"conversationId", chat}, {"accountId", "claude"}, {"agentId", agent}, {"model", ""},
                {"prompt", text},         {"includeContext", true}};
    }
    Json send_message(const std::string& chat, const std::string& agent, const std::string& text) {
        return tavrel->call("create_run", message(chat, agent, text));
    }

    Json progress(const Json& task, const std::function<bool(const Json& payload)>& matches,
                  const std::string& what) {
        return tavrel->wait_for_line(
            [&](const Json& line) {
                const Json& payload = base::member(line, "payload");
                return base::member(payload, "id") == task["id"] && matches(payload);
            },
            what);
    }
    // Waits until the task has ended in any way. Returns its stored record.
    Json wait_for_end(const Json& task) {
        static constexpr std::string_view ends[] = {"completed", "failed", "cancelled", "save-failed"};
        const auto has_ended = [](const Json& payload) {
            return std::ranges::count(ends, base::text(payload, "status")) > 0;
        };
        progress(task, has_ended, "end of the task " + task.dump());
        return call_workspace("task", {{"id", task["id"]}});
    }
    void wait_for_first_step(const Json& task) {
        const auto is_of_agent = [](const Json& payload) {
            const Json& steps = base::array(payload, "activity");
            return !steps.empty() && !base::text_equals(steps[0], "kind", "checkpoint");
        };
        progress(task, is_of_agent, "sign of the agent");
    }

    // Sets what Claude Code does with the next messages. The step "read" takes one of them.
    void script_claude(const std::string& steps) {
        claude.set_script(
            "read\n" + steps +
            "[auth status]\n"
            "print {\"loggedIn\":true,\"authMethod\":\"claude.ai\",\"email\":\"ann@example.com\"}\n"
            "[--help]\n"
            "print --exclude-dynamic-system-prompt-sections\n");
    }
    static std::string report_progress(const std::string& text) {
        return "print " +
               base::serialize_json({{"type", "assistant"},
                                     {"message", {{"content", {{{"type", "text"}, {"text", text}}}}}}}) +
               "\n";
    }
    static std::string answer_with(const std::string& text) {
        return report_progress(text) + "print " +
               base::serialize_json({{"type", "result"}, {"subtype", "success"}, {"result", text}}) + "\n";
    }
    // Returns the program's calls that got a message.
    std::vector<Json> turns() const {
        std::vector<Json> found;
        for (Json& call : claude.calls()) {
            const auto arguments = base::texts(call, "arguments");
            if (std::ranges::count(arguments, "-p") > 0) found.push_back(std::move(call));
        }
        return found;
    }
    // Returns the text that started the last turn, without the agent's standing instructions.
    std::string last_request() const {
        const auto line = base::parse_json(recorded("input").back().get<std::string>()).value();
        std::string written;
        for (const Json& part : line["message"]["content"])
            written += base::text(part, "text");
        const Json messages = base::parse_json(written).value();
        std::string text;
        for (const Json& message : messages)
            text += message["content"].get<std::string>() + "\n";
        return text;
    }
    std::vector<Json> recorded(const char* what) const {
        std::vector<Json> found;
        for (const Json& call : claude.calls()) {
            if (call.contains(what)) found.push_back(call[what]);
        }
        return found;
    }

    const TestFolder home;
    AgentStandIn claude{home.path / "programs", "claude"};
    std::unique_ptr<HeadlessApp> tavrel;
};

// Returns the content of all files in a folder by their relative path, and "(folder)" for folders.
inline std::map<std::string, std::string> content_of(const std::filesystem::path& folder) {
    std::map<std::string, std::string> content;
    for (const auto& entry : std::filesystem::recursive_directory_iterator{folder}) {
        const std::string name = entry.path().lexically_relative(folder).string();
        content[name] = entry.is_regular_file() ? base::read_file(entry.path(), 1 << 20) : "(folder)";
    }
    return content;
}
