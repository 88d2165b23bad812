#include "runs/context_snapshot.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "base/text.h"

namespace runs {

namespace {

constexpr std::size_t most_messages = 20;
constexpr std::size_t most_characters = 8000;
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

}  // namespace

Json context_snapshot(const Json& conversation, const std::optional<std::string>& branch) {
    const Json& messages = base::array(conversation, "messages");
    const auto current =
        branch ? branch : base::optional_text(base::member(conversation, "header"), "currentNode");
    const Nodes nodes = current ? nodes_up_to(*current, messages) : Nodes{};

    std::vector<Json> newest;
    for (auto message = messages.rbegin(); message != messages.rend() && newest.size() < most_messages;
         ++message) {
        const std::string_view role = base::text(*message, "role");
        if (role != "user" && role != "assistant") continue;
        if (current && !nodes.contains(base::text(*message, "sourceId"))) continue;
        // Imported chats keep what was never shown, and services refuse a message without words.
        const std::string_view text = base::text(*message, "text");
        if (base::trim(text).empty()) continue;
        newest.push_back({{"role", role}, {"content", base::first_characters(text, most_characters)}});
    }
    std::ranges::reverse(newest);
    return newest;
}

}  // namespace runs
