#pragma once

#include <optional>
#include <string>
#include <vector>

#include "providers/acp/calls.h"
#include "providers/acp/gate.h"

namespace providers::acp {

// What one message to an agent is about.
struct Request {
    Json prompt;         // its content blocks
    std::string folder;  // where the session takes place
    Json servers;        // its tool servers, as the protocol lists them
    std::string model;
    std::string effort;
    Limits limits;
    Json claude = nullptr;               // options of its session, should it be Claude Code
    bool is_prepared_as_gemini = false;  // which keeps to its rights only if it was started for that
};

// Something that the person has to decide.
struct Question {
    Json id;       // of the agent's request
    Json options;  // that came with it
    Json wish;     // {tool_name, input}, for tools/approvals.h
};

// A command that goes on while the agent does something else, and writes into that file until it ends.
struct Background {
    std::string command;
    std::string output;
};

// What one line of the agent means for its run.
struct Heard {
    std::vector<Json> replies;  // messages for the agent
    std::string text;           // the answer grows
    std::vector<Json> activity;
    std::optional<Printed> printed;  // by one of the calls
    std::optional<Json> plan;
    std::optional<Question> question;
    std::optional<Background> background;
    bool is_over = false;  // also when it has said something more about what went on in the background
};

// The talk with one agent about one message, without its streams: lines come in, and what follows from them
// goes out. A talk that can't go on fails with the sentence for the user.
class Session {
  public:
    explicit Session(Request request) : request_(std::move(request)) {}

    Json begin() const;  // the first message
    Heard hear(const Json& message);
    Json answer(const Question& question, bool allow);
    std::optional<Json> stop();  // nothing while there is no session to stop

    bool has_unusual_lines() const {
        return manner_ != nullptr;
    }                                                 // a program of the table may send long ones
    bool is_open() const { return !agent_.empty(); }  // it has introduced itself
    const std::string& id() const { return id_; }
    const std::string& program() const { return program_; }  // its name in small letters
    const Json& usage() const { return usage_; }
    const std::string& last_words() const { return last_words_; }  // since it last used a tool

  private:
    void open(Heard& heard, const Json& initialized);
    void settle(Heard& heard, const Json& session);
    void ask(Heard& heard);
    void update(Heard& heard, const Json& told);
    void permit(Heard& heard, const Json& request);
    void end(Heard& heard, const Json& result);
    void say(Heard& heard, const Json& told);
    void notice_state(const Json& told);
    Json for_session(std::string_view method, Json params = Json::object()) const;

    Request request_;
    const Manner* manner_ = nullptr;
    std::string id_;
    std::string agent_;  // its name, for the counts
    std::string program_;
    Calls calls_;
    Json usage_;
    Json part_;  // the message of the agent that its words belong to
    std::string last_words_;
    std::size_t said_ = 0;
    std::optional<std::string> complaint_;  // what Codex says after its service has refused the request
    bool has_words_ = false;                // and not only blanks
    bool begins_part_ = false;
    bool was_refused_ = false;
    bool is_stopping_ = false;
    bool has_ended_ = false;
    Json waiting_;  // requests that come after the answer to the mode
};

}  // namespace providers::acp
