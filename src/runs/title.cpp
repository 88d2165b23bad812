#include "runs/title.h"

#include <algorithm>

#include "base/text.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/chats/titles.h"

namespace runs {

std::string short_title(std::string_view text) {
    constexpr std::size_t most = 60;
    const std::vector<std::string_view> lines = base::lines(text);
    const auto first =
        std::ranges::find_if(lines, [](std::string_view line) { return !base::trim(line).empty(); });
    if (first == lines.end()) return {};
    std::string line{*first};
    std::erase_if(line, [](char c) { return std::string_view{"#*`>_[]"}.find(c) != std::string_view::npos; });
    line = base::collapse(line);
    if (base::count_characters(line) <= most) return line;

    std::string_view cut = base::first_characters(line, most);
    cut = cut.substr(0, cut.rfind(' '));
    while (!cut.empty() && std::string_view{",.:;-"}.find(cut.back()) != std::string_view::npos)
        cut.remove_suffix(1);
    return std::string{cut} + "…";
}

void title_conversation(store::Connection& db, std::string_view conversation, std::string_view request) {
    const store::Record header = store::load_header(db, conversation);
    if (!header || !base::is_text(*header, "title", "New conversation")) return;
    Json organization = *store::load_organization(db, conversation);
    if (!base::text(organization, "title").empty()) return;
    const std::vector<Json> messages = store::first_messages(db, conversation);
    const auto first = std::ranges::find_if(
        messages, [](const Json& message) { return base::is_text(message, "role", "user"); });
    const std::string title = short_title(first == messages.end() ? request : base::text(*first, "text"));
    if (title.empty()) return;
    organization["title"] = title;
    store::Savepoint savepoint{db, "conversation_title"};
    store::save_organization(db, conversation, organization);
    store::index_conversation(db, conversation);
    savepoint.release();
}

}  // namespace runs
