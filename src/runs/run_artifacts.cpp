#include "runs/run_artifacts.h"

#include <set>

#include "accounts/methods.h"
#include "base/failure.h"
#include "base/time.h"
#include "memory/memory_entries.h"
#include "providers/agent_process.h"
#include "providers/sessions.h"
#include "runs/private_answers.h"
#include "runs/request_text.h"
#include "store/private_answers.h"
#include "store/records.h"
#include "store/task_members.h"

namespace runs {

namespace {

using store::Table;

void record_used_skills(store::Connection& db, const Json& task) {
    const std::string& own = accounts::method_of(base::member(task, store::task::account)).skills;
    const std::string tool = own.empty() ? "claude-code" : own;
    std::set<std::string> skills;
    for (const Json& entry : base::array(task, "activity")) {
        if (base::text_equals(entry, "kind", "skill")) skills.emplace(base::text(entry, "text"));
    }
    skills.erase("");
    for (const std::string& skill : skills) {
        store::save_record(db, Table::settings,
                           {{"id", "skill-verified:" + tool + ":" + skill},
                            {"kind", "skill-verified"},
                            {"tool", tool},
                            {"name", skill},
                            {"agentId", base::member(task, "agentId")},
                            {"task", base::member(task, "id")},
                            {"at", base::now_seconds()}});
    }
}

// Saves the session of the agent program for the conversation. Returns the row of the previous session if
// that was a different one, otherwise null.
Json save_session(store::Connection& db, const Json& task) {
    const Json& session = base::member(task, "cliSession");
    const std::string_view conversation = base::text(task, "conversationId");
    const std::string id = providers::session_row_id(conversation);
    const store::Record before = store::load_record(db, Table::settings, id);

    const Json& account = base::member(task, store::task::account);
    const Json& turns = base::member(session, "turns");
    const bool is_resumed = base::flag(session, "resumed") && turns.is_number_integer();
    Json row = session;
    row.update({{"id", id},
                {"kind", "cli-session"},
                {"conversationId", conversation},
                {"method", base::member(account, "method")},
                {"account", base::member(account, "id")},
                {"lastTaskId", base::member(task, "id")},
                {"at", base::now_seconds()},
                {"turns", is_resumed ? turns.get<std::int64_t>() + 1 : 1}});
    store::force_save_record(db, Table::settings, row);
    const bool has_changed = before && base::member(*before, "sessionId") != base::member(row, "sessionId");
    return has_changed ? *before : Json{};
}

void remove_old_sessions(const store::Profile& profile, const Json& account, const Json& replaced) {
    providers::remove_session_files(profile.folder, replaced);
    if (base::text_equals(account, "profile", "default")) return;  // these sessions are the user's own
    providers::remove_stale_sessions(providers::agent_home(profile.folder, account),
                                     base::text(account, "method"));
}

template <class Work>
void ignore_errors(const Work& work) {
    try {
        work();
    } catch (const std::exception&) {
        // Ignored: the other steps may still succeed.
    }
}

}  // namespace

void save_memory_note(store::Connection& db, const Json& task, std::string_view answer) {
    ignore_errors([&] {
        const std::string request = is_request_private(db, task)
                                        ? std::string{store::private_answer_placeholder}
                                        : original_request(task);
        memory::remember_run(db, task, request, remove_continuation_markers(readable_text(answer)));
    });
}

void save_run_artifacts(store::Profile& profile, const Json& task, bool has_answer) {
    if (!has_answer) return;
    const bool has_session =
        !base::text(task, "conversationId").empty() &&
        providers::is_session_id(base::text(base::member(task, "cliSession"), "sessionId"));
    Json replaced;
    ignore_errors([&] {
        const auto db = profile.workspace.lock();
        if (base::text_equals(task, "status", "completed"))
            ignore_errors([&] { record_used_skills(*db, task); });
        if (has_session) ignore_errors([&] { replaced = save_session(*db, task); });
        // The texts of a team's lead are meant for the program until the team has its answer.
        const std::string_view stage = base::text(task, "teamStage", "worker");
        if (stage == "worker" && !only_asks_for_tools(task))
            save_memory_note(*db, task, base::text(task, "output"));
    });
    if (has_session)
        ignore_errors(
            [&] { remove_old_sessions(profile, base::member(task, store::task::account), replaced); });
}

}  // namespace runs
