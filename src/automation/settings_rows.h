#pragma once

#include "automation/due.h"
#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"
#include "store/settings_rows.h"

namespace automation {

inline void shorten_member(Json& object, const char* member) {
    constexpr std::size_t shown = 200;
    if (base::member(object, member).is_string())
        object[member] = base::shorten(base::text(object, member), shown);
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
inline store::Record short_copies(const store::Record& copies) {
    Json pages = Json::object();
    for (const auto& [address, copy] : base::member(*copies, "pages").items()) {
        const std::string text = copy.is_string() ? copy.get<std::string>() : "";
        if (text.starts_with("[PAGE NOT AVAILABLE")) pages[address] = text.substr(0, text.find('\n'));
    }
    return std::make_shared<const Json>(Json{{"id", base::member(*copies, "id")},
                                             {"kind", "watch-pages"},
                                             {"pages", std::move(pages)},
                                             {"changes", base::member(*copies, "changes")}});
}

inline void cut_off_workflow(Json& run) {
    run["error"] =
        "The app was closed during this step. Look at the results so far before starting the workflow again.";
    run["activeTaskId"] = nullptr;
}

inline std::int64_t clock_time() {  // local time as if it were UTC
    return base::Zone{}.local(base::now_seconds()).time_since_epoch().count();
}

// Marks everything due until now as started, since a restored backup doesn't contain the latest starts.
inline void count_starts(Json& row) {
    row["lastSlot"] = base::utc_date_time(clock_time());
}

inline void count_starts_of_schedule(Json& row) {
    count_starts(row);
    row["retryDate"] = base::utc_date(clock_time());
    row["dispatchId"] = row["dispatchPrevious"] = row[retry_is_due] = nullptr;
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "schedule:",
     .kind = "schedule",
     .refusal = "Use the schedule workflow",
     .restored = count_starts_of_schedule,
     .without_account = store::WithoutAccount::has_none},
    {.id = "schedule-proposal:",
     .kind = "schedule-proposal",
     .refusal = "Use the confirmation card in the chat"},
    {.id = "watch-pages:",
     .kind = "watch-pages",
     .refusal = "Watched pages are kept by the app",
     .kept = short_copies},
    {.id = "workflow:", .kind = "workflow", .refusal = "Use the Workflows screen", .restored = count_starts},
    {.id = "workflow-run:",
     .kind = "workflow-run",
     .refusal = "Use the Workflows screen",
     .kept = store::rewritten<shorten_workflow_run>,
     .interrupted = cut_off_workflow,
     .restored =
         [](Json& row) {
             if (!base::is_text(row, "status", "running")) return;
             row["status"] = "interrupted";
             cut_off_workflow(row);
         }},
    {.id = "workflow-rights:",
     .kind = "workflow-rights",
     .refusal = "Use the Workflows screen",
     .shown = store::nothing},
    {.id = "journal:", .refusal = "Use the journal window", .shown = store::nothing},
};

}  // namespace automation
