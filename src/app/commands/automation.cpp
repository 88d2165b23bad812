// Commands for schedules, workflows, the journal and news feeds.
#include "app/commands/areas.h"
#include "app/services.h"
#include "automation/journal.h"
#include "automation/proposals.h"
#include "automation/schedule.h"
#include "automation/workflow.h"
#include "automation/workflow_run.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "base/time.h"
#include "knowledge/news/briefing.h"
#include "knowledge/news/schedule_urls.h"
#include "store/records.h"

namespace app {

namespace {

using store::Connection;
using store::Table;

std::string id_of(const Json& payload) {
    return std::string{base::text(payload, "id")};
}

// Schedules

Json save_schedule(Connection& db, const Json& payload) {
    return automation::save_schedule(db, base::member(payload, "value"), base::flag(payload, "confirmed"));
}

Json delete_schedule(Connection& db, const Json& payload) {
    automation::delete_schedule(db, id_of(payload));
    return true;
}

Json start_now(Services& services, const Json& payload) {
    return services.schedules.start_now(id_of(payload));
}

// Starts the schedules that are due at the time sent by the page.
Json tick(Services& services, const Json& payload) {
    automation::Moment moment = automation::moment_at(base::now_seconds());
    const Json& minutes = base::member(payload, "minutes");
    const Json& weekday = base::member(payload, "weekday");
    moment.date = base::text(payload, "date");
    if (moment.date.size() != 10) throw Failure{"Invalid date"};
    if (!minutes.is_number_integer() || minutes < 0 || minutes >= 1440) throw Failure{"Invalid time"};
    if (!weekday.is_number_integer() || weekday < 1 || weekday > 7) throw Failure{"Invalid weekday"};
    moment.minute = minutes.get<int>();
    moment.weekday = weekday.get<int>();
    return services.schedules.tick(moment);
}

// Translates the prompt of a predefined schedule to the interface language. Returns false if the user has
// edited it.
Json localize_preset(Connection& db, const Json& payload) {
    const std::string id = id_of(payload);
    const std::string_view prompt = base::text(payload, "prompt");
    if (!automation::is_schedule_id(id)) throw Failure{"Invalid schedule"};
    if (base::trim(prompt).empty() || base::count_characters(prompt) > 600) throw Failure{"Invalid prompt"};
    const store::Record stored = store::load_record_strict(db, Table::settings, id);
    if (!stored) throw Failure{"Schedule not found"};
    if (!automation::is_predefined_task(base::text(*stored, "prompt"))) return false;
    Json schedule = *stored;
    schedule["prompt"] = prompt;
    store::save_record(db, Table::settings, schedule);
    return true;
}

Json check_feeds(Services& services, const Json& payload) {
    Json typed{{"newsFeeds", base::member(payload, "feeds")}};
    news::complete_urls(typed);
    return news::test_feeds(news::feeds(typed), services.schedules.stop_token());
}

// Workflows

Json announce_change(Services& services, Json record) {
    services.profile.events("quarn:task-progress",
                            {{"id", base::member(record, "id")}, {"status", "workflow-updated"}});
    return record;
}

Json save_workflow(Services& services, const Json& payload) {
    return announce_change(
        services, automation::save_workflow(*services.workspace->lock(), base::member(payload, "value"),
                                            base::flag(payload, "confirmed")));
}

Json delete_workflow(Services& services, const Json& payload) {
    return announce_change(services,
                           automation::delete_workflow(*services.workspace->lock(), id_of(payload)));
}

Json start_workflow(Services& services, const Json& payload) {
    return announce_change(services,
                           automation::start_workflow(services.profile, services.queue, id_of(payload),
                                                      base::member(payload, "input")));
}

Json approve_step(Services& services, const Json& payload) {
    return announce_change(services,
                           automation::approve_workflow_step(services.profile, services.queue, id_of(payload),
                                                             base::text(payload, "note")));
}

Json stop_workflow(Services& services, const Json& payload) {
    return announce_change(services,
                           automation::stop_workflow(services.profile, services.queue, id_of(payload)));
}

platform::FileDialog workflow_dialog(platform::FileDialog::Kind kind, std::string file_name = {}) {
    return {.kind = kind,
            .file_name = std::move(file_name),
            .filter_name = "Tavrel workflow",
            .extensions = {"json"}};
}

std::string file_name_of(const Json& document) {
    std::string name;
    std::string_view rest = base::text(document, "name", "postup");
    while (!rest.empty()) {
        const char32_t c = base::next_character(rest);
        base::append_character(name, base::is_alphanumeric(c) || c == ' ' || c == '-' ? c : U'_');
    }
    return std::string{base::trim(name)} + ".tavrel-workflow.json";
}

Json export_workflow(Services& services, const Json& payload) {
    const Json document = [&] {
        const auto db = services.workspace->lock();
        return automation::export_workflow(*db, *automation::load_workflow(*db, id_of(payload)));
    }();
    const auto chosen = services.profile.desktop.choose(
        workflow_dialog(platform::FileDialog::save_file, file_name_of(document)));
    if (chosen.empty()) return nullptr;
    if (!chosen.front().is_absolute()) throw Failure{"Invalid file name"};
    base::or_fail("Cannot write the file", [&] {
        base::write_file(chosen.front(), document.dump(2, ' ', false, Json::error_handler_t::replace));
    });
    return {{"path", chosen.front().string()}};
}

Json import_workflow(Services& services, const Json&) {
    constexpr std::uintmax_t max_bytes = 512 << 10;
    const auto chosen = services.profile.desktop.choose(workflow_dialog(platform::FileDialog::open_file));
    if (chosen.empty()) return nullptr;
    const std::filesystem::path& file = chosen.front();
    if (!file.is_absolute()) throw Failure{"Invalid file name"};
    if (base::or_fail("Cannot read the file", [&] { return std::filesystem::file_size(file); }) > max_bytes)
        throw Failure{"This file is too large for a workflow"};
    const auto document = base::parse_json(
        base::or_fail("Cannot read the file", [&] { return base::read_file(file, max_bytes); }));
    if (!document) throw Failure{"This file is not a Tavrel workflow"};
    return automation::import_workflow(*services.workspace->lock(), *document);
}

// The journal

Json journal_day(Services& services, const Json& payload) {
    return automation::journal_day(*services.workspace,
                                   base::optional_text(payload, "day").value_or(automation::today()));
}

Json journal_days(Services& services, const Json&) {
    return automation::journal_days(*services.workspace);
}

Json save_journal_note(Connection& db, const Json& payload) {
    automation::save_journal_note(db, std::string{base::text(payload, "day")}, base::text(payload, "note"));
    return true;
}

}  // namespace

std::vector<Command> automation_commands() {
    return {
        {"schedule_action", action_and_payload,
         Actions{"Unknown schedule action",
                 {{"save", save_schedule},
                  {"delete", delete_schedule},
                  {"runNow", start_now},
                  {"tick", tick},
                  {"localizePreset", localize_preset}}}},
        {"schedule_proposal_action", action_and_payload,
         Actions{"Unknown proposal action",
                 {{"edit", automation::edit_proposal},
                  {"confirm", automation::confirm_proposal},
                  {"dismiss", automation::dismiss_proposal}}}},
        {"workflow_action", action_and_payload,
         Actions{"Unknown workflow action",
                 {{"save", save_workflow},
                  {"delete", delete_workflow},
                  {"start", start_workflow},
                  {"approve", approve_step},
                  {"stop", stop_workflow},
                  {"export", export_workflow},
                  {"import", import_workflow}}}},
        {"journal_action", action_and_payload,
         Actions{"Unknown journal action",
                 {{"day", journal_day}, {"days", journal_days}, {"save", save_journal_note}}}},
        {"news_action", action_and_payload, Actions{"Unknown news action", {{"look", check_feeds}}}},
    };
}

}  // namespace app
