#include "store/chats/titles.h"

#include "base/failure.h"
#include "base/text.h"

namespace store {

std::vector<Json> first_messages(Connection& db, std::string_view conversation) {
    std::vector<Json> messages;
    Rows rows =
        db.query("SELECT payload FROM main.messages WHERE conversation_id=?1 ORDER BY position LIMIT 30",
                 conversation);
    while (rows.next()) {
        try {
            messages.push_back(open_payload(rows.text(0)));
        } catch (const Failure&) {
            // The other messages may still provide a title.
        }
    }
    return messages;
}

// Whether a program inserted this text as the user.
static bool is_by_program(std::string_view text) {
    return text.starts_with('<') || text.starts_with('[') ||
           text.starts_with("# AGENTS.md instructions for ");
}

std::optional<std::string> title_from_messages(const std::vector<Json>& messages) {
    constexpr std::size_t max_characters = 70;
    for (const Json& message : messages) {
        if (!base::text_equals(message, "role", "user")) continue;
        const std::string_view text = base::trim(base::text(message, "content", base::text(message, "text")));
        if (text.empty() || is_by_program(text)) continue;
        return base::shorten(base::collapse_spaces(base::lines(text).front()), max_characters);
    }
    return std::nullopt;
}

}  // namespace store
