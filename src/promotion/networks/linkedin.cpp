#include "promotion/networks/linkedin.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "promotion/connected_accounts/api_calls.h"
#include "promotion/networks/accounts.h"

namespace networks {

namespace {

class LinkedInMember {
  public:
    explicit LinkedInMember(const Posting& posting) : posting_(posting), access_(access_to(posting)) {
        const Json identity = connected_accounts::call_api(
            service_request(posting, access_, service_url("linkedin", "/userinfo")),
            "LinkedIn identity unavailable");
        const std::string_view id = base::text(identity, "sub");
        if (!base::is_plain_id(id)) throw Failure{"LinkedIn did not confirm the member identity"};
        urn_ = fmt::format("urn:li:person:{}", id);
    }

    // Uploads a picture and returns the id by which the post refers to it.
    std::string upload(const MediaItem& picture) const {
        const Json registered = connected_accounts::call_api(
            request("/assets?action=registerUpload",
                    {{"registerUploadRequest",
                      {{"recipes", {"urn:li:digitalmediaRecipe:feedshare-image"}},
                       {"owner", urn_},
                       {"serviceRelationships",
                        Json::array({{{"relationshipType", "OWNER"},
                                      {"identifier", "urn:li:userGeneratedContent"}}})}}}}),
            "LinkedIn image initialization failed");
        const Json& value = base::member(registered, "value");
        const auto upload_url =
            base::optional_text(base::member(base::member(value, "uploadMechanism"),
                                             "com.linkedin.digitalmedia.uploading.MediaUploadHttpRequest"),
                                "uploadUrl");
        if (!upload_url) throw Failure{"LinkedIn upload URL missing"};
        net::Request upload =
            service_request(posting_, access_, allowed_upload_url("linkedin-uploads", *upload_url), "PUT");
        upload.headers.emplace_back("Content-Type", picture.type);
        upload.parts = {picture.whole()};
        if (!connected_accounts::send(std::move(upload), "LinkedIn image upload failed").is_success())
            throw Failure{"LinkedIn rejected the picture upload"};
        const auto asset = base::optional_text(value, "asset");
        if (!asset) throw Failure{"LinkedIn image ID missing"};
        return *asset;
    }

    std::string publish(const Json& pictures) const {
        Json content{{"shareCommentary", {{"text", posting_.text()}}},
                     {"shareMediaCategory", pictures.empty() ? "NONE" : "IMAGE"}};
        if (!pictures.empty()) content["media"] = pictures;
        const net::Response response = connected_accounts::send(
            request("/ugcPosts",
                    {{"author", urn_},
                     {"lifecycleState", "PUBLISHED"},
                     {"specificContent", {{"com.linkedin.ugc.ShareContent", std::move(content)}}},
                     {"visibility", {{"com.linkedin.ugc.MemberNetworkVisibility", "PUBLIC"}}}}),
            "LinkedIn post failed; check the account before retrying", publishing::may_be_published);
        if (!response.is_success())
            publishing::throw_refused(response, "LinkedIn",
                                      fmt::format("LinkedIn rejected the post (HTTP {})", response.status),
                                      publishing::may_be_published);
        return post_urn(response);
    }

  private:
    net::Request request(const char* path, const Json& body) const {
        net::Request request = service_request(posting_, access_, service_url("linkedin", path), body);
        request.headers.emplace_back("X-Restli-Protocol-Version", "2.0.0");
        return request;
    }

    static std::string post_urn(const net::Response& response) {
        std::string urn{response.header("x-restli-id")};
        if (urn.empty()) urn = base::text(base::parse_json(response.body).value_or(Json()), "id");
        if (!urn.starts_with("urn:li:") || urn.find_first_of("/?#\r\n") != std::string::npos)
            throw Failure{"LinkedIn did not return a post receipt", publishing::may_be_published};
        return urn;
    }

    const Posting& posting_;
    const Access access_;
    std::string urn_;
};

}  // namespace

std::string post_to_linkedin(const Posting& posting) {
    const LinkedInMember member{posting};
    Json pictures = Json::array();
    for (const MediaItem& picture : posting.media)
        pictures.push_back({{"status", "READY"}, {"media", member.upload(picture)}});
    return service_url("linkedin-page", fmt::format("/feed/update/{}/", member.publish(pictures)));
}

}  // namespace networks
