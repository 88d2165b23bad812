#include "agents/teams/excerpt.h"

#include <algorithm>
#include <fmt/core.h>

#include "base/one_line.h"
#include "base/text.h"
#include "runs/summary.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"

namespace teams {

namespace {

constexpr std::size_t most_lines = 8;
constexpr std::size_t most_message = 1500;
constexpr std::size_t most_together = 8000;
constexpr std::size_t most_summary = 2000;

std::string names_of_files(const Json& metadata) {
    std::vector<std::string> names;
    for (const Json& file : base::array(metadata, "attachments"))
        if (const auto name = base::optional_text(file, "name")) names.push_back(base::on_one_line(*name));
    return names.empty() ? std::string{} : fmt::format(" [files: {}]", base::join(names, ", "));
}

// Returns the message with its author. Empty if neither the user nor the agent has written it.
std::string line_of(const Json& message) {
    const std::string_view role = base::text(message, "role");
    const Json& metadata = base::member(message, "metadata");
    if ((role != "user" && role != "assistant") || base::flag(metadata, "tavrelNote")) return {};
    return fmt::format("{}: {}{}", role == "user" ? "User" : "You",
                       base::shorten(base::trim(base::text(message, "text")), most_message),
                       names_of_files(metadata));
}

}  // namespace

Json excerpt_chat(store::Connection& db, std::string_view conversation) {
    if (conversation.empty() || !store::conversation_exists(db, conversation)) return nullptr;
    const Json recent = store::load_recent_messages(db, conversation);
    const Json& messages = base::array(recent, "messages");
    std::vector<std::string> lines;
    std::size_t together = 0;
    for (auto message = messages.rbegin(); message != messages.rend() && lines.size() < most_lines;
         ++message) {
        std::string line = line_of(*message);
        if (line.empty()) continue;
        together += base::count_characters(line);
        if (together > most_together && !lines.empty()) break;
        lines.push_back(std::move(line));
    }
    if (lines.empty()) return nullptr;
    if (const auto summary = runs::load_summary(db, conversation))
        lines.push_back("(summary of older messages) " + base::shorten(*summary, most_summary));
    std::ranges::reverse(lines);
    return base::join(lines, "\n");
}

}  // namespace teams
