#include "runs/summary.h"

#include <algorithm>
#include <limits>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "memory/shared_memory.h"
#include "providers/sessions.h"
#include "runs/context_snapshot.h"
#include "runs/preparation.h"
#include "runs/queue.h"
#include "runs/routing.h"
#include "runs_texts.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/purposes.h"
#include "store/records.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::int64_t window = store::recent_turns;  // number of messages that one summary run reads
constexpr std::size_t max_earlier_length = 4000;
constexpr std::size_t max_prompt_length = 6000;
constexpr std::int64_t retry_delay = 900;
constexpr std::string_view heading = "Summary of ";

std::int64_t messages_in(Connection& db, std::string_view conversation) {
    return static_cast<std::int64_t>(store::count_messages(db, conversation));
}

Record load_note(Connection& db, std::string_view conversation) {
    return store::load_record(db, Table::memory, "summary-" + std::string{conversation});
}

std::int64_t count_covered(const Record& note) {
    return note ? std::max<std::int64_t>(0, base::integer(*note, "messageCount")) : 0;
}

bool is_enabled(Connection& db) {
    const Record setting = store::load_record(db, Table::settings, "conversation-summaries");
    return !setting || base::flag(*setting, "enabled", true);
}

std::vector<Record> summary_runs(Connection& db, std::string_view conversation,
                                 const std::vector<std::string_view>& statuses) {
    std::vector<Record> runs =
        store::find_records(db, Table::tasks, {.statuses = statuses, .conversation = conversation});
    std::erase_if(runs,
                  [&](const Record& run) { return !base::text_equals(*run, "memorySummary", conversation); });
    return runs;
}

bool is_being_updated(Connection& db, std::string_view conversation) {
    return !summary_runs(db, conversation, {"running", "queued"}).empty();
}

// Returns the error of the latest attempt if it failed, and was made after the summary was written. Otherwise
// null.
Json latest_failure(Connection& db, std::string_view conversation, const Json& written) {
    const std::vector<Record> ended = summary_runs(db, conversation, {"cancelled", "failed"});
    const auto latest = std::ranges::max_element(
        ended, {}, [](const Record& run) { return base::integer(*run, "finishedAt"); });
    const bool has_failed = latest != ended.end() && base::text_equals(**latest, "status", "failed") &&
                            (written.is_null() || base::member(**latest, "finishedAt") > written);
    return has_failed ? base::member(**latest, "error") : Json{};
}

bool has_failed_recently(Connection& db, std::string_view conversation, std::int64_t up_to) {
    const std::int64_t now = base::now_seconds();
    return std::ranges::any_of(
        summary_runs(db, conversation, {"cancelled", "failed"}), [&](const Record& run) {
            const std::int64_t ended = base::integer(*run, "finishedAt", base::integer(*run, "createdAt"));
            return base::integer(*run, "summaryUpTo", -1) == up_to && now - ended < retry_delay &&
                   !base::text_equals(*run, "stoppedBy", preempted);
        });
}

struct Batch {
    Json messages = Json::array();
    std::int64_t end = 0;
};

Batch read_batch(Connection& db, std::string_view conversation, std::int64_t start) {
    return base::or_fail("Cannot read the conversation summary batch", [&] {
        Batch batch{.end = start};
        store::Rows rows = db.query(
            "SELECT payload,rowid FROM messages WHERE conversation_id=?1 ORDER BY position,id LIMIT ?2 "
            "OFFSET ?3",
            conversation, window, start);
        for (; rows.next(); ++batch.end) {
            const Json message = store::open_message(db, rows.text(0), rows.integer(1));
            if (!store::is_turn(message)) continue;
            batch.messages.push_back(
                {{"role", message["role"]},
                 {"content", base::first_characters(base::text(message, "text"), max_message_length)}});
        }
        return batch;
    });
}

std::string prompt_for(const Record& note) {
    std::string prompt{texts::write_summary};
    if (const auto earlier =
            base::first_characters(note ? base::text(*note, "text") : "", max_earlier_length);
        !earlier.empty())
        prompt.append("\n\nEARLIER SUMMARY TO UPDATE (keep what still holds, drop what changed):\n")
            .append(earlier);
    return prompt;
}

void queue_summary(store::Profile& profile, Connection& db, const Json& task, std::string_view conversation,
                   const Record& note, Batch batch) {
    const std::string_view account = base::text(task, "accountId");
    const Record known = store::load_record(db, Table::accounts, account);
    std::string model = known ? economy_model(*known) : std::string{};
    if (model.empty()) model = base::text(task, "model");
    prepare(db, profile.folder,
            {.conversation = std::string{conversation},
             .account = std::string{account},
             .agent = std::string{base::text(task, "agentId")},
             .model = std::move(model),
             .prompt = prompt_for(note),
             .messages = std::move(batch.messages),
             .purpose = {{"memorySummary", conversation}, {"summaryUpTo", batch.end}},
             .approval = Approval{"Conversation summary for team memory", {{"summaryOf", conversation}}}});
}

bool may_trigger_summary(const Json& task) {
    return base::text_equals(task, "status", "completed") && store::purpose_of(task).is_followed_up;
}

}  // namespace

bool update_summary(store::Profile& profile, const Json& task, SummaryTrigger trigger) {
    if (!may_trigger_summary(task)) return false;
    const std::string_view conversation = base::text(task, "conversationId");
    const bool is_user_request = trigger == SummaryTrigger::user_request;
    const auto db = profile.workspace.lock();
    if (!is_enabled(*db)) return false;
    const Record note = load_note(*db, conversation);
    const std::int64_t covered = count_covered(note);
    if (messages_in(*db, conversation) - covered < (is_user_request ? 1 : window)) return false;
    if (is_being_updated(*db, conversation)) return false;
    Batch batch = read_batch(*db, conversation, covered);
    if (batch.messages.empty()) return false;
    if (!is_user_request && has_failed_recently(*db, conversation, batch.end)) return false;
    queue_summary(profile, *db, task, conversation, note, std::move(batch));
    return true;
}

bool summarize(store::Profile& profile, std::string_view conversation) {
    Record latest;
    {
        const auto db = profile.workspace.lock();
        for (const Record& task : store::find_records(
                 *db, Table::tasks, {.statuses = {"completed"}, .conversation = conversation})) {
            if (!may_trigger_summary(*task)) continue;
            if (!latest || base::number(*task, "createdAt") >= base::number(*latest, "createdAt"))
                latest = task;
        }
    }
    if (!latest) throw Failure{"There is nothing to summarise yet"};
    return update_summary(profile, *latest, SummaryTrigger::user_request);
}

std::optional<std::string> load_summary(Connection& db, std::string_view conversation) {
    if (messages_in(db, conversation) <= window) return std::nullopt;
    const Record note = load_note(db, conversation);
    if (!note) return std::nullopt;
    std::string_view text = base::text(*note, "text");
    if (text.starts_with(heading)) {
        const std::size_t end = text.find('\n');
        text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
    }
    text = base::first_characters(base::trim(text), max_prompt_length);
    if (text.empty()) return std::nullopt;
    return std::string{text};
}

Json context_status(Connection& db, std::string_view conversation) {
    const std::int64_t messages = messages_in(db, conversation);
    const Record note = load_note(db, conversation);
    const std::int64_t covered = count_covered(note);

    std::size_t characters = 0;
    const Json carried = base::or_fail("Cannot read the conversation", [&] {
        return conversation_context(db, store::load_recent_messages(db, conversation), std::nullopt);
    });
    for (const Json& message : carried)
        characters += base::count_characters(base::text(message, "content"));
    const Json written = note ? base::member(*note, "createdAt") : base::member({}, "createdAt");
    const Record session = store::load_record(db, Table::settings, providers::session_row_id(conversation));
    const store::Record organization = store::load_organization(db, conversation);
    const std::string notes =
        memory::shared_memory(db, base::text(*organization, "projectId"), "", conversation);
    return {{"carried", carried.size()},
            {"noteTokens", base::count_characters(notes) / 4},
            {"messageTokens", characters / 4},
            {"summaryTokens", base::count_characters(load_summary(db, conversation).value_or("")) / 4},
            {"untilAutomatic", std::max<std::int64_t>(0, covered - messages + window)},
            {"messages", messages},
            {"window", window},
            {"summarizedThrough", covered},
            {"summaryAt", written.is_number_integer() ? written : Json{}},
            {"enabled", is_enabled(db)},
            {"busy", is_being_updated(db, conversation)},
            {"problem", latest_failure(db, conversation, written)},
            {"continuing", session && providers::is_resumable(*session, base::now_seconds())}};
}

}  // namespace runs
