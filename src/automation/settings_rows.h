#pragma once

#include "automation/due.h"
#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"
#include "store/settings_rows.h"

namespace automation {

inline void shorten_member(Json& object, const char* member) {
    constexpr std::size_t max_length = 200;
    if (base::member(object, member).is_string())
        object[member] = base::shorten(base::text(object, member), max_length);
}

// Removes the outputs of the steps, which their tasks also contain, and shortens the input and the prompts.
inline void shorten_workflow_run(Json& run) {
    run.erase("finalOutput");
    if (run.contains("input")) shorten_member(run["input"], "text");
    if (base::member(run, "steps").is_array()) {
        for (Json& step : run["steps"])
            shorten_member(step, "prompt");
    }
    if (base::member(run, "outputs").is_array()) {
        for (Json& output : run["outputs"])
            if (output.is_object()) output.erase("output");
    }
}

// Reduces the copies of watched pages, which are long, to the errors of unavailable pages and the references
// to the tasks with the last changes.
inline store::Record shorten_page_copies(const store::Record& copies) {
    Json pages = Json::object();
    for (const auto& [url, copy] : base::member(*copies, "pages").items()) {
        const std::string text = copy.is_string() ? copy.get<std::string>() : "";
        if (text.starts_with("[PAGE NOT AVAILABLE")) pages[url] = text.substr(0, text.find('\n'));
    }
    return std::make_shared<const Json>(Json{{"id", base::member(*copies, "id")},
                                             {"kind", "watch-pages"},
                                             {"pages", std::move(pages)},
                                             {"changes", base::member(*copies, "changes")}});
}

inline void mark_workflow_interrupted(Json& run) {
    run["error"] =
        "The app was closed during this step. Look at the results so far before starting the workflow again.";
    run["activeTaskId"] = nullptr;
}

inline std::int64_t local_seconds() {  // local time as if it were UTC
    return base::TimeZone{}.local(base::now_seconds()).time_since_epoch().count();
}

// Marks everything due until now as started, since a restored backup doesn't contain the latest starts.
inline void mark_due_as_started(Json& row) {
    row["lastSlot"] = base::utc_date_time(local_seconds());
}

inline void mark_due_schedule_as_started(Json& row) {
    mark_due_as_started(row);
    row["retryDate"] = base::utc_date(local_seconds());
    row["dispatchId"] = row["dispatchPrevious"] = row[pending_retry_date] = nullptr;
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "schedule:",
     .kind = "schedule",
     .write_error = "Use the schedule workflow",
     .on_restored = mark_due_schedule_as_started,
     .on_account_deletion = store::OnAccountDeletion::clear_account},
    {.id = "schedule-proposal:",
     .kind = "schedule-proposal",
     .write_error = "Use the confirmation card in the chat"},
    {.id = "watch-pages:",
     .kind = "watch-pages",
     .write_error = "Watched pages are kept by the app",
     .cached = shorten_page_copies},
    {.id = "workflow:",
     .kind = "workflow",
     .write_error = "Use the Workflows screen",
     .on_restored = mark_due_as_started},
    {.id = "workflow-run:",
     .kind = "workflow-run",
     .write_error = "Use the Workflows screen",
     .cached = store::rewrite_row<shorten_workflow_run>,
     .on_interrupted = mark_workflow_interrupted,
     .on_restored =
         [](Json& row) {
             if (!base::text_equals(row, "status", "running")) return;
             row["status"] = "interrupted";
             mark_workflow_interrupted(row);
         }},
    {.id = "workflow-rights:",
     .kind = "workflow-rights",
     .write_error = "Use the Workflows screen",
     .shown = store::hide_row},
    {.id = "journal:", .write_error = "Use the journal window", .shown = store::hide_row},
};

}  // namespace automation
