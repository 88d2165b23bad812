#include "runs/title.h"

#include <algorithm>
#include <cctype>

#include "base/localize.h"
#include "base/text.h"
#include "runs/request_text.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/chats/titles.h"
#include "store/records.h"
#include "store/settings.h"
#include "store/tasks.h"

namespace runs {

namespace {

bool is_in_word(std::string_view line, std::size_t at) {
    const auto is_part = [](char c) { return static_cast<unsigned char>(c) >= 0x80 || std::isalnum(c); };
    return at > 0 && at + 1 < line.size() && is_part(line[at - 1]) && is_part(line[at + 1]);
}

// Removes Markdown characters. An underscore within a word stays, since it is part of a name such as
// IMG_4201.jpg.
std::string without_markdown(std::string_view line) {
    std::string text;
    for (std::size_t at = 0; at < line.size(); ++at) {
        const bool is_mark = std::string_view{"#*`>_[]"}.find(line[at]) != std::string_view::npos;
        if (!is_mark || (line[at] == '_' && is_in_word(line, at))) text += line[at];
    }
    return text;
}

constexpr std::string_view unnamed = "New conversation";

// Returns the first line that isn't blank, without Markdown.
std::string plain_line(std::string_view text) {
    const std::vector<std::string_view> lines = base::lines(text);
    const auto first =
        std::ranges::find_if(lines, [](std::string_view line) { return !base::trim(line).empty(); });
    return first == lines.end() ? "" : base::collapse_spaces(without_markdown(*first));
}

std::string name_of_chat(store::Connection& db, const Json& conversation) {
    if (!conversation.is_string()) return {};
    const auto& id = conversation.get_ref<const std::string&>();
    const store::Record header = store::load_header(db, id);
    if (!header) return {};
    const store::Record organization = store::load_organization(db, id);
    const std::string_view title = store::shown_title(*header, *organization, "");
    return title == unnamed ? "" : std::string{title};
}

}  // namespace

std::string short_title(std::string_view text) {
    constexpr std::size_t max_length = 60;
    const std::string line = plain_line(text);
    if (base::count_characters(line) <= max_length) return line;

    std::string_view cut = base::first_characters(line, max_length);
    cut = cut.substr(0, cut.rfind(' '));
    while (!cut.empty() && std::string_view{",.:;-"}.find(cut.back()) != std::string_view::npos)
        cut.remove_suffix(1);
    return std::string{cut} + "…";
}

std::string name_of_run(store::Connection& db, const Json& task) {
    // The whole request, since its first line is often a greeting. Callers shorten it.
    std::string name = base::collapse_spaces(without_markdown(request_without_sender(task)));
    if (name != base::localize_text(store::interface_language(db), "go-on")) return name;
    const std::string chat = name_of_chat(db, store::chat_of(task));
    return chat.empty() ? name : chat;
}

void title_conversation(store::Connection& db, std::string_view conversation, std::string_view request) {
    const store::Record header = store::load_header(db, conversation);
    if (!header || !base::text_equals(*header, "title", unnamed)) return;
    Json organization = *store::load_organization(db, conversation);
    if (!base::text(organization, "title").empty()) return;
    const std::vector<Json> messages = store::first_messages(db, conversation);
    const auto first = std::ranges::find_if(
        messages, [](const Json& message) { return base::text_equals(message, "role", "user"); });
    const std::string title = short_title(first == messages.end() ? request : base::text(*first, "text"));
    if (title.empty()) return;
    organization["title"] = title;
    store::Savepoint savepoint{db, "conversation_title"};
    store::save_organization(db, conversation, organization);
    store::index_conversation(db, conversation);
    savepoint.release();
}

std::string title_or_request(store::Connection& db, std::string_view conversation, std::string_view title) {
    if (title != unnamed) return std::string{title};
    const std::vector<std::int64_t> runs =
        store::find_rows(db, store::Table::tasks, {.conversation = conversation});
    const store::Record first =
        runs.empty() ? nullptr : store::load_row(db, store::Table::tasks, runs.front());
    const std::string request_title = first ? short_title(original_request(*first)) : "";
    return request_title.empty() ? std::string{title} : request_title;
}

}  // namespace runs
