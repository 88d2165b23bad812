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
    Json entry;                             // {command, args}, and `env` where it has one
    std::vector<const char*> tools = {};    // of the app's own servers: for which nobody is asked
    std::vector<const char*> off = {};      // and those that agents never get
    std::shared_ptr<const void> held = {};  // what has to stay until the run has ended
};

// Reviewed skills that go along with a run, in a folder of its own: `plugin` for Claude Code,
// `.agents/skills` for others.
struct StagedSkills {
    std::filesystem::path folder;
    std::vector<std::string> names;
    std::shared_ptr<const void> held;
};

// What is settled about one run of an agent program before the program starts.
struct AgentRun {
    Run& run;
    const Json& account;
    const AgentProgram& program;
    const store::Purpose& purpose;
    const std::filesystem::path file;  // the program itself

    store::Rights rights = store::Rights::answers;
    std::optional<std::string> history_scope;  // earlier chats that it may search
    std::filesystem::path folder;              // where it works
    std::optional<bool> takes_settings = {};   // of the folder: the person's answer, where it has some
    std::filesystem::path run_home;            // for programs that want one for each run; removed, too
    std::filesystem::path setup_folder;        // the run's own files, removed at its end
    std::optional<StagedSkills> skills;
    std::vector<ToolServer> servers;
    Session session;

    // From the first moment on, so that nothing that the person adds has to wait for a run of its own.
    std::unique_ptr<Mailbox> mailbox;             // null: it takes no messages
    std::vector<std::string> earlier_follow_ups;  // that reached a try before

    const Json& task() const { return run.task(); }
    const std::filesystem::path& profile_folder() const { return run.profile().folder; }
};

// Who puts a run's reviewed skills on the disk. Handed over once, before the first run.
using StageSkills = std::optional<StagedSkills> (*)(const AgentRun& agent);
void set_skill_staging(StageSkills stage);

// Takes no more messages. Gives those that came; the record keeps them for another try.
std::vector<std::string> close_mailbox(AgentRun& agent);

// Some programs start what the settings of the folder say, and send their key where those tell: an agent
// could write them itself. Theirs is an empty one, in which a command can't leave anything: it would be lost.
void start_elsewhere(platform::Program& start, const AgentRun& agent);

// Whether it only reads the project's folder, which the account must allow.
bool reads_project(const AgentRun& agent);

// The road of the official agent programs.
Turn run_agent_program(Run& run, const Json& account);

}  // namespace providers
