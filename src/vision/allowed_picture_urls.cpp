#include "vision/allowed_picture_urls.h"

#include "base/failure.h"
#include "base/text.h"
#include "runs/request_text.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/purposes.h"
#include "tools/agents/request_log.h"
#include "vision/rules.h"

namespace vision {

namespace {

constexpr const char* found_photos = "found_photos";

std::string normalize_url(std::string_view url) {
    try {
        return check_board_web_address(url);
    } catch (const Failure&) {
        return {};
    }
}

bool is_trailing_punctuation(char c) {
    return std::string_view{".,;:!?)]}'*_~"}.find(c) != std::string_view::npos;
}

std::vector<std::string> load_user_texts(store::Connection& db, const Json& task) {
    constexpr std::size_t max_messages = 200;
    std::vector<std::string> texts;
    if (!store::is_from_agent(task)) texts.push_back(runs::original_request(task));
    const std::string_view chat = base::text(task, "conversationId");
    if (!store::conversation_exists(db, chat)) return texts;
    const Json loaded = store::load_newest_messages(db, chat, max_messages, true);
    for (const Json& message : base::array(loaded, "messages"))
        if (base::text_equals(message, "role", "user") &&
            !store::is_from_agent(base::member(message, "metadata")))
            texts.emplace_back(base::text(message, "text"));
    return texts;
}

}  // namespace

void log_found_photos(const std::filesystem::path& folder, const Json& photos) {
    Json urls = Json::array();
    for (const Json& photo : photos)
        for (const char* const member : {"url", "thumbnail"})
            urls.push_back(base::text(photo, member));
    agent_tools::log_request(folder, {{"type", found_photos}, {"addresses", std::move(urls)}});
}

bool is_found_photos(const Json& request) {
    return base::text_equals(request, "type", found_photos);
}

std::vector<std::string> find_urls(std::string_view text) {
    constexpr std::string_view prefix = "http";
    constexpr std::size_t max_url_length = 2000;
    std::vector<std::string> urls;
    for (std::size_t start = text.find(prefix); start != std::string_view::npos;
         start = text.find(prefix, start + 1)) {
        const std::string_view rest = text.substr(start, max_url_length);
        std::string_view url = rest.substr(0, rest.find_first_of(" \t\r\n<>\"`|\\"));
        for (int punctuation = 0; punctuation < 4; ++punctuation) {
            if (std::string normal = normalize_url(url); !normal.empty()) urls.push_back(std::move(normal));
            if (url.empty() || !is_trailing_punctuation(url.back())) break;
            url.remove_suffix(1);
        }
    }
    return urls;
}

AllowedPictureUrls::AllowedPictureUrls(store::Workspace& workspace, const Json& task,
                                       const std::vector<Json>& requests) {
    for (const Json& request : requests) {
        if (!is_found_photos(request)) continue;
        for (const std::string& url : base::texts(request, "addresses"))
            urls_.insert(normalize_url(url));
    }
    // A pasted page can contain thousands of addresses, so they are parsed without the workspace lock.
    const std::vector<std::string> texts = load_user_texts(*workspace.lock(), task);
    for (const std::string& text : texts)
        for (std::string& url : find_urls(text))
            urls_.insert(std::move(url));
}

bool AllowedPictureUrls::contains(std::string_view url) const {
    const std::string normal = normalize_url(url);
    return !normal.empty() && urls_.contains(normal);
}

}  // namespace vision
