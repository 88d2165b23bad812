#include "runs/context_snapshot.h"

#include <algorithm>
#include <ranges>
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

constexpr std::size_t most_ancestors = 10'000;

using Nodes = std::unordered_set<std::string_view>;

Nodes nodes_up_to(std::string_view node, const Json& messages) {
    std::unordered_map<std::string_view, std::optional<std::string_view>> parents;
    for (const Json& message : messages) {
        if (!base::member(message, "sourceId").is_string()) continue;
        const bool has_parent = base::member(message, "parentId").is_string();
        parents.try_emplace(base::text(message, "sourceId"),
                            has_parent ? std::optional{base::text(message, "parentId")} : std::nullopt);
    }
    Nodes nodes;
    while (nodes.size() < most_ancestors && nodes.insert(node).second) {
        const auto found = parents.find(node);
        if (found == parents.end() || !found->second) break;
        node = *found->second;
    }
    return nodes;
}

const Json& task_of(const Json& message) {
    return base::member(base::member(message, "metadata"), "taskId");
}

// What had come of a later part of the last answer: no message is its own. Empty when there is none.
std::string unfinished_part(store::Connection& db, std::string_view conversation, const Json& messages) {
    const auto asked = std::find_if(messages.rbegin(), messages.rend(), [](const Json& message) {
        return base::is_text(message, "role", "user") && task_of(message).is_string();
    });
    if (asked == messages.rend()) return {};
    const std::vector<std::string> tasks =
        store::find_ids(db, store::Table::tasks, {.conversation = conversation});
    for (const std::string& id : tasks | std::views::reverse) {
        if (std::ranges::any_of(messages, [&](const Json& one) { return task_of(one) == id; })) break;
        const store::Record run = store::load_record(db, store::Table::tasks, id);
        const bool is_part =
            run && (base::flag(*run, store::task::continued) || base::flag(*run, store::task::for_task));
        if (!is_part || base::flag(*run, "hidden")) continue;
        // Where the person has gone back since, it belongs to a message that they have taken back.
        std::string text = unfinished_answer(*run);
        if (!text.empty() && base::is_text(*asked, "text", original_request(*run))) return text;
    }
    return {};
}

// The person has read them, and speaks of them.
Json with_unfinished_answers(store::Connection& db, Json conversation) {
    Json all = Json::array();
    const Json& messages = base::array(conversation, "messages");
    for (const Json& message : messages) {
        all.push_back(message);
        const Json& task = task_of(message);
        if (!base::is_text(message, "role", "user") || !task.is_string()) continue;
        const bool has_answer = std::ranges::any_of(messages, [&](const Json& other) {
            return base::is_text(other, "role", "assistant") && task_of(other) == task &&
                   !base::flag(base::member(other, "metadata"), "tavrelNote");
        });
        const store::Record run =
            has_answer ? nullptr : store::load_record(db, store::Table::tasks, task.get<std::string>());
        const bool is_shown = run && !base::flag(*run, "hidden");
        if (std::string text = is_shown ? unfinished_answer(*run) : ""; !text.empty())
            all.push_back({{"role", "assistant"}, {"text", std::move(text)}});
    }
    const std::string_view id = base::text(base::member(conversation, "header"), "id");
    if (std::string text = unfinished_part(db, id, messages); !text.empty())
        all.push_back({{"role", "assistant"}, {"text", std::move(text)}});
    conversation["messages"] = std::move(all);
    return conversation;
}

}  // namespace

Json context_snapshot(const Json& conversation, const std::optional<std::string>& branch) {
    const Json& messages = base::array(conversation, "messages");
    const auto current =
        branch ? branch : base::optional_text(base::member(conversation, "header"), "currentNode");
    const Nodes nodes = current ? nodes_up_to(*current, messages) : Nodes{};

    std::vector<Json> newest;
    for (auto message = messages.rbegin(); message != messages.rend() && newest.size() < store::recent_turns;
         ++message) {
        if (!store::is_turn(*message)) continue;
        if (current && !nodes.contains(base::text(*message, "sourceId"))) continue;
        // Imported chats keep what was never shown, and services refuse a message without words.
        const std::string_view text = base::text(*message, "text");
        if (base::trim(text).empty()) continue;
        newest.push_back({{"role", base::member(*message, "role")},
                          {"content", base::first_characters(text, longest_message)}});
    }
    std::ranges::reverse(newest);
    return newest;
}

Json said_before(store::Connection& db, const Json& conversation, const std::optional<std::string>& branch) {
    const Json& header = base::member(conversation, "header");
    Json messages = store::is_plain_chat(header)
                        ? context_snapshot(with_unfinished_answers(db, conversation), std::nullopt)
                        : context_snapshot(conversation, branch);
    const Json& followed = base::member(header, "follows");
    const std::string_view id = base::text(followed, "conversationId");
    if (messages.size() >= store::recent_turns || id.empty() || !store::conversation_exists(db, id))
        return messages;
    Json earlier =
        context_snapshot(store::load_recent_messages(db, id), base::optional_text(followed, "branch"));
    const std::size_t room = store::recent_turns - messages.size();
    if (earlier.size() > room)
        earlier.erase(earlier.begin(), earlier.end() - static_cast<std::ptrdiff_t>(room));
    earlier.insert(earlier.end(), messages.begin(), messages.end());
    return earlier;
}

}  // namespace runs
