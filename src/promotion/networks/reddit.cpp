#include "promotion/networks/reddit.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "promotion/publishing/channel.h"

namespace networks {

namespace {

// Returns an access token. Reddit issues no new API logins, so only channels of earlier versions have one.
std::string request_access_token(const Json& credentials, const std::stop_token& stop) {
    const auto text = [&](const char* name) { return std::string{base::text(credentials, name)}; };
    net::Request request =
        publishing::create_request(service_url("reddit-page", "/api/v1/access_token"), "POST");
    request.headers = {
        {"User-Agent", publishing::reddit_user_agent(credentials)},
        {"Authorization", "Basic " + base::base64(text("clientId") + ':' + text("clientSecret"))}};
    request.stop = stop;
    set_form_body(
        {{"grant_type", "password"}, {"username", text("username")}, {"password", text("password")}},
        request);
    const auto token =
        base::optional_text(call_api(std::move(request), {"Reddit", "Reddit sign-in"}), "access_token");
    if (!token) throw Failure{"Reddit did not accept the app or the password"};
    return *token;
}

net::Headers headers(const Json& credentials, const std::stop_token& stop) {
    return {{"User-Agent", publishing::reddit_user_agent(credentials)},
            {"Authorization", "Bearer " + request_access_token(credentials, stop)}};
}

std::string error_reason(const Json& errors) {
    const bool has_reason = errors[0].is_array() && errors[0].size() > 1 && errors[0][1].is_string();
    return has_reason ? errors[0][1].get<std::string>() : "unknown reason";
}

}  // namespace

std::string post_to_reddit(const Posting& posting) {
    const Json& credentials = posting.credentials();
    const std::string subreddit{publishing::subreddit(credentials)};
    net::Request request = publishing::create_request(service_url("reddit", "/api/submit"), "POST");
    request.headers = headers(credentials, posting.stop);
    request.stop = posting.stop;
    set_form_body({{"sr", subreddit},
                   {"kind", "self"},
                   {"title", std::string{base::text(posting.post, "title")}},
                   {"text", posting.text()},
                   {"api_type", "json"}},
                  request);
    const Json reply = call_api(std::move(request), {"Reddit", "Reddit post", true});
    const Json& answer = base::member(reply, "json");
    const Json& errors = base::array(answer, "errors");
    if (!errors.empty()) throw Failure{fmt::format("Reddit refused the post: {}", error_reason(errors))};
    const auto url = base::optional_text(base::member(answer, "data"), "url");
    return url ? *url : service_url("reddit-page", fmt::format("/r/{}/new/", subreddit));
}

std::string check_reddit(store::Profile&, const Json& channel, const std::stop_token& stop) {
    const Json& credentials = base::member(channel, "credentials");
    const std::string subreddit{publishing::subreddit(credentials)};
    if (!publishing::can_post_to_reddit(credentials))
        return fmt::format("r/{} (drafts you submit yourself)", subreddit);
    net::Request request = publishing::create_request(service_url("reddit", "/api/v1/me"));
    request.headers = headers(credentials, stop);
    request.stop = stop;
    const Json reply = call_api(std::move(request), {"Reddit", "Reddit check"});
    return fmt::format("u/{} → r/{}", base::text(reply, "name", "?"), subreddit);
}

}  // namespace networks
