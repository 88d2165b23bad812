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

// How to find, start and parse an official agent program. Each program defines its row in its own subfolder
// here. The capabilities of its accounts are in accounts/methods.json.
struct AgentProgram {
    const accounts::Method& method;
    platform::ProgramHome home;
    // Returns the model for background work, given the account's models. Null: the user's choice is used.
    std::string (*economy_model)(const Json& models) = nullptr;
    std::vector<std::string> status;   // arguments that ask for the sign-in status
    std::vector<std::string> sign_in;  // arguments that start a sign-in; two, like `status`
    bool reports_identity = false;     // the status includes the user and the organization
    std::string_view sign_in_hint;     // instructions for programs that ask for the sign-in themselves
    // Whether the account needs a sign-in at all. Null: always.
    bool (*needs_sign_in)(const std::filesystem::path& profile_folder, const Json& account,
                          const std::stop_token& stop) = nullptr;
    // Adds the user's own sign-in settings; see user_sign_in.h.
    void (*add_sign_in)(platform::Program& start, const std::filesystem::path& home) = nullptr;
    // Checks the account if `status` can't; see accounts::Discover.
    Json (*discover)(const std::filesystem::path& profile_folder, const Json& account,
                     const std::optional<std::string>& key, const std::stop_token& stop) = nullptr;
    // Reports further data about an account; see accounts::Reporter.
    Json (*observe)(const std::filesystem::path& profile_folder, const Json& account,
                    const std::stop_token& stop) = nullptr;
    std::chrono::seconds observe_timeout{35};
    bool finds_expiry = false;
    // Downloads a program for `observe` if the installed one is too old for it.
    void (*fetch_newer)(const std::filesystem::path& profile_folder, const std::stop_token& stop) = nullptr;

    std::array<std::string_view, 6> efforts;  // its names for low, medium, high, xhigh, max and ultra

    // Stored sessions, which the next turn of a chat can resume: their folder in the program's home and the
    // format of their file names.
    std::string_view session_folder;
    store::SessionKind session_files = store::SessionKind::other;
    bool accepts_session_id = false;  // the app chooses the id of a new session
    // Removes what the program stores about a session outside those files. Called once they are sealed.
    void (*delete_session_data)(const std::filesystem::path& home, const std::string& session) = nullptr;

    const char* run_homes = nullptr;  // workspace folder with a separate home for each run; null: none

    // Input (agent_run.h) and output (agent_events.h) of the program.
    bool accepts_messages = false;        // takes messages with pictures as JSON lines, also while it works
    bool needs_single_text = false;       // takes one text instead of a list of messages
    int max_browser_steps = 0;            // a new run then continues the task, which is cheaper; 0: no limit
    std::string_view prompt_file_option;  // option for reading the constant part of the prompt from a file
    bool generates_images = false;        // generates pictures and keeps them in its home
    std::vector<const char*> leftover_folders;  // empty ones left in the working folder when it is stopped
    bool needs_file_tools = false;              // can't read files by itself unless it may run commands
    void (*add_arguments)(platform::Program& start, const AgentRun& agent, const AgentInput& input) = nullptr;
    // Changes the arguments so that the next attempt avoids this failure. Returns false if that is not
    // possible.
    bool (*prepare_retry)(platform::Program& start, std::string_view failure) = nullptr;
    // Whether the program has failed randomly, before any work, so that it can be started again.
    bool (*is_transient_failure)(std::string_view failure) = nullptr;
    AgentEvent (*read_event)(const Json& event, const Json& plan) = nullptr;
    std::string_view heartbeat;  // type of events that only show that it is alive
    // For programs that count whole sessions.
    void (*convert_session_usage)(Json& event, Session& session) = nullptr;
    // Prompt text on how to show its list of steps, if that takes a tool.
    std::string_view steps_instructions;
    // Returns prompt text for runs without the user's own setup.
    std::string (*setup_note)(const AgentRun& agent) = nullptr;
    // Returns the user's plugins with these names. A null result stands for all of them.
    Json (*choose_plugins)(const std::vector<std::string>& names) = nullptr;

    // For a single question without tools, plugins, hooks, connectors or a stored session: returns the
    // arguments, and extracts the answer from the output. The question is the program's input.
    std::vector<std::string> (*one_shot_arguments)(const std::string& model) = nullptr;
    std::string (*parse_one_shot_answer)(std::string_view output) = nullptr;

    // For programs with a two-way protocol. `prepare` finds the account's program and sets only its
    // environment.
    platform::Program (*prepare)(store::Profile& profile, const Json& account) = nullptr;
    Turn (*run_session)(AgentRun& agent, const platform::Program& program, const AgentInput& input) = nullptr;

    // For programs that are part of another package or application: returns the program that a script of this
    // name starts in the end, and whether another application contains the program and updates it on its own
    // schedule.
    std::filesystem::path (*without_wrapper)(const std::filesystem::path& path) = nullptr;
    bool (*is_inside_application)(const std::filesystem::path& path) = nullptr;
    std::string (*missing_message)() = nullptr;  // error message if it is not installed; null: a general one
};

const std::vector<AgentProgram>& agent_programs();
const AgentProgram* find_agent_program(std::string_view method);
const AgentProgram& agent_program_of(const Json& account);  // fails if the account has none

// Returns the program's name for a reasoning effort, nullopt if it has none.
std::optional<std::string_view> effort_name(const AgentProgram& program, std::string_view effort);

// Returns the installed program: the first on the search path, otherwise the newest in the usual folders,
// which the desktop's search path often lacks.
std::optional<std::filesystem::path> find_installed(const AgentProgram& program);
std::optional<std::filesystem::path> find_installed(const std::string& file);

bool is_program(const std::filesystem::path& path);

// Returns the program to start for an account: the file selected by the user, otherwise the installed one.
// Fails with a message that tells what the user can do.
std::filesystem::path find_program_of(const Json& account);

}  // namespace providers
