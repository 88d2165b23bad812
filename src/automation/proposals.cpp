#include "automation/proposals.h"

#include "agents/run_tools.h"
#include "automation/schedule.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/time.h"
#include "knowledge/news/schedule_urls.h"
#include "store/records.h"

namespace automation {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::string_view prefix = "schedule-proposal:";
constexpr std::int64_t max_age_seconds = 14 * 86'400;

void copy_members(Json& to, const Json& from, std::initializer_list<const char*> members) {
    for (const char* const member : members)
        to[member] = base::member(from, member);
}

Json schedule_from(const Json& proposal) {
    const bool is_watch = base::flag(proposal, "watch");
    Json schedule{{"id", std::string{schedule_prefix} + base::new_uuid()},
                  {"kind", "schedule"},
                  {"accountId", base::text(proposal, "accountId")},
                  {"model", ""},
                  {"enabled", true},
                  {"autoApprove", true},
                  {"watch", is_watch}};
    copy_members(schedule, proposal, {"name", "agentId", "prompt", "time", "days"});
    if (is_watch) {
        copy_members(schedule, proposal, {"until", "everyMinutes", "watchUrls"});
    } else {
        copy_members(schedule, proposal, {"moreTimes"});
    }
    const Json& end = base::member(proposal, "endAt");
    if (end.is_number_integer() && end >= 0) schedule["endAt"] = end;
    return schedule;
}

// Returns the account of the current run if the agent has no account of its own. Otherwise returns an empty
// string, and the schedule uses the agent's account.
Json account_for(const Json& task, const Json& agent) {
    const std::string_view own_account = base::text(agent, "accountId");
    return own_account.empty() || own_account == "auto" ? base::member(task, "accountId") : Json("");
}

Json proposal_from(const agents::EndedRun& run, const Json& agent, const Json& request) {
    const Json& task = run.task;
    Json proposal{{"id", std::string{prefix} + base::new_uuid()},
                  {"kind", "schedule-proposal"},
                  {"status", "pending"},
                  {"agentId", base::member(task, "agentId")},
                  {"accountId", account_for(task, agent)},
                  {"conversationId", base::member(task, "conversationId")},
                  {"runId", base::member(task, "id")},
                  {"taskId", base::member(task, "id")},
                  {"prompt", base::member(request, "task")},
                  {"watch", base::text_equals(request, "kind", "watch")},
                  {"at", base::now_seconds()}};
    copy_members(proposal, request, {"name", "time", "days"});
    const Json& end = base::member(request, "endAt");
    if (end.is_number_integer() && end >= 0) proposal["endAt"] = end;
    if (base::flag(proposal, "watch")) {
        copy_members(proposal, request, {"until", "everyMinutes"});
        proposal["watchUrls"] = base::member(request, "urls");
        news::complete_urls(proposal);
    } else {
        copy_members(proposal, request, {"moreTimes"});
    }
    return proposal;
}

void delete_old_proposals(Connection& db) {
    for (const Record& proposal : store::find_records(db, Table::settings, {.id_prefix = prefix})) {
        if (base::integer(*proposal, "at") < base::now_seconds() - max_age_seconds)
            store::delete_record(db, Table::settings, base::text(*proposal, "id"));
    }
}

std::string save_proposal(agents::EndedRun& run, const Json& request) {
    const Record agent = store::load_record_strict(run.db, Table::agents, run.agent());
    if (!agent) throw Failure{"The agent no longer exists"};
    const Json proposal = proposal_from(run, *agent, request);
    check_schedule(run.db, schedule_from(proposal));
    delete_old_proposals(run.db);
    store::save_record(run.db, Table::settings, proposal);
    return std::string{base::text(proposal, "id")};
}

Json load_pending(Connection& db, const Json& payload) {
    const std::string_view id = base::text(payload, "id");
    if (!id.starts_with(prefix)) throw Failure{"Unknown suggestion"};
    const Record proposal = store::load_record_strict(db, Table::settings, id);
    if (!proposal) throw Failure{"The suggestion no longer exists"};
    if (!base::text_equals(*proposal, "status", "pending"))
        throw Failure{"This suggestion was already answered"};
    return *proposal;
}

void save_status(Connection& db, Json proposal, const char* status) {
    proposal["status"] = status;
    store::save_record(db, Table::settings, proposal);
}

}  // namespace

void save_schedule_proposals(agents::EndedRun& run, const std::vector<Json>& requests) {
    Json saved_ids = base::array(run.task, "scheduleProposals");
    for (const Json& recorded : requests) {
        const Json& request = base::member(recorded, "request");
        try {
            saved_ids.push_back(save_proposal(run, request));
        } catch (const Failure& failure) {
            run.post_note("schedule-not-proposed",
                          {std::string{base::text(request, "name")}, failure.what()});
        }
    }
    if (!saved_ids.empty()) run.changes["scheduleProposals"] = std::move(saved_ids);
}

std::string schedule_proposals_note(const providers::AgentRun& agent) {
    if (!agents::has_agent_tools(agent.task()) || !base::member(agent.task(), "scheduleId").is_null())
        return {};
    return "\nRegular checks: when the user wants something done or watched regularly (every hour, every "
           "morning, until Friday), call propose_schedule. The user confirms it on a card in this chat, so "
           "never say it is already running.";
}

Json edit_proposal(Connection& db, const Json& payload) {
    const Json proposal = load_pending(db, payload);
    save_status(db, proposal, "edited");
    return schedule_from(proposal);
}

Json confirm_proposal(Connection& db, const Json& payload) {
    Json proposal = load_pending(db, payload);
    Json schedule = schedule_from(proposal);
    schedule["autoApprove"] = base::flag(payload, "autoApprove");
    store::Savepoint savepoint{db, "confirm_proposal"};
    schedule = save_schedule(db, std::move(schedule), base::flag(payload, "confirmed"));
    proposal["scheduleId"] = schedule["id"];
    save_status(db, std::move(proposal), "confirmed");
    savepoint.release();
    return schedule;
}

Json dismiss_proposal(Connection& db, const Json& payload) {
    save_status(db, load_pending(db, payload), "cancelled");
    return true;
}

}  // namespace automation
