#include "promotion/networks/networks.h"

#include <algorithm>

#include "base/failure.h"
#include "promotion/networks/accounts.h"
#include "promotion/networks/discord.h"
#include "promotion/networks/drafts.h"
#include "promotion/networks/email.h"
#include "promotion/networks/facebook.h"
#include "promotion/networks/instagram.h"
#include "promotion/networks/linkedin.h"
#include "promotion/networks/reddit.h"
#include "promotion/networks/tiktok.h"
#include "promotion/networks/x.h"
#include "promotion/networks/youtube.h"
#include "promotion/publishing/sign_in.h"

namespace networks {

namespace {

constexpr publishing::Network table[] = {
    {.platform = "facebook",
     .post = post_to_facebook,
     .post_story = post_facebook_story,
     .check = check_facebook,
     .read_statistics = read_facebook_statistics},
    {.platform = "instagram",
     .post = post_to_instagram,
     .post_story = post_instagram_story,
     .check = check_instagram,
     .read_statistics = read_instagram_statistics},
    {.platform = "x", .post = post_to_x, .check = check_x},
    {.platform = "tiktok", .post = post_to_tiktok, .check = check_tiktok},
    {.platform = "reddit", .post = post_to_reddit, .check = check_reddit},
    {.platform = "discord", .post = post_to_discord, .check = check_discord},
    {.platform = "email", .post = send_email, .check = check_email},
    {.platform = "gmail", .post = save_gmail_draft, .check = check_account},
    {.platform = "outlook", .post = save_outlook_draft, .check = check_account},
    {.platform = "youtube", .post = post_to_youtube, .check = check_account},
    {.platform = "linkedin", .post = post_to_linkedin, .check = check_account},
};

}  // namespace

std::span<const publishing::Network> all() {
    return table;
}

Json read_post_statistics(const promotion::WorkspaceAccess& workspace, const Json& channel) {
    const auto* const network =
        std::ranges::find(table, base::text(channel, "platform"), &publishing::Network::platform);
    if (network == std::end(table) || !network->read_statistics)
        throw Failure{"Results exist for Facebook and Instagram channels"};
    return publishing::run_signed_in(workspace, channel, [&] { return network->read_statistics(channel); });
}

}  // namespace networks
