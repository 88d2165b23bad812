#include "automation/journal.h"

#include <algorithm>
#include <map>
#include <set>

#include "accounts/run_figures.h"
#include "automation/due.h"
#include "base/failure.h"
#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"
#include "runs/request_text.h"
#include "store/chats/organization.h"
#include "store/page/run_lists.h"
#include "store/quick_record.h"
#include "store/records.h"
#include "store/tasks.h"

namespace automation {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::string_view note_prefix = "journal:";
constexpr std::size_t max_note_length = 20'000;
constexpr std::size_t max_title_length = 140;
constexpr std::size_t max_days = 60;

// Returns when the run finished, nullopt if the journal doesn't list it.
std::optional<std::int64_t> finish_time(const accounts::RunFigures& run) {
    if (!run.purpose->is_work || (run.status != "completed" && run.status != "failed")) return std::nullopt;
    return run.finished ? run.finished : run.created;
}

void check_day(const std::string& day) {
    if (day.size() != 10 || !base::parse_date_time(day + "T00:00:00Z")) throw Failure{"Choose a day"};
}

// A local day as a range of Unix times; `end` is exclusive. If a clock change skips midnight, the day begins
// later.
struct Day {
    std::int64_t begin;
    std::int64_t end;
    bool contains(std::int64_t time) const { return time >= begin && time < end; }
};

Day day_around(const base::TimeZone& zone, std::int64_t time) {
    const auto day = std::chrono::floor<std::chrono::days>(zone.local(time));
    return {zone.start_of_day(day), zone.start_of_day(day + std::chrono::days{1})};
}

Day read_day(const std::string& day) {
    const std::int64_t noon = base::parse_date_time(day + "T12:00:00Z").value();
    const std::chrono::local_seconds local{std::chrono::seconds{noon}};
    const base::TimeZone zone;
    return day_around(zone, zone.instants(local).front());
}

// Data for one day of the journal, with the runs in descending order of their rows.
struct DayRecords {
    std::vector<std::pair<std::int64_t, store::StoredRun>> runs;  // with their finish times
    std::map<std::string, std::string, std::less<>> agents;
    std::map<std::string, std::string, std::less<>> projects;  // names by conversation id
    std::string note;
};

std::map<std::string, std::string, std::less<>> load_names(Connection& db, Table table) {
    std::map<std::string, std::string, std::less<>> names;
    for (const Record& record : store::load_records(db, table))
        names.emplace(base::text(*record, "id"), base::text(*record, "name"));
    return names;
}

std::string_view find_name(const std::map<std::string, std::string, std::less<>>& names,
                           std::string_view id) {
    const auto found = names.find(id);
    return found == names.end() ? std::string_view{} : found->second;
}

DayRecords load_day(store::Workspace& workspace, const std::string& day) {
    const accounts::AllRuns all = accounts::run_figures(workspace);
    const Day day_range = read_day(day);
    std::map<std::int64_t, std::int64_t, std::greater<>> times;  // finish times by row
    std::set<std::string_view> conversations;
    for (const auto& run : *all) {
        const auto time = finish_time(*run);
        if (!time || !day_range.contains(*time)) continue;
        times.emplace(run->row, *time);
        conversations.insert(run->conversation);
    }
    DayRecords records;
    const auto db = workspace.lock();
    for (const auto& [row, time] : times) {
        for (store::StoredRun& run : store::load_runs(*db, {row}))
            records.runs.emplace_back(time, std::move(run));
    }
    records.agents = load_names(*db, Table::agents);
    const auto projects = load_names(*db, Table::projects);
    for (const std::string_view conversation : conversations) {
        const Record organization = store::load_organization(*db, conversation);
        records.projects.emplace(conversation, find_name(projects, base::text(*organization, "projectId")));
    }
    if (const Record note = store::load_record(*db, Table::settings, std::string{note_prefix} + day))
        records.note = base::text(*note, "note");
    return records;
}

using Counts = std::map<std::string, int, std::less<>>;

void count(Counts& counts, std::string_view name) {
    if (!name.empty()) ++counts[std::string{name}];
}

Json ranked(const Counts& counts) {
    std::vector<std::pair<std::string, int>> sorted{counts.begin(), counts.end()};
    std::ranges::stable_sort(sorted, std::greater{}, &std::pair<std::string, int>::second);
    Json list = Json::array();
    for (const auto& [name, runs] : sorted)
        list.push_back({{"name", name}, {"runs", runs}});
    return list;
}

}  // namespace

std::string today() {
    return moment_at(base::now_seconds()).date;
}

Json journal_day(store::Workspace& workspace, const std::string& day) {
    check_day(day);
    const DayRecords records = load_day(workspace, day);
    int done = 0;
    Counts agents;
    Counts projects;
    Json plans = Json::array();
    std::vector<Json> items;
    for (const auto& [time, run] : records.runs) {
        const store::QuickRecord task{run.sealed};
        const std::string_view agent = find_name(records.agents, task.text("agentId"));
        const std::string_view project = find_name(records.projects, task.text("conversationId"));
        const Json heading = store::read_heading(task);
        count(agents, agent);
        count(projects, project);
        done += task.text("status") == "completed" ? 1 : 0;
        const Json updated = task.value("plansUpdated");
        for (const Json& plan : updated.is_array() ? updated : Json::array()) {
            if (plan.is_string() && std::ranges::count(plans, plan) == 0) plans.push_back(plan);
        }
        items.push_back({{"at", time},
                         {"status", task.text("status")},
                         {"agent", agent},
                         {"agentId", task.value("agentId")},
                         {"project", project},
                         {"title", base::shorten(base::collapse_spaces(runs::request_without_sender(heading)),
                                                 max_title_length)},
                         {"conversationId", store::chat_of(heading)},
                         {"scheduleId", task.value("scheduleId")}});
    }
    std::ranges::stable_sort(items, {}, [](const Json& item) { return base::integer(item, "at"); });
    return {{"day", day},
            {"done", done},
            {"failed", static_cast<int>(items.size()) - done},
            {"agents", ranked(agents)},
            {"projects", ranked(projects)},
            {"plans", std::move(plans)},
            {"items", std::move(items)},
            {"note", records.note}};
}

Json journal_days(store::Workspace& workspace) {
    const accounts::AllRuns all = accounts::run_figures(workspace);
    std::map<std::string, int, std::greater<>> runs;
    const base::TimeZone zone;
    Day day{0, 0};
    int* runs_of_day = nullptr;
    for (const auto& run : *all) {
        const auto time = finish_time(*run);
        if (!time) continue;
        if (!runs_of_day || !day.contains(*time)) {  // consecutive runs are mostly from the same day
            day = day_around(zone, *time);
            runs_of_day = &runs[moment_at(*time).date];
        }
        ++*runs_of_day;
    }
    std::set<std::string, std::less<>> days_with_note;
    {
        const auto db = workspace.lock();
        for (const Record& note : store::find_records(*db, Table::settings, {.id_prefix = note_prefix})) {
            if (!base::trim(base::text(*note, "note")).empty())
                days_with_note.emplace(base::text(*note, "id").substr(note_prefix.size()));
        }
    }
    for (const std::string& day_with_note : days_with_note)
        runs.emplace(day_with_note, 0);
    runs.emplace(today(), 0);
    Json days = Json::array();
    for (const auto& [date, count] : runs) {
        if (days.size() == max_days) break;
        days.push_back({{"day", date}, {"runs", count}, {"note", days_with_note.contains(date)}});
    }
    return days;
}

void save_journal_note(Connection& db, const std::string& day, std::string_view note) {
    check_day(day);
    store::save_record(db, Table::settings,
                       {{"id", std::string{note_prefix} + day},
                        {"kind", "journal"},
                        {"day", day},
                        {"note", base::first_characters(note, max_note_length)},
                        {"at", base::now_seconds()}});
}

}  // namespace automation
