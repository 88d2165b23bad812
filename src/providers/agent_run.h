#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "providers/agent_programs.h"
#include "providers/agent_session.h"
#include "providers/run.h"
#include "providers/steering.h"
#include "providers/turn.h"
#include "store/purposes.h"
#include "store/rights.h"

namespace providers {

struct ToolServer {
    std::string name;
    Json entry;                           // {command, args}, optionally with `env`
    std::vector<const char*> tools = {};  // tools that need no approval; only set for the app's own servers
    std::vector<const char*> disabled_tools = {};  // tools that agents never get; likewise
    std::shared_ptr<const void> resources = {};    // keeps resources until the run has ended
};

// Reviewed skills for a run, in a folder of their own: `plugin` for Claude Code, `.agents/skills` for
// others.
struct StagedSkills {
    std::filesystem::path folder;
    std::vector<std::string> names;
    std::shared_ptr<const void> resources;
};

// Settings of one run of an agent program, determined before the program starts.
struct AgentRun {
    Run& run;
    const Json& account;
    const AgentProgram& program;
    const store::Purpose& purpose;
    const std::filesystem::path file;  // the program's file

    store::Rights rights = store::Rights::answers;
    std::optional<std::string> history_scope;          // earlier chats that it may search
    std::filesystem::path folder;                      // its working folder
    std::optional<bool> may_use_folder_settings = {};  // the user's answer, if the folder has settings
    std::filesystem::path run_home;      // separate home for this run, if needed; removed at its end
    std::filesystem::path setup_folder;  // the run's own files; removed at its end
    std::optional<StagedSkills> skills;
    std::vector<ToolServer> servers;
    Session session;

    // Opened before the program starts, so that messages added early don't need a run of their own.
    std::unique_ptr<Mailbox> mailbox;             // null if the program takes no messages
    std::vector<std::string> earlier_follow_ups;  // received by earlier attempts

    const Json& task() const { return run.task(); }
    const std::filesystem::path& profile_folder() const { return run.profile().folder; }
};

// Writes a run's reviewed skills to the disk. Set once, before the first run.
using StageSkills = std::optional<StagedSkills> (*)(const AgentRun& agent);
void set_skill_staging(StageSkills stage);

// Stops accepting messages and returns those received. The task's record keeps them for another attempt.
std::vector<std::string> close_mailbox(AgentRun& agent);

// Starts the program in an empty, read-only folder instead of the working folder. Some programs run commands
// from a folder's settings, or send their key to an address from there, and an agent could write such
// settings itself. The folder is read-only because files that a command leaves there would be lost.
void start_in_empty_folder(platform::Program& start, const AgentRun& agent);

// Whether the run only reads the project's folder, which its account must allow.
bool reads_project(const AgentRun& agent);

// Carries out a task with an official agent program; see run_turn().
Turn run_agent_program(Run& run, const Json& account);

}  // namespace providers
