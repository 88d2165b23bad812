#include "agents/teams/outcome.h"

#include <fmt/format.h>

#include "agents/teams/record.h"
#include "agents/teams/stages.h"
#include "base/localize.h"
#include "base/text.h"
#include "runs/failure_cause.h"
#include "runs/notification.h"
#include "runs/request_text.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/private_answers.h"
#include "store/settings.h"

namespace teams {

namespace {

std::string unchecked_results(const std::string& language, const Json& run) {
    const std::string results = join_worker_outputs(run);
    if (results.empty()) return results;
    return base::localize_text(language, "team-unchecked") + "\n\n" + results;
}

// Returns why the team stopped: the error of the task that failed, otherwise that of the team run. Empty if
// there is none.
std::string find_error(const Json& run, const Json& task) {
    const std::string_view error = can_continue(task) ? "" : base::trim(base::text(task, "error"));
    return std::string{error.empty() ? base::text(run, "error") : error};
}

std::string describe_failure(const std::string& language, const std::string& failure) {
    if (failure.empty()) return base::localize_text(language, "step-failed");
    const std::string_view kind = runs::classify_failure(failure).kind;
    return kind == "other" ? failure : fmt::format("{} ({})", runs::failure_text(language, kind), failure);
}

std::string describe_stop(const std::string& language, const Json& run, const std::string& failure) {
    const std::string text =
        base::localize_text(language, "team-stopped", {describe_failure(language, failure)});
    const std::string results = unchecked_results(language, run);
    return results.empty() ? text : text + "\n\n" + results;
}

// Whether the answer is empty, apart from the note about shortened results.
bool is_blank(const std::string& language, std::string_view answer) {
    answer = base::trim(answer);
    return answer.empty() || answer == base::localize_text(language, "team-partial");
}

}  // namespace

void post_outcome(store::Connection& db, const Json& run, const Json& task) {
    const auto chat = base::optional_text(run, "originConversation");
    const std::string_view status = base::text(run, "status");
    if (!chat || (status != "blocked" && status != "completed")) return;
    if (!store::conversation_exists(db, *chat)) return;  // the team has ended nevertheless
    const std::string language = store::interface_language(db);
    Json metadata = {{"accountId", base::member(task, "accountId")},
                     {"model", base::member(task, "model")},
                     {"taskId", base::member(task, "id")},
                     {"teamRunId", base::member(run, "id")}};
    std::string text;
    std::string unchecked;
    if (status == "blocked") {
        const std::string failure = find_error(run, task);
        text = describe_stop(language, run, failure);
        if (!failure.empty()) metadata["failure"] = failure;  // the page shows it in the user's language
    } else {
        text = base::text(run, "finalOutput");
        if (is_blank(language, text)) unchecked = unchecked_results(language, run);
        if (!unchecked.empty()) {
            text = unchecked;
        } else if (!base::flag(run, "alone")) {
            metadata["teamCheck"] = {{"by", base::member(base::member(lead_of(run), "agent"), "name")},
                                     {"files", may_change_files(lead_of(run))},
                                     {"results", base::array(run, "workerOutputs").size()}};
        }
        const std::string_view notes = runs::split_answer(task).notes;
        if (!notes.empty() && base::text_equals(task, "teamStage", stage::review))
            metadata["notes"] = runs::remove_markers(notes);
    }
    store::mark_if_private(metadata, task);
    store::append_message(db, *chat, "assistant", text, metadata);
}

}  // namespace teams
