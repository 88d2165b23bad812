#include "providers/agent_run.h"

#include "base/failure.h"
#include "base/files.h"
#include "base/time.h"
#include "programs/autorun_paths.h"
#include "providers/agent_process.h"
#include "providers/agent_stream.h"
#include "providers/folder_question.h"
#include "providers/generated_images.h"
#include "providers/prompt_additions.h"
#include "providers/session_archive.h"
#include "providers/tool_servers.h"
#include "restore_points/restore_points.h"
#include "restore_points/work_copies.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

StageSkills stage_skills = [](const AgentRun&) -> std::optional<StagedSkills> { return std::nullopt; };

fs::path canonical(const fs::path& folder, const char* failure) {
    std::error_code error;
    const fs::path found = fs::canonical(folder, error);
    if (error || !fs::is_directory(found, error)) throw Failure{failure};
    return found;
}

AgentRun create_agent_run(Run& run, const Json& account, std::filesystem::path file) {
    const Json& task = run.task();
    AgentRun agent{.run = run,
                   .account = account,
                   .program = agent_program_of(account),
                   .purpose = store::purpose_of(task),
                   .file = std::move(file)};
    if (agent.program.accepts_messages && agent.purpose.is_chat)
        agent.mailbox = std::make_unique<Mailbox>(run.id());
    agent.earlier_follow_ups = base::texts(task, store::task::follow_ups);
    if (!agent.purpose.has_tools) return agent;
    agent.rights = store::rights_of_run(task);
    if (!base::flag(task, "quick")) agent.history_scope = base::optional_text(task, store::task::history);
    return agent;
}

fs::path read_only_folder(const AgentRun& agent) {
    if (reads_project(agent))
        return canonical(base::text(agent.task(), store::task::work_folder),
                         "Linked project folder is unavailable");
    if (agent.skills) return agent.skills->folder;
    const fs::path folder = agent.profile_folder() / "readonly-runs";
    base::or_fail("Cannot create task workspace", [&] { base::make_private_folder(folder); });
    return canonical(folder, "Linked project folder is unavailable");
}

fs::path work_copy(const AgentRun& agent, const fs::path& folder, const std::string& point) {
    const fs::path copy{base::text(agent.task(), store::task::work_copy)};
    if (copy.empty()) throw Failure{"Missing work copy"};
    if (!fs::exists(copy))
        restore_points::create_run_work_copy(agent.profile_folder(), folder, point, copy, agent.run.stop());
    return canonical(copy, "Cannot open the work copy");
}

// Saves a restore point of the folder. This takes minutes for many gigabytes, so an activity step shows it
// meanwhile.
std::string save_restore_point(const AgentRun& agent, const fs::path& folder) {
    Json& activity = agent.run.task()["activity"];
    const Json before = activity;
    agent.run.add_activity({{{"kind", "checkpoint"},
                             {"text", "Saving a restore point of the folder"},
                             {"at", base::now_seconds()}}});
    agent.run.save();
    std::string point = restore_points::create_restore_point(
        agent.profile_folder(), folder, "Before Tavrel run " + agent.run.id(), agent.run.stop());
    activity = before;
    agent.run.emit({{"activity", Json::array()}});
    return point;
}

// Returns the folder in which an agent may change files, after saving a restore point. A repeated run keeps
// its first restore point, because changes by the earlier attempt belong to the run, too.
fs::path working_folder(const AgentRun& agent) {
    Json& task = agent.run.task();
    const auto approved = base::optional_text(task, store::task::work_folder);
    if (!approved) throw Failure{"Missing work folder"};
    const fs::path folder = canonical(*approved, "Linked project folder is unavailable");

    std::string point{base::text(task, store::task::restore_point)};
    if (point.empty()) {
        point = save_restore_point(agent, folder);
        task[store::task::restore_point] = point;
    }
    task["checkpointCoverage"] =
        restore_points::summarize_restore_point_coverage(agent.profile_folder(), folder, point);
    const fs::path run_folder = base::flag(task, "isolated") ? work_copy(agent, folder, point) : folder;
    task["changesUnknown"] = true;  // until the end of the run, or the next start of the app, lists them
    agent.run.save();
    return run_folder;
}

// Private folder for the files of one run, which may contain secrets.
class RunFolder {
  public:
    explicit RunFolder(fs::path path) : path_(std::move(path)) {
        remove();  // files of an interrupted run
        base::or_fail("Cannot create task workspace", [&] { base::make_private_folder(path_); });
    }
    ~RunFolder() { remove(); }
    RunFolder(const RunFolder&) = delete;
    const fs::path& path() const { return path_; }

  private:
    void remove() const {
        std::error_code error;
        fs::remove_all(path_, error);
    }

    const fs::path path_;
};

// Removes the placeholders with which the program's sandbox blocks files and folders in the working folder,
// also those of interrupted runs.
class MountPointCleanup {
  public:
    explicit MountPointCleanup(const AgentRun& agent) : agent_(agent) {}
    ~MountPointCleanup() {
        try {
            programs::remove_leftover_mount_points(agent_.folder, agent_.program.leftover_folders);
        } catch (const std::exception&) {
            // The next run in this folder tries again.
        }
    }
    MountPointCleanup(const MountPointCleanup&) = delete;

  private:
    const AgentRun& agent_;
};

// Seals the session's transcript, but only when nobody waits for the run any more.
class TranscriptArchiver {
  public:
    explicit TranscriptArchiver(const AgentRun& agent) : agent_(agent) {}
    ~TranscriptArchiver() {
        const AgentProgram& program = agent_.program;
        if (program.session_folder.empty() || base::text_equals(agent_.account, "profile", "default")) return;
        const StoredSession session{agent_home(agent_.profile_folder(), agent_.account), program.method.name,
                                    agent_.session.is_persistent ? agent_.session.id : ""};
        begin_archiving(session);
        agent_.run.defer([session] { archive_session(session); });
    }
    TranscriptArchiver(const TranscriptArchiver&) = delete;

  private:
    const AgentRun& agent_;
};

void prepare_environment(platform::Program& program, const AgentRun& agent) {
    program.folder = agent.folder;
    platform::Environment& environment = *program.environment;
    // Keeps git from using a repository in a parent folder as the agent's own.
    if (agent.folder.has_relative_path())
        environment["GIT_CEILING_DIRECTORIES"] = agent.folder.parent_path().string();
}

void save_generated_images(const AgentRun& agent, fs::file_time_type since) {
    Json pictures = collect_generated_images(agent.profile_folder(), agent.account, agent.session.id,
                                             agent.run.id(), since);
    if (!pictures.empty()) agent.run.task()["generatedImages"] = std::move(pictures);
}

Turn run_with_retries(AgentRun& agent, platform::Program& program, const AgentInput& input) {
    const AgentProgram& known = agent.program;
    for (int retries = 3;; --retries) {
        try {
            return run_agent_stream(
                agent,
                base::or_fail("Failed to start official CLI", [&] { return platform::Child{program}; }),
                input);
        } catch (const Failure& failure) {
            if (retries > 0 && known.is_transient_failure && known.is_transient_failure(failure.what()))
                continue;
            if (!known.prepare_retry || !known.prepare_retry(program, failure.what())) throw;
        }
    }
}

Turn run_agent(AgentRun& agent, platform::Program program) {
    Run& run = agent.run;
    if (may_change_files(agent.rights) || reads_project(agent))
        agent.may_use_folder_settings =
            ask_about_folder(agent, base::text(agent.task(), store::task::work_folder));
    agent.skills = stage_skills(agent);
    agent.folder = may_change_files(agent.rights) ? working_folder(agent) : read_only_folder(agent);
    const RunFolder setup{agent.profile_folder() / "run-settings" / ("setup-" + run.id())};
    agent.setup_folder = setup.path();
    std::optional<RunFolder> home;
    if (agent.program.run_homes)
        agent.run_home = home.emplace(agent.profile_folder() / agent.program.run_homes / run.id()).path();
    agent.servers = list_tool_servers(agent);
    for (const auto& work : run.take_deferred())
        work();  // left by an earlier attempt
    const TranscriptArchiver transcript_archiver{agent};
    agent.session = choose_session(run.profile().workspace, run.profile().folder, run.task(), agent.account,
                                   agent.folder);
    if (agent.session.resumes()) run.task()["resumedSession"] = true;

    const AgentInput input = prepare_input(agent, build_prompt_additions(agent));
    prepare_environment(program, agent);
    agent.program.add_arguments(program, agent, input);
    if (run.is_stopped()) throw Failure{"Run cancelled"};
    const auto began = fs::file_time_type::clock::now();
    const MountPointCleanup mount_point_cleanup{agent};
    if (agent.program.run_session) return agent.program.run_session(agent, program, input);
    Turn turn = run_with_retries(agent, program, input);
    if (agent.program.generates_images) save_generated_images(agent, began);
    return turn;
}

}  // namespace

void set_skill_staging(StageSkills stage) {
    stage_skills = stage;
}

std::vector<std::string> close_mailbox(AgentRun& agent) {
    if (!agent.mailbox) return {};
    std::vector<std::string> received = agent.mailbox->close();
    if (received.empty()) return received;
    std::vector<std::string> all = agent.earlier_follow_ups;
    all.insert(all.end(), received.begin(), received.end());
    agent.run.task()[store::task::follow_ups] = std::move(all);
    return received;
}

void start_in_empty_folder(platform::Program& start, const AgentRun& agent) {
    const fs::path empty = agent.setup_folder / "start";
    base::or_fail("Cannot prepare the agent's folder", [&] {
        base::make_private_folder(empty);
        fs::permissions(empty, fs::perms::owner_read | fs::perms::owner_exec);
    });
    start.folder = empty;
}

bool reads_project(const AgentRun& agent) {
    return agent.purpose.has_tools && store::reads_project(agent.task());
}

Turn run_agent_program(Run& run, const Json& account) {
    platform::Program program = prepare_program(run.profile(), account);
    AgentRun agent = create_agent_run(run, account, program.arguments.front());
    try {
        return run_agent(agent, std::move(program));
    } catch (...) {
        close_mailbox(agent);
        throw;
    }
}

}  // namespace providers
