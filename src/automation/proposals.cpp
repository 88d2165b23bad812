#include "automation/proposals.h"

#include "agents/tools_of_a_run.h"
#include "automation/schedule.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/time.h"
#include "knowledge/news/addresses.h"
#include "store/records.h"

namespace automation {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::string_view prefix = "schedule-proposal:";
constexpr std::int64_t kept_seconds = 14 * 86'400;

void copy(Json& to, const Json& from, std::initializer_list<const char*> members) {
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
    copy(schedule, proposal, {"name", "agentId", "prompt", "time", "days"});
    if (is_watch) {
        copy(schedule, proposal, {"until", "everyMinutes", "watchUrls"});
    } else {
        copy(schedule, proposal, {"moreTimes"});
    }
    const Json& end = base::member(proposal, "endAt");
    if (end.is_number_integer() && end >= 0) schedule["endAt"] = end;
    return schedule;
}

// Returns the account of the current run if the agent has no account of its own. Otherwise returns an empty
// string, and the schedule uses the agent's account.
Json account_for(const Json& task, const Json& agent) {
    const std::string_view own = base::text(agent, "accountId");
    return own.empty() || own == "auto" ? base::member(task, "accountId") : Json("");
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
                  {"watch", base::is_text(request, "kind", "watch")},
                  {"at", base::now_seconds()}};
    copy(proposal, request, {"name", "time", "days"});
    const Json& end = base::member(request, "endAt");
    if (end.is_number_integer() && end >= 0) proposal["endAt"] = end;
    if (base::flag(proposal, "watch")) {
        copy(proposal, request, {"until", "everyMinutes"});
        proposal["watchUrls"] = base::member(request, "urls");
        news::complete_addresses(proposal);
    } else {
        copy(proposal, request, {"moreTimes"});
    }
    return proposal;
}

void forget_old_proposals(Connection& db) {
    for (const Record& proposal : store::find_records(db, Table::settings, {.id_prefix = prefix})) {
        if (base::integer(*proposal, "at") < base::now_seconds() - kept_seconds)
            store::delete_record(db, Table::settings, base::text(*proposal, "id"));
    }
}

std::string keep(agents::EndedRun& run, const Json& request) {
    const Record agent = store::load_needed(run.db, Table::agents, run.agent());
    if (!agent) throw Failure{"The agent no longer exists"};
    const Json proposal = proposal_from(run, *agent, request);
    check_schedule(run.db, schedule_from(proposal));
    forget_old_proposals(run.db);
    store::save_record(run.db, Table::settings, proposal);
    return std::string{base::text(proposal, "id")};
}

Json load_open(Connection& db, const Json& payload) {
    const std::string_view id = base::text(payload, "id");
    if (!id.starts_with(prefix)) throw Failure{"Unknown suggestion"};
    const Record proposal = store::load_needed(db, Table::settings, id);
    if (!proposal) throw Failure{"The suggestion no longer exists"};
    if (!base::is_text(*proposal, "status", "pending")) throw Failure{"This suggestion was already answered"};
    return *proposal;
}

void answer(Connection& db, Json proposal, const char* status) {
    proposal["status"] = status;
    store::save_record(db, Table::settings, proposal);
}

}  // namespace

void keep_schedule_proposals(agents::EndedRun& run, const std::vector<Json>& requests) {
    Json kept = base::array(run.task, "scheduleProposals");
    for (const Json& noted : requests) {
        const Json& request = base::member(noted, "request");
        try {
            kept.push_back(keep(run, request));
        } catch (const Failure& failure) {
            run.tell("schedule-not-proposed", {std::string{base::text(request, "name")}, failure.what()});
        }
    }
    if (!kept.empty()) run.changes["scheduleProposals"] = std::move(kept);
}

std::string tell_regular_checks(const providers::AgentRun& agent) {
    if (!agents::has_agent_tools(agent.task()) || !base::member(agent.task(), "scheduleId").is_null())
        return {};
    return "\nRegular checks: when the user wants something done or watched regularly (every hour, every "
           "morning, until Friday), call propose_schedule. The user confirms it on a card in this chat, so "
           "never say it is already running.";
}

Json edit_proposal(Connection& db, const Json& payload) {
    const Json proposal = load_open(db, payload);
    answer(db, proposal, "edited");
    return schedule_from(proposal);
}

Json confirm_proposal(Connection& db, const Json& payload) {
    Json proposal = load_open(db, payload);
    Json schedule = schedule_from(proposal);
    schedule["autoApprove"] = base::flag(payload, "autoApprove");
    store::Savepoint savepoint{db, "confirm_proposal"};
    schedule = save_schedule(db, std::move(schedule), base::flag(payload, "confirmed"));
    proposal["scheduleId"] = schedule["id"];
    answer(db, std::move(proposal), "confirmed");
    savepoint.release();
    return schedule;
}

Json dismiss_proposal(Connection& db, const Json& payload) {
    answer(db, load_open(db, payload), "cancelled");
    return true;
}

}  // namespace automation
