#include "agents/teams/excerpt.h"

#include <algorithm>
#include <fmt/core.h>

#include "base/sanitize.h"
#include "base/text.h"
#include "runs/summary.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"

namespace teams {

namespace {

constexpr std::size_t max_lines = 8;
constexpr std::size_t max_message_length = 1500;
constexpr std::size_t max_total_length = 8000;
constexpr std::size_t max_summary_length = 2000;

std::string names_of_files(const Json& metadata) {
    std::vector<std::string> names;
    for (const Json& file : base::array(metadata, "attachments"))
        if (const auto name = base::optional_text(file, "name")) names.push_back(base::to_single_line(*name));
    return names.empty() ? std::string{} : fmt::format(" [files: {}]", base::join(names, ", "));
}

// Returns the message with its author. Empty if neither the user nor the agent has written it.
std::string format_message(const Json& message) {
    const std::string_view role = base::text(message, "role");
    const Json& metadata = base::member(message, "metadata");
    if ((role != "user" && role != "assistant") || base::flag(metadata, "tavrelNote")) return {};
    return fmt::format("{}: {}{}", role == "user" ? "User" : "You",
                       base::shorten(base::trim(base::text(message, "text")), max_message_length),
                       names_of_files(metadata));
}

}  // namespace

Json excerpt_chat(store::Connection& db, std::string_view conversation) {
    if (conversation.empty() || !store::conversation_exists(db, conversation)) return nullptr;
    const Json recent = store::load_recent_messages(db, conversation);
    const Json& messages = base::array(recent, "messages");
    std::vector<std::string> lines;
    std::size_t total_length = 0;
    for (auto message = messages.rbegin(); message != messages.rend() && lines.size() < max_lines;
         ++message) {
        std::string line = format_message(*message);
        if (line.empty()) continue;
        total_length += base::count_characters(line);
        if (total_length > max_total_length && !lines.empty()) break;
        lines.push_back(std::move(line));
    }
    if (lines.empty()) return nullptr;
    if (const auto summary = runs::load_summary(db, conversation))
        lines.push_back("(summary of older messages) " + base::shorten(*summary, max_summary_length));
    std::ranges::reverse(lines);
    return base::join(lines, "\n");
}

}  // namespace teams
