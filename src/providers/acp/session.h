#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "providers/acp/permissions.h"
#include "providers/acp/tool_calls.h"

namespace providers::acp {

// Message to an agent, with the settings of its session.
struct Request {
    Json prompt;         // content blocks of the message
    std::string folder;  // working folder of the session
    Json servers;        // tool servers in the format of the protocol
    std::string model;
    std::string effort;
    Permissions permissions;
    std::function<Json()> claude_options;  // session options for Claude Code, if that is the agent
    bool has_gemini_restrictions = false;  // started so that Gemini CLI keeps to its permissions
};

// Permission request that the user has to decide.
struct PermissionRequest {
    Json id;                // of the agent's request
    Json options;           // answers that the agent accepts
    Json approval_request;  // {tool_name, input}, for tools/approvals.h
};

// Command that continues while the agent does something else. It writes into the file `output` until it ends.
struct BackgroundCommand {
    std::string command;
    std::string output;
};

// Effects of one message from the agent on its run.
struct MessageEffects {
    std::vector<Json> replies;  // messages to send to the agent
    std::string text;           // next piece of the answer
    std::vector<Json> activity;
    std::optional<ToolResult> tool_result;  // result of a tool call
    std::optional<Json> plan;
    std::optional<PermissionRequest> permission_request;
    std::optional<BackgroundCommand> background;
    bool is_over = false;  // end of the answer, or of a later one about background commands
};

// Protocol session for one message to an agent. Does no I/O: takes the agent's messages and returns their
// effects. Fails with a message for the user if the session can't continue.
class Session {
  public:
    explicit Session(Request request) : request_(std::move(request)) {}

    Json begin() const;  // returns the first message
    MessageEffects receive(const Json& message);
    Json answer(const PermissionRequest& permission_request, bool allow);
    std::optional<Json> stop();  // nullopt if there is no session to stop

    // Whether this is a known program, which may send very long lines.
    bool may_send_long_lines() const { return quirks_ != nullptr; }
    bool is_open() const { return !agent_.empty(); }  // whether the agent has introduced itself
    const std::string& id() const { return id_; }
    const std::string& program() const { return program_; }  // its name in lower case
    const Json& usage() const { return usage_; }
    const std::string& last_text() const { return last_text_; }  // text since its last tool call

  private:
    void open_session(MessageEffects& effects, const Json& initialized);
    void configure_session(MessageEffects& effects, const Json& session);
    void select_model(MessageEffects& effects);
    void send_prompt(MessageEffects& effects);
    void continue_after_response(MessageEffects& effects, const Json& result, bool has_failed);
    void add_request(MessageEffects& effects, int id, std::string_view method, Json params);
    void handle_update(MessageEffects& effects, const Json& update);
    void handle_permission_request(MessageEffects& effects, const Json& request);
    void finish_turn(MessageEffects& effects, const Json& result);
    void add_answer_text(MessageEffects& effects, const Json& update);
    void detect_service_error(const Json& update);
    Json make_message(std::string_view method, Json params = Json::object()) const;

    Request request_;
    const Quirks* quirks_ = nullptr;
    std::string id_;
    std::string agent_;  // the agent's name, for the usage record
    std::string program_;
    ToolCalls calls_;
    Json usage_;
    Json part_;  // id of the agent's current message
    std::string last_text_;
    std::size_t answer_size_ = 0;
    std::optional<std::string> service_error_;  // text from Codex after its service has refused the request
    bool has_text_ = false;                     // has received more than whitespace
    bool begins_part_ = false;
    bool was_permission_denied_ = false;
    bool is_stopping_ = false;
    bool has_ended_ = false;
    Json offered_;                        // models and options of the session
    std::optional<int> awaited_request_;  // id of the request whose answer the next one waits for
};

}  // namespace providers::acp
