#include "automation/schedule.h"

#include <algorithm>

#include "accounts/profile.h"
#include "automation/due.h"
#include "automation/rights.h"
#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "knowledge/news/schedule_urls.h"
#include "knowledge/news/watched_pages.h"
#include "runs/routing.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "store/rights.h"

namespace automation {

namespace {

using store::Record;
using store::Table;

constexpr std::size_t max_id_length = 119;

void require(bool condition, const char* message) {
    if (!condition) throw Failure{message};
}

bool is_time(const Json& value) {
    return value.is_string() && base::parse_clock_time(value.get_ref<const std::string&>());
}

bool is_number_within(const Json& value, std::int64_t minimum, std::int64_t maximum) {
    return value.is_number_integer() && value >= minimum && value <= maximum;
}

bool is_text_within(std::string_view text, std::size_t maximum) {
    return !base::trim(text).empty() && base::count_characters(text) <= maximum;
}

void check_times(const Json& schedule) {
    require(is_time(base::member(schedule, "time")), "Use a time like 07:00");
    require(store::is_effort(base::member(schedule, "effort")),
            "Effort must be low, medium, high, xhigh or max");
    const Json& more = base::array(schedule, "moreTimes");
    require(more.size() <= 11 && std::ranges::all_of(more, is_time),
            "Use up to 12 times a day, each like 07:00");
    const Json& days = base::array(schedule, "days");
    require(!days.empty() && days.size() <= 7 &&
                std::ranges::all_of(days, [](const Json& day) { return is_number_within(day, 1, 7); }),
            "Choose at least one day");
}

void check_agent(store::Connection& db, const Json& schedule) {
    const Record agent = store::load_record_strict(db, Table::agents, base::text(schedule, "agentId"));
    if (!agent) throw Failure{"Choose an existing agent"};
    check_account(db, account_of(schedule, *agent));
}

void check_end(const Json& schedule) {
    const Json& end = base::member(schedule, "endAt");
    if (end.is_null()) return;
    const bool is_off = !base::flag(schedule, "enabled", true);
    require(end.is_number_integer() && end > 0 && (is_off || end > base::now_seconds()),
            "The end has already passed; choose a later end or none");
}

void check_watch(const Json& schedule) {
    if (!base::flag(schedule, "watch")) return;
    require(is_number_within(base::member(schedule, "everyMinutes"), 15, 1440),
            "Check every 15 to 1440 minutes");
    require(is_time(base::member(schedule, "until")), "Use an end time like 22:00");
    require(base::parse_clock_time(base::text(schedule, "until")) >
                base::parse_clock_time(base::text(schedule, "time")),
            "The end time must be after the start time");
}

// Whether the only change switches the schedule off. That is allowed even if its agent or account no longer
// exists.
bool only_switches_off(Json schedule, const Record& stored) {
    if (!stored || base::flag(schedule, "enabled", true)) return false;
    schedule["enabled"] = base::member(*stored, "enabled");
    return schedule == *stored;
}

// Copies the members that runs have written from the stored record. The form can't change them.
void preserve_run_state(Json& schedule, const Record& stored) {
    for (const char* const member : {"lastDate", "lastTaskId", "conversationId", "earlierChats", "retryDate",
                                     "lastSlot", "lastRunAt", "lastResult", "lastFinishedAt"})
        schedule[member] = stored ? base::member(*stored, member) : Json();
    // Cancels a start that is still gathering its context, since it belongs to the previous version of the
    // schedule.
    if (stored && !base::text(*stored, "dispatchId").empty()) {
        schedule["lastResult"] = "changed";
        schedule[pending_retry_date] = nullptr;
    }
    schedule["dispatchId"] = schedule[reported_failure] = nullptr;
}

}  // namespace

bool is_schedule_id(std::string_view id) {
    return id.starts_with(schedule_prefix);
}

std::string account_of(const Json& schedule, const Json& agent) {
    const std::string_view own_account = base::text(schedule, "accountId");
    return std::string{own_account.empty() ? base::text(agent, "accountId") : own_account};
}

void check_account(store::Connection& db, const std::string& account) {
    require(!account.empty() && account != "auto",
            "Choose an account for this schedule or set the agent's preferred account");
    require(store::has_record(db, Table::accounts, account), "Choose an existing account");
}

bool needs_internet(store::Connection& db, const Json& work) {
    const Record agent = store::load_record(db, Table::agents, base::text(work, "agentId"));
    if (!agent) return false;
    const std::string account = account_of(work, *agent);
    try {
        const runs::Route route =
            runs::route_account(db, "planning", account.empty() ? "auto" : account,
                                base::text(*agent, "model"), {store::rights_of_agent(*agent)});
        return !accounts::answers_offline(*route.account);
    } catch (const Failure&) {
        return true;  // no usable account: the start will fail and tell the user
    }
}

void check_schedule(store::Connection& db, const Json& schedule) {
    require(is_text_within(base::text(schedule, "name"), 120),
            "Give the schedule a name up to 120 characters");
    require(is_text_within(base::text(schedule, "prompt"), 8000), "The task needs 1–8000 characters");
    check_times(schedule);
    check_agent(db, schedule);
    news::check_watched_pages(schedule);
    news::check_feeds(schedule);
    check_end(schedule);
    check_watch(schedule);
}

Json save_schedule(store::Connection& db, Json schedule, bool is_confirmed) {
    const std::string id{base::text(schedule, "id")};
    require(is_schedule_id(id) && id.size() <= max_id_length, "Invalid schedule");
    news::complete_urls(schedule);
    const Record stored = store::load_record_strict(db, Table::settings, id);
    if (!only_switches_off(schedule, stored)) check_schedule(db, schedule);
    require(is_confirmed, "Confirm the schedule, including whether its runs start without asking");

    const Record agent = store::load_record(db, Table::agents, base::text(schedule, "agentId"));
    const bool starts_automatically = base::flag(schedule, "autoApprove");
    const bool is_on = base::flag(schedule, "enabled", true);
    preserve_run_state(schedule, stored);
    if (base::member(schedule, "endAt").is_null()) schedule.erase("endAt");
    schedule.update({{"kind", "schedule"},
                     {"enabled", is_on},
                     {"ended", !is_on && has_ended(schedule, base::now_seconds())},
                     {"autoApprove", starts_automatically},
                     {"approvedScope", starts_automatically ? rights_of(agent ? *agent : Json()) : Json()},
                     {"scopeChanged", false},
                     {"watch", base::flag(schedule, "watch")}});
    store::save_record(db, Table::settings, schedule);
    return schedule;
}

void delete_schedule(store::Connection& db, const std::string& id) {
    require(is_schedule_id(id), "Invalid schedule");
    store::Savepoint savepoint{db, "delete_schedule"};
    store::force_delete_record(db, Table::settings, id);
    news::delete_copies(db, id);
    savepoint.release();
}

bool is_predefined_task(std::string_view prompt) {
    prompt = base::trim(prompt);
    const auto matches = [&](std::string_view beginning, std::string_view end) {
        return prompt.size() >= beginning.size() + end.size() && prompt.starts_with(beginning) &&
               prompt.ends_with(end);
    };
    return matches("Prepare my news digest. Write in ",
                   "keep politics neutral and say plainly when something is uncertain.") ||
           matches("Prepare my morning briefing in ", "Keep it under 15 bullet points.") ||
           (prompt.starts_with("Check whether anything needs my attention (for example a failed Vercel "
                               "deployment") &&
            prompt.find("Reply in ") != std::string_view::npos);
}

}  // namespace automation
