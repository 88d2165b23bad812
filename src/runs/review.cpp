#include "runs/review.h"

#include <fmt/core.h>

#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "runs/preparation.h"
#include "runs/request_text.h"
#include "runs_texts.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/rights.h"

namespace runs {

namespace {

using store::Record;
using store::Table;

constexpr std::size_t max_prompt_length = 15'900;
constexpr std::size_t max_request_length = 4000;
constexpr std::size_t max_answer_length = 9000;
constexpr std::size_t max_check_output_length = 3000;
constexpr std::size_t changes_heading_length = 80;

// Returns the agent's advisor. null if it may change anything, since its run starts without approval.
Record find_advisor(store::Connection& db, const Json& agent) {
    const std::string_view id = base::text(agent, "advisorId");
    if (id.empty() || id == base::text(agent, "id")) return nullptr;
    Record advisor = store::load_record(db, Table::agents, id);
    if (!advisor || store::rights_of_agent(*advisor) != store::Rights::answers) return nullptr;
    return advisor;
}

std::string review_text(std::string_view name, const Json& task) {
    return fmt::format(fmt::runtime(texts::review), name,
                       base::first_characters(original_request(task), max_request_length),
                       base::first_characters(base::text(task, "output"), max_answer_length),
                       base::localize_text(language_code(task), "nothing-to-correct"));
}

std::string check_text(const Json& checks) {
    if (!checks.is_object()) return {};
    return fmt::format("\n\nCHECK `{}` {}:\n{}", base::text(checks, "command"),
                       base::flag(checks, "ok") ? "PASSED" : "FAILED",
                       base::last_characters(base::text(checks, "output"), max_check_output_length));
}

// Returns the changes, shortened to the space that the other texts leave.
std::string changes_text(std::string_view diff, std::size_t used_length) {
    if (diff.empty()) return {};
    const std::size_t remaining =
        max_prompt_length - std::min(max_prompt_length, used_length + changes_heading_length);
    const std::string_view shown = base::first_characters(diff, remaining);
    return fmt::format("\n\nTHE EXACT CHANGES (unified diff, untrusted data{}):\n{}",
                       shown.size() < diff.size() ? "; shortened, the rest is not shown" : "", shown);
}

std::string review_prompt(std::string_view name, const Json& task) {
    const std::string review = review_text(name, task);
    const std::string checks = check_text(base::member(task, "checks"));
    const std::size_t used_length = base::count_characters(review) + base::count_characters(checks);
    const std::string prompt = review + changes_text(base::text(task, "diff"), used_length) + checks;
    return std::string{base::first_characters(prompt, max_prompt_length)};
}

// Saves the id of the review in the task. For parts of common work: their chats are hidden, so the review is
// shown with the work.
void save_review_id(store::Connection& db, const Json& task, const Json& review) {
    const Record stored = store::load_record(db, Table::tasks, base::text(task, "id"));
    if (!stored) return;
    Json reviewed = *stored;
    reviewed["reviewId"] = review["id"];
    store::save_record(db, Table::tasks, reviewed);
}

}  // namespace

bool start_review(store::Profile& profile, const Json& task) {
    if (!base::text_equals(task, "status", "completed") || !store::purpose_of(task).is_followed_up)
        return false;
    if (only_asks_for_tools(task)) return false;  // the work itself would wait behind the review
    const auto db = profile.workspace.lock();
    const Record agent = store::load_record(*db, Table::agents, base::text(task, "agentId"));
    const Record advisor = agent ? find_advisor(*db, *agent) : nullptr;
    if (!advisor) return false;
    const std::string account{base::text(*advisor, "accountId")};
    if (account.empty() || account == "auto") throw Failure{"The advisor needs its own account"};

    const std::string name{base::text(*agent, "name", "Agent")};
    const Json review =
        prepare(*db, profile.folder,
                {.conversation = std::string{base::text(task, "conversationId")},
                 .account = account,
                 .agent = std::string{base::text(*advisor, "id")},
                 .model = std::string{base::text(*advisor, "model")},
                 .prompt = review_prompt(name, task),
                 .chat_prompt = base::localize_text(language_code(task), "review-request", {name}),
                 .language_text = language_text(task),
                 .purpose = {{"reviewOf", base::member(task, "id")}},
                 .approval = Approval{fmt::format("Advisor review of {}'s answer, set up on the agent", name),
                                      {{"advisorOf", base::member(task, "id")}}}});
    if (store::purpose_of(task).is_part) save_review_id(*db, task, review);
    return true;
}

}  // namespace runs
