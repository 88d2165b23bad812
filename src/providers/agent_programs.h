#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "platform/child.h"
#include "store/session_files.h"

namespace providers {

struct AgentEvent;
struct AgentInput;
struct AgentRun;
struct Session;

// Everything in which the official agent programs differ stands in one table; code asks it instead of
// comparing an account's `method`.
struct AgentProgram {
    std::string_view method;           // what accounts call it
    std::string_view name;             // what people call it
    std::string_view file;             // the program's file
    std::string_view provider;         // whose models answer
    const char* home_variable;         // names the folder of its settings, sign-in and conversations
    std::string_view home_folder;      // that folder in the user's home when the variable is not set
    std::string_view instructions;     // the user's own instructions to it, a file in that folder
    std::string_view economy_model;    // for quick answers; empty: the newest small one that the account has
    std::vector<std::string> status;   // the arguments that ask it whether somebody is signed in
    std::vector<std::string> sign_in;  // two, as for the status
    bool takes_code;                   // wants the code that the sign-in page shows at its end
    bool tells_identity;               // the answer names the person and the organisation
    std::array<std::string_view, 6> efforts;  // its words for low, medium, high, xhigh, max and ultra

    // How it keeps a chat for the next turn: the folder in its home, and how the files there are named.
    std::string_view session_folder;
    store::SessionKind session_files = store::SessionKind::other;
    bool names_sessions = false;  // a new session gets its id from the app

    // How it is told what to do (agent_run.h), and what a line of its output means (agent_events.h).
    bool takes_messages = false;          // as lines of JSON, with pictures, and more of them while it works
    bool takes_text = false;              // one text in place of a list of messages
    std::string_view prompt_file_option;  // lets it read what stays the same in its prompt from a file
    bool draws_pictures = false;          // and keeps them in its home
    std::vector<const char*> left_folders;  // empty ones that it leaves where it worked when it is stopped
    bool needs_file_tools = false;          // where it may run no commands, it cannot look at files by itself
    void (*add_arguments)(platform::Program& start, const AgentRun& agent, const AgentInput& input) = nullptr;
    AgentEvent (*read_event)(const Json& event, const Json& plan) = nullptr;
    std::string_view heartbeat;  // the type of events that tell nothing but that it lives
    void (*count_turn)(Json& event, Session& session) = nullptr;  // when it counts a session as a whole
    std::string (*setup_note)(const AgentRun& agent) = nullptr;   // for a prompt without the user's own setup
};

const AgentProgram* find_agent_program(std::string_view method);
const AgentProgram& agent_program_of(const Json& account);  // Claude Code where the method names none

// The program's own word for a reasoning effort; nothing for a word that is none.
std::optional<std::string_view> effort_word(const AgentProgram& program, std::string_view effort);

// Where the program is installed: the first on the search path, else the newest in the usual places, which a
// search path of the desktop often lacks.
std::optional<std::filesystem::path> find_installed(const AgentProgram& program);

// The program to start for an account: the file that the user selected, or the installed one. Fails with what
// the user can do about it.
std::filesystem::path find_program_of(const Json& account);

}  // namespace providers
