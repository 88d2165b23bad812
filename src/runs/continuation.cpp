#include "runs/continuation.h"

#include <algorithm>
#include <fmt/core.h>
#include <vector>

#include "base/failure.h"
#include "base/numbers.h"
#include "base/text.h"
#include "runs/context_snapshot.h"
#include "runs/request_text.h"
#include "runs/settings_rows.h"
#include "runs_texts.h"
#include "store/records.h"
#include "store/task_members.h"

namespace runs {

namespace {

constexpr std::string_view continue_marker = "[[tavrel:continue]]";
constexpr std::uint32_t max_parts = 10;
constexpr std::size_t max_report_length = 4000;

std::uint32_t next_part(std::string_view prompt) {
    if (!prompt.starts_with(continuation::prefix)) return 1;
    const std::string_view digits = prompt.substr(continuation::prefix.size());
    const auto part = base::parse_number<std::uint32_t>(digits.substr(0, digits.find(']')));
    return std::min(part.value_or(0), max_parts) + 1;
}

std::string_view extract_request(std::string_view prompt) {
    const std::size_t heading = prompt.find(continuation::request_heading);
    if (heading == std::string_view::npos) return prompt;
    const std::string_view rest = prompt.substr(heading + continuation::request_heading.size());
    return rest.substr(0, rest.find(continuation::report_heading));
}

std::string_view extract_report(std::string_view output) {
    output = base::trim_end(output);
    if (output.ends_with(continue_marker))
        output = base::trim_end(output.substr(0, output.size() - continue_marker.size()));
    return base::last_characters(output, max_report_length);
}

bool opens_quotation(char32_t c) {
    return c == U'"' || c == U'«' || c == U'「' || c == U'“' || c == U'„';
}
bool closes_quotation(char32_t c) {
    return c == U'"' || c == U'»' || c == U'」' || c == U'“' || c == U'”';
}

// Returns the quoted phrases in lower case, without those that are too short or too long for an error
// message.
std::vector<std::string> quoted_phrases(std::string_view text) {
    std::vector<std::string> phrases;
    bool is_open = false;
    const char* start = nullptr;
    while (!text.empty()) {
        const char* const before = text.data();
        const char32_t c = base::next_character(text);
        if (!is_open) {
            is_open = opens_quotation(c);
            start = text.data();
            continue;
        }
        if (!closes_quotation(c)) continue;
        is_open = false;
        const std::string_view inside{start, static_cast<std::size_t>(before - start)};
        std::string phrase = base::lower(base::trim(inside));
        const std::size_t length = base::count_characters(phrase);
        if (length >= 12 && length <= 150 && base::words(phrase).size() >= 3)
            phrases.push_back(std::move(phrase));
    }
    return phrases;
}

Json members_of(const Json& task, std::initializer_list<const char*> names) {
    Json members = Json::object();
    for (const char* const name : names) {
        if (const Json& value = base::member(task, name); !value.is_null()) members[name] = value;
    }
    return members;
}

// Returns the plugins for the next part. Those enabled for this task stay enabled: otherwise, an agent that
// needs both its browser and a plugin would ask for one and lose the other, over and over.
std::vector<std::string> plugins_for(const Json& task, const Continuation& requested) {
    if (requested.kind == Continuation::plugin) return {requested.name};
    // After a change of the account, these plugins may not exist.
    if (!base::flag(task, "pluginsForTask") || !base::array(task, store::task::tried_accounts).empty())
        return {};
    std::vector<std::string> plugins = base::texts(task, "plugins");
    if (plugins.empty()) plugins.emplace_back("*");  // no plugin has this name, so Codex enables all of them
    return plugins;
}

bool belongs_to_conversation(const Json& earlier, const Json& request) {
    const Json& conversation = base::member(request, "conversationId");
    return base::member(earlier, "conversationId") == conversation ||
           base::member(earlier, "contextConversationId") == conversation;
}

}  // namespace

std::optional<std::string> continuation_prompt(std::string_view prompt, std::string_view output) {
    const std::uint32_t part = next_part(prompt);
    if (part > max_parts) return std::nullopt;
    return fmt::format("{}{}] {}{}{}{}{}", continuation::prefix, part, texts::continuation,
                       continuation::request_heading,
                       base::first_characters(extract_request(prompt), max_message_length),
                       continuation::report_heading, extract_report(output));
}

bool repeats_problem(std::string_view prompt, std::string_view output) {
    const std::string_view heading = base::trim(continuation::report_heading);
    const std::size_t report = prompt.find(heading);
    if (report == std::string_view::npos) return false;
    const std::vector<std::string> before = quoted_phrases(prompt.substr(report + heading.size()));
    const std::string request = base::lower(extract_request(prompt));  // each part may quote names from it
    return std::ranges::any_of(quoted_phrases(output), [&](const std::string& phrase) {
        return std::ranges::count(before, phrase) > 0 && request.find(phrase) == std::string::npos;
    });
}

Json request_origin(const Json& task) {
    Json members = members_of(task, {"askDepth", "askedBy", "answeredBy", "scheduleId", "reviewOf"});
    if (!base::text(task, "chatPrompt").empty())
        members[store::task::received_context] = received_context(task);
    return members;
}

Json earlier_parts(const Json& task) {
    return members_of(task, {store::task::previous_part, store::task::earlier_parts});
}

Json earlier_parts_for_next(const Json& task, const Continuation& requested) {
    if (requested.kind != Continuation::next_part) return earlier_parts(task);
    return {{store::task::previous_part, base::member(task, "id")}};
}

FindTask task_loader(store::Connection& db) {
    return [&db](std::string_view id) { return store::load_record(db, store::Table::tasks, id); };
}

store::Record last_part(store::Connection& db, store::Record run) {
    if (!read_continuation(*run)) return run;
    const std::string request = original_request(*run);
    const std::vector<std::string> all =
        store::find_ids(db, store::Table::tasks, {.conversation = base::text(*run, "conversationId")});
    for (auto id = std::ranges::find(all, base::text(*run, "id")); id != all.end(); ++id) {
        const store::Record later = store::load_record(db, store::Table::tasks, *id);
        const bool is_part = later && (base::flag(*later, store::task::continued) ||
                                       base::flag(*later, store::task::restarted_for_task));
        // Skip messages that the user wrote in between, and their parts.
        if (is_part && original_request(*later) == request) run = later;
    }
    const std::string next = std::string{next_part_prefix}.append(base::text(*run, "id"));
    return store::has_record(db, store::Table::settings, next) ? nullptr : run;
}

std::optional<Request> next_request(const Json& task) {
    const auto requested = read_continuation(task);
    if (!requested) return std::nullopt;
    const bool is_next_part = requested->kind == Continuation::next_part;
    std::string prompt{base::text(task, "prompt")};
    if (is_next_part) {
        const std::string_view output = base::text(task, "output");
        const auto next = continuation_prompt(prompt, output);
        if (!next || repeats_problem(prompt, output)) return std::nullopt;
        prompt = *next;
    }
    Json purpose = request_origin(task);
    purpose.update(earlier_parts_for_next(task, *requested));
    const auto text = [&](const char* member) { return std::string{base::text(task, member)}; };
    return Request{
        .conversation = text("conversationId"),
        .account = text("accountId"),
        .agent = text("agentId"),
        .model = text("model"),
        .prompt = std::move(prompt),
        .include_context = base::flag(task, "includeContext", true),
        .include_history = task.contains("historyPassages"),
        .effort = text("effort"),
        .plugins = plugins_for(task, *requested),
        .needs_browser = requested->kind == Continuation::browser || base::flag(task, "needsBrowser"),
        .continued = is_next_part,
        .restarted_for_task = !is_next_part,
        .chat_prompt = is_next_part ? original_request(task) : text("chatPrompt"),
        .language_text = language_text(task),
        .stored_files = base::member(task, "attachments"),
        .purpose = std::move(purpose),
        .starts_if_allowed = true};
}

void continue_earlier(Json& task, const EarlierWork& earlier) {
    if (!earlier.task) throw Failure{"The request to continue was removed"};
    if (!belongs_to_conversation(*earlier.task, task))
        throw Failure{"The request to continue belongs to another conversation"};
    std::string written = original_request(task);
    const std::string_view saved_handoff = base::text(*earlier.task, "handoff");  // saved by the earlier run
    const std::string received = received_context(*earlier.task);
    task["prompt"] = fmt::format("{}{}\n\n{}", base::text(task, "prompt"), received,
                                 base::trim(saved_handoff).empty() ? earlier.handoff : saved_handoff);
    task[store::task::received_context] = received;
    if (base::flag(*earlier.task, store::task::is_private)) task[store::task::is_private] = true;
    task["continuedFrom"] = base::member(*earlier.task, "id");
    task["chatPrompt"] = std::move(written);
}

}  // namespace runs
