#include "runs/context_snapshot.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "base/text.h"
#include "runs/handoff.h"
#include "runs/request_text.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/records.h"
#include "store/task_members.h"

namespace runs {

namespace {

constexpr std::size_t max_ancestors = 10'000;

using Nodes = std::unordered_set<std::string_view>;

Nodes find_ancestors(std::string_view node, const Json& messages) {
    std::unordered_map<std::string_view, std::optional<std::string_view>> parents;
    for (const Json& message : messages) {
        if (!base::member(message, "sourceId").is_string()) continue;
        const bool has_parent = base::member(message, "parentId").is_string();
        parents.try_emplace(base::text(message, "sourceId"),
                            has_parent ? std::optional{base::text(message, "parentId")} : std::nullopt);
    }
    Nodes nodes;
    while (nodes.size() < max_ancestors && nodes.insert(node).second) {
        const auto found = parents.find(node);
        if (found == parents.end() || !found->second) break;
        node = *found->second;
    }
    return nodes;
}

const Json& task_of(const Json& message) {
    return base::member(base::member(message, "metadata"), "taskId");
}

// Whether the app itself wrote the message. Its notes about a run don't count as answers.
bool is_note(const Json& message) {
    return base::flag(base::member(message, "metadata"), "tavrelNote");
}

bool has_question(const Json& messages, std::string_view text) {
    return std::ranges::any_of(messages, [&](const Json& message) {
        return base::text_equals(message, "role", "user") && task_of(message).is_string() &&
               base::text_equals(message, "text", text);
    });
}

// Returns the texts of unfinished later parts of answers, which have no messages of their own. The key is the
// index of the message that a part follows.
std::map<std::size_t, std::string> unfinished_parts(store::Connection& db, std::string_view conversation,
                                                    const Json& messages) {
    std::map<std::string, std::size_t> last_messages;
    std::set<std::string> questions;
    for (std::size_t i = 0; i < messages.size(); ++i) {
        if (!task_of(messages[i]).is_string() || is_note(messages[i])) continue;
        const std::string run = task_of(messages[i]);
        last_messages[run] = i;
        if (base::text_equals(messages[i], "role", "user")) questions.insert(run);
    }
    std::map<std::size_t, std::string> parts;
    std::optional<std::size_t> last_index;
    for (const std::string& id : store::find_ids(db, store::Table::tasks, {.conversation = conversation})) {
        if (const auto found = last_messages.find(id); found != last_messages.end()) {
            if (last_index && !questions.contains(id))
                parts.erase(*last_index);  // this run has repeated that part
            last_index = found->second;
            continue;
        }
        const store::Record run = last_index ? store::load_record(db, store::Table::tasks, id) : nullptr;
        const bool is_part = run && (base::flag(*run, store::task::continued) ||
                                     base::flag(*run, store::task::restarted_for_task));
        if (!is_part || base::flag(*run, "hidden")) continue;
        // Skip the part if its request is gone, since the user has gone back to an earlier message.
        std::string text = unfinished_answer(*run);
        if (!text.empty() && has_question(messages, original_request(*run)))
            parts[*last_index] = std::move(text);
    }
    return parts;
}

std::unordered_set<std::string> runs_with_answer(const Json& messages) {
    std::unordered_set<std::string> runs;
    for (const Json& message : messages) {
        if (base::text_equals(message, "role", "assistant") && task_of(message).is_string() &&
            !is_note(message))
            runs.insert(task_of(message));
    }
    return runs;
}

// Returns the text of an unfinished answer to the message. Empty if the message is no request or has an
// answer.
std::string unfinished_answer_to(store::Connection& db, const Json& message,
                                 const std::unordered_set<std::string>& answered) {
    const Json& task = task_of(message);
    if (!base::text_equals(message, "role", "user") || !task.is_string() || answered.contains(task))
        return {};
    const store::Record run = store::load_record(db, store::Table::tasks, task.get<std::string>());
    return run && !base::flag(*run, "hidden") ? unfinished_answer(*run) : "";
}

// Adds unfinished answers to the messages, since the user has read them and may refer to them.
Json with_unfinished_answers(store::Connection& db, Json conversation) {
    Json all = Json::array();
    const Json& messages = base::array(conversation, "messages");
    const auto add = [&](std::string text) {
        if (!text.empty()) all.push_back({{"role", "assistant"}, {"text", std::move(text)}});
    };
    const std::string_view id = base::text(base::member(conversation, "header"), "id");
    auto parts = unfinished_parts(db, id, messages);
    const std::unordered_set<std::string> answered = runs_with_answer(messages);
    for (std::size_t i = 0; i < messages.size(); ++i) {
        all.push_back(messages[i]);
        add(unfinished_answer_to(db, messages[i], answered));
        if (const auto part = parts.find(i); part != parts.end()) add(std::move(part->second));
    }
    conversation["messages"] = std::move(all);
    return conversation;
}

}  // namespace

Json context_snapshot(const Json& conversation, const std::optional<std::string>& branch) {
    const Json& messages = base::array(conversation, "messages");
    const auto current =
        branch ? branch : base::optional_text(base::member(conversation, "header"), "currentNode");
    const Nodes nodes = current ? find_ancestors(*current, messages) : Nodes{};

    std::vector<Json> newest;
    for (auto message = messages.rbegin(); message != messages.rend() && newest.size() < store::recent_turns;
         ++message) {
        if (!store::is_turn(*message)) continue;
        if (current && !nodes.contains(base::text(*message, "sourceId"))) continue;
        // Skip empty messages: imported chats have some that were never shown, and services refuse them.
        const std::string_view text = base::text(*message, "text");
        if (base::trim(text).empty()) continue;
        newest.push_back({{"role", base::member(*message, "role")},
                          {"content", base::first_characters(text, max_message_length)}});
    }
    std::ranges::reverse(newest);
    return newest;
}

Json conversation_context(store::Connection& db, const Json& conversation,
                          const std::optional<std::string>& branch) {
    const Json& header = base::member(conversation, "header");
    Json messages = store::is_native_chat(header)
                        ? context_snapshot(with_unfinished_answers(db, conversation), std::nullopt)
                        : context_snapshot(conversation, branch);
    const Json& followed = base::member(header, "follows");
    const std::string_view id = base::text(followed, "conversationId");
    if (messages.size() >= store::recent_turns || id.empty() || !store::conversation_exists(db, id))
        return messages;
    Json earlier =
        context_snapshot(store::load_recent_messages(db, id), base::optional_text(followed, "branch"));
    const std::size_t remaining = store::recent_turns - messages.size();
    if (earlier.size() > remaining)
        earlier.erase(earlier.begin(), earlier.end() - static_cast<std::ptrdiff_t>(remaining));
    earlier.insert(earlier.end(), messages.begin(), messages.end());
    return earlier;
}

}  // namespace runs
