#include "promotion/networks/discord.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/text.h"

namespace networks {

namespace {

Json ask_webhook(const Json& channel, const std::stop_token& stop) {
    net::Request request = publishing::create_request(credential(channel, "webhook"));
    request.stop = stop;
    return call_api(std::move(request), {"Discord", "Discord check"});
}

// Returns the id of the Discord server, which is known only to the webhook and missing in the response to a
// post. Doesn't fail, because the post is already published.
std::string server_of(const Posting& posting) {
    try {
        return std::string{base::text(ask_webhook(posting.channel, posting.stop), "guild_id", "@me")};
    } catch (const Failure&) {
        return "@me";
    }
}

}  // namespace

std::string post_to_discord(const Posting& posting) {
    constexpr std::size_t max_text_length = 2000;
    // Prevents notifications by mentions such as "@everyone" in an agent's text.
    const Json message{
        {"content", std::string{base::first_characters(base::text(posting.post, "text"), max_text_length)}},
        {"allowed_mentions", {{"parse", Json::array()}}}};
    net::MultipartForm form;
    form.add("payload_json", base::serialize_json(message));
    for (std::size_t number = 0; number < posting.media.size(); ++number)
        add_media(form, fmt::format("files[{}]", number), posting.media[number],
                  posting.media[number].whole());
    const std::string webhook = credential(posting.channel, "webhook");
    const char* const separator = webhook.find('?') == std::string::npos ? "?" : "&";
    const Json reply = call_api(form_request(posting, webhook + separator + "wait=true", std::move(form)),
                                {"Discord", "Discord post", true});
    return service_url("discord-page", fmt::format("/channels/{}/{}/{}", server_of(posting),
                                                   base::text(reply, "channel_id"), base::text(reply, "id")));
}

std::string check_discord(store::Profile&, const Json& channel, const std::stop_token& stop) {
    return std::string{base::text(ask_webhook(channel, stop), "name", "webhook")};
}

}  // namespace networks
