#include "vision/named_pictures.h"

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

std::string normal_form(std::string_view address) {
    try {
        return check_board_web_address(address);
    } catch (const Failure&) {
        return {};
    }
}

bool may_follow(char sign) {
    return std::string_view{".,;:!?)]}'*_~"}.find(sign) != std::string_view::npos;
}

std::vector<std::string> written_by_person(store::Connection& db, const Json& task) {
    constexpr std::size_t enough = 200;  // messages
    std::vector<std::string> texts;
    if (!store::is_from_agent(task)) texts.push_back(runs::original_request(task));
    const std::string_view chat = base::text(task, "conversationId");
    if (!store::conversation_exists(db, chat)) return texts;
    const Json loaded = store::load_newest_messages(db, chat, enough, true);
    for (const Json& message : base::array(loaded, "messages"))
        if (base::is_text(message, "role", "user") &&
            !store::is_from_agent(base::member(message, "metadata")))
            texts.emplace_back(base::text(message, "text"));
    return texts;
}

}  // namespace

void note_found_photos(const std::filesystem::path& folder, const Json& photos) {
    Json addresses = Json::array();
    for (const Json& photo : photos)
        for (const char* const member : {"url", "thumbnail"})
            addresses.push_back(base::text(photo, member));
    agent_tools::note_request(folder, {{"type", found_photos}, {"addresses", std::move(addresses)}});
}

bool is_found_photos(const Json& request) {
    return base::is_text(request, "type", found_photos);
}

std::vector<std::string> addresses_in(std::string_view text) {
    constexpr std::string_view beginning = "http";
    constexpr std::size_t longest = 2000;
    std::vector<std::string> addresses;
    for (std::size_t start = text.find(beginning); start != std::string_view::npos;
         start = text.find(beginning, start + 1)) {
        const std::string_view rest = text.substr(start, longest);
        std::string_view address = rest.substr(0, rest.find_first_of(" \t\r\n<>\"`|\\"));
        for (int punctuation = 0; punctuation < 4; ++punctuation) {
            if (std::string normal = normal_form(address); !normal.empty())
                addresses.push_back(std::move(normal));
            if (address.empty() || !may_follow(address.back())) break;
            address.remove_suffix(1);
        }
    }
    return addresses;
}

NamedPictures::NamedPictures(store::Workspace& workspace, const Json& task,
                             const std::vector<Json>& requests) {
    for (const Json& request : requests) {
        if (!is_found_photos(request)) continue;
        for (const std::string& address : base::texts(request, "addresses"))
            addresses_.insert(normal_form(address));
    }
    // A pasted page can contain thousands of addresses, so they are parsed without the workspace lock.
    const std::vector<std::string> texts = written_by_person(*workspace.lock(), task);
    for (const std::string& text : texts)
        for (std::string& address : addresses_in(text))
            addresses_.insert(std::move(address));
}

bool NamedPictures::has(std::string_view address) const {
    const std::string normal = normal_form(address);
    return !normal.empty() && addresses_.contains(normal);
}

}  // namespace vision
