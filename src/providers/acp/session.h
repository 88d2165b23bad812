#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "providers/acp/calls.h"
#include "providers/acp/gate.h"

namespace providers::acp {

// Message to an agent, with the settings of its session.
struct Request {
    Json prompt;         // content blocks of the message
    std::string folder;  // working folder of the session
    Json servers;        // tool servers in the format of the protocol
    std::string model;
    std::string effort;
    Limits limits;
    std::function<Json()> claude;        // returns the session options for Claude Code, if that is the agent
    bool is_prepared_as_gemini = false;  // started so that Gemini CLI keeps to its permissions
};

// Permission request that the user has to decide.
struct Question {
    Json id;       // of the agent's request
    Json options;  // answers that the agent accepts
    Json wish;     // {tool_name, input}, for tools/approvals.h
};

// Command that continues while the agent does something else. It writes into the file `output` until it ends.
struct Background {
    std::string command;
    std::string output;
};

// Effects of one message from the agent on its run.
struct Heard {
    std::vector<Json> replies;  // messages to send to the agent
    std::string text;           // next piece of the answer
    std::vector<Json> activity;
    std::optional<Printed> printed;  // result of a tool call
    std::optional<Json> plan;
    std::optional<Question> question;
    std::optional<Background> background;
    bool is_over = false;  // end of the answer, or of a later one about background commands
};

// Protocol session for one message to an agent. Does no I/O: takes the agent's messages and returns their
// effects. Fails with a message for the user if the session can't continue.
class Session {
  public:
    explicit Session(Request request) : request_(std::move(request)) {}

    Json begin() const;  // returns the first message
    Heard hear(const Json& message);
    Json answer(const Question& question, bool allow);
    std::optional<Json> stop();  // nullopt if there is no session to stop

    // Whether this is a known program, which may send very long lines.
    bool has_unusual_lines() const { return manner_ != nullptr; }
    bool is_open() const { return !agent_.empty(); }  // whether the agent has introduced itself
    const std::string& id() const { return id_; }
    const std::string& program() const { return program_; }  // its name in lower case
    const Json& usage() const { return usage_; }
    const std::string& last_words() const { return last_words_; }  // text since its last tool call

  private:
    void open(Heard& heard, const Json& initialized);
    void settle(Heard& heard, const Json& session);
    void select_model(Heard& heard);
    void ask(Heard& heard);
    void continue_with(Heard& heard, const Json& result, bool has_failed);
    void add_request(Heard& heard, int id, std::string_view method, Json params);
    void update(Heard& heard, const Json& told);
    void permit(Heard& heard, const Json& request);
    void end(Heard& heard, const Json& result);
    void say(Heard& heard, const Json& told);
    void notice_state(const Json& told);
    Json for_session(std::string_view method, Json params = Json::object()) const;

    Request request_;
    const Manner* manner_ = nullptr;
    std::string id_;
    std::string agent_;  // the agent's name, for the usage record
    std::string program_;
    Calls calls_;
    Json usage_;
    Json part_;  // id of the agent's current message
    std::string last_words_;
    std::size_t said_ = 0;
    std::optional<std::string> complaint_;  // text from Codex after its service has refused the request
    bool has_words_ = false;                // has received more than whitespace
    bool begins_part_ = false;
    bool was_refused_ = false;
    bool is_stopping_ = false;
    bool has_ended_ = false;
    Json offered_;                // models and options of the session
    std::optional<int> awaited_;  // id of the request whose answer the next one waits for
};

}  // namespace providers::acp
