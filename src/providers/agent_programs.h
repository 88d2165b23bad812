#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/methods.h"
#include "base/json.h"
#include "platform/child.h"
#include "platform/program_home.h"
#include "store/profile.h"
#include "store/session_files.h"

namespace providers {

struct AgentEvent;
struct AgentInput;
struct AgentRun;
struct Session;
struct Turn;

// How an official agent program is found, started and read. Each has such a row in a folder of its own here;
// what accounts with it can do stands in accounts/methods.json.
struct AgentProgram {
    const accounts::Method& method;
    platform::ProgramHome home;
    // For work in the background, of the models that the account has; null: none but the person's choice.
    std::string (*economy_model)(const Json& models) = nullptr;
    std::vector<std::string> status;   // the arguments that ask it whether somebody is signed in
    std::vector<std::string> sign_in;  // two, as for the status
    bool tells_identity = false;       // the answer names the person and the organisation
    std::string_view sign_in_hint;     // what to do in the window of a program that asks by itself
    // Whether somebody has to sign in to the account at all; null: always.
    bool (*needs_sign_in)(const std::filesystem::path& profile_folder, const Json& account,
                          const std::stop_token& stop) = nullptr;
    // See persons_sign_in.h.
    void (*bring_sign_in)(platform::Program& start, const std::filesystem::path& home) = nullptr;
    // Where no such arguments tell it: as accounts::Discover.
    Json (*discover)(const std::filesystem::path& profile_folder, const Json& account,
                     const std::optional<std::string>& key, const std::stop_token& stop) = nullptr;
    // What it tells of an account besides; see accounts::Reporter.
    Json (*observe)(const std::filesystem::path& profile_folder, const Json& account,
                    const std::stop_token& stop) = nullptr;
    std::chrono::seconds observing{35};
    bool finds_expiry = false;
    // Where the installed one is too old for that: brings the one to ask.
    void (*fetch_newer)(const std::filesystem::path& profile_folder, const std::stop_token& stop) = nullptr;

    std::array<std::string_view, 6> efforts;  // its words for low, medium, high, xhigh, max and ultra

    // How it keeps a chat for the next turn: the folder in its home, and how the files there are named.
    std::string_view session_folder;
    store::SessionKind session_files = store::SessionKind::other;
    bool names_sessions = false;  // a new session gets its id from the app
    // What it keeps of a session beside those files, once they are sealed.
    void (*forget_beside)(const std::filesystem::path& home, const std::string& session) = nullptr;

    const char* run_homes = nullptr;  // each run gets a home of its own, in this folder of the workspace

    // How it is told what to do (agent_run.h), and what a line of its output means (agent_events.h).
    bool takes_messages = false;          // as lines of JSON, with pictures, and more of them while it works
    bool takes_text = false;              // one text in place of a list of messages
    int most_browser_steps = 0;           // then the task goes on in a fresh run, which is cheaper; 0: any
    std::string_view prompt_file_option;  // lets it read what stays the same in its prompt from a file
    bool draws_pictures = false;          // and keeps them in its home
    std::vector<const char*> left_folders;  // empty ones that it leaves where it worked when it is stopped
    bool needs_file_tools = false;          // where it may run no commands, it cannot look at files by itself
    void (*add_arguments)(platform::Program& start, const AgentRun& agent, const AgentInput& input) = nullptr;
    // Changes the arguments so that what has failed can do no harm at another try; false where that is no
    // help.
    bool (*ask_less)(platform::Program& start, std::string_view failure) = nullptr;
    bool (*fails_by_chance)(std::string_view failure) = nullptr;  // before it has done anything
    AgentEvent (*read_event)(const Json& event, const Json& plan) = nullptr;
    std::string_view heartbeat;  // the type of events that tell nothing but that it lives
    void (*count_turn)(Json& event, Session& session) = nullptr;  // when it counts a session as a whole
    std::string_view steps_rule;  // for the prompt: how it lets the chat show its list of steps, if by a tool
    std::string (*setup_note)(const AgentRun& agent) = nullptr;  // for a prompt without the user's own setup
    Json (*choose_plugins)(const std::vector<std::string>& names) =
        nullptr;  // of the user's; null: all of them

    // For a single question without tools, plugins, hooks and connections, and without a session that stays:
    // the arguments, and the answer in what it prints. The question is its input.
    std::vector<std::string> (*ask_once)(const std::string& model) = nullptr;
    std::string (*answer_in)(std::string_view output) = nullptr;

    // For a program that is talked to. `prepare` finds it for the account, with nothing but its environment.
    platform::Program (*prepare)(store::Profile& profile, const Json& account) = nullptr;
    Turn (*talk)(AgentRun& agent, const platform::Program& program, const AgentInput& input) = nullptr;

    // For a program that others bring along: what a script of that name starts in the end, and whether
    // another application keeps the program, and updates it at its own pace.
    std::filesystem::path (*without_wrapper)(const std::filesystem::path& path) = nullptr;
    bool (*is_inside_application)(const std::filesystem::path& path) = nullptr;
    std::string (*what_is_missing)() = nullptr;  // when it is not installed; else a sentence of all programs
};

const std::vector<AgentProgram>& agent_programs();
const AgentProgram* find_agent_program(std::string_view method);
const AgentProgram& agent_program_of(const Json& account);  // fails where the account has none

// The program's own word for a reasoning effort; nothing for a word that is none.
std::optional<std::string_view> effort_word(const AgentProgram& program, std::string_view effort);

// Where the program is installed: the first on the search path, else the newest in the usual places, which a
// search path of the desktop often lacks.
std::optional<std::filesystem::path> find_installed(const AgentProgram& program);
std::optional<std::filesystem::path> find_installed(const std::string& file);

bool is_program(const std::filesystem::path& path);

// The program to start for an account: the file that the user selected, or the installed one. Fails with what
// the user can do about it.
std::filesystem::path find_program_of(const Json& account);

}  // namespace providers
