#include "promotion/networks/linkedin.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "promotion/connected/ask.h"
#include "promotion/networks/accounts.h"

namespace networks {

namespace {

class Member {
  public:
    explicit Member(const Posting& posting) : posting_(posting), access_(access_to(posting)) {
        const Json identity =
            connected::ask(service_request(posting, access_, address("linkedin", "/userinfo")),
                           "LinkedIn identity unavailable");
        const std::string_view id = base::text(identity, "sub");
        if (!base::is_plain_id(id)) throw Failure{"LinkedIn did not confirm the member identity"};
        name_ = fmt::format("urn:li:person:{}", id);
    }

    // Uploads a picture and returns the id by which the post refers to it.
    std::string upload(const MediaItem& picture) const {
        const Json registered =
            connected::ask(request("/assets?action=registerUpload",
                                   {{"registerUploadRequest",
                                     {{"recipes", {"urn:li:digitalmediaRecipe:feedshare-image"}},
                                      {"owner", name_},
                                      {"serviceRelationships",
                                       Json::array({{{"relationshipType", "OWNER"},
                                                     {"identifier", "urn:li:userGeneratedContent"}}})}}}}),
                           "LinkedIn image initialization failed");
        const Json& value = base::member(registered, "value");
        const auto place =
            base::optional_text(base::member(base::member(value, "uploadMechanism"),
                                             "com.linkedin.digitalmedia.uploading.MediaUploadHttpRequest"),
                                "uploadUrl");
        if (!place) throw Failure{"LinkedIn upload URL missing"};
        net::Request upload =
            service_request(posting_, access_, checked_address("linkedin-uploads", *place), "PUT");
        upload.headers.emplace_back("Content-Type", picture.type);
        upload.parts = {picture.whole()};
        if (!connected::send(std::move(upload), "LinkedIn image upload failed").is_success())
            throw Failure{"LinkedIn rejected the picture upload"};
        const auto asset = base::optional_text(value, "asset");
        if (!asset) throw Failure{"LinkedIn image ID missing"};
        return *asset;
    }

    std::string publish(const Json& pictures) const {
        Json content{{"shareCommentary", {{"text", posting_.text()}}},
                     {"shareMediaCategory", pictures.empty() ? "NONE" : "IMAGE"}};
        if (!pictures.empty()) content["media"] = pictures;
        const net::Response response = connected::send(
            request("/ugcPosts",
                    {{"author", name_},
                     {"lifecycleState", "PUBLISHED"},
                     {"specificContent", {{"com.linkedin.ugc.ShareContent", std::move(content)}}},
                     {"visibility", {{"com.linkedin.ugc.MemberNetworkVisibility", "PUBLIC"}}}}),
            "LinkedIn post failed; check the account before retrying", publishing::may_be_out);
        if (!response.is_success())
            publishing::throw_refused(response, "LinkedIn",
                                      fmt::format("LinkedIn rejected the post (HTTP {})", response.status),
                                      publishing::may_be_out);
        return receipt(response);
    }

  private:
    net::Request request(const char* path, const Json& body) const {
        net::Request request = service_request(posting_, access_, address("linkedin", path), body);
        request.headers.emplace_back("X-Restli-Protocol-Version", "2.0.0");
        return request;
    }

    static std::string receipt(const net::Response& response) {
        std::string name{response.header("x-restli-id")};
        if (name.empty()) name = base::text(base::read_json(response.body).value_or(Json()), "id");
        if (!name.starts_with("urn:li:") || name.find_first_of("/?#\r\n") != std::string::npos)
            throw Failure{"LinkedIn did not return a post receipt", publishing::may_be_out};
        return name;
    }

    const Posting& posting_;
    const Access access_;
    std::string name_;
};

}  // namespace

std::string post_to_linkedin(const Posting& posting) {
    const Member member{posting};
    Json pictures = Json::array();
    for (const MediaItem& picture : posting.media)
        pictures.push_back({{"status", "READY"}, {"media", member.upload(picture)}});
    return address("linkedin-page", fmt::format("/feed/update/{}/", member.publish(pictures)));
}

}  // namespace networks
