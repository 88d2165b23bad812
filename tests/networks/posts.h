#pragma once

#include <algorithm>

#include "networks/web_services.h"
#include "promotion/networks/networks.h"

inline constexpr const char* secret = "top-secret";
inline const Json page{{"pageId", "5"}, {"igUserId", "7"}, {"pageToken", secret}};
inline const Json x_keys{
    {"apiKey", secret}, {"apiSecret", secret}, {"accessToken", secret}, {"accessSecret", secret}};
inline const Json webhook{{"webhook", "https://discord.com/api/webhooks/1/top-secret"}};

class NetworkPosts : public WebServices {
  protected:
    NetworkPosts() {
        const Json id{{"id", "17"}};
        const auto version = [](const char* path) { return std::string{"/v25.0/"} + path; };
        service.on(version("5/photos"), id);
        service.on(version("5/feed"), Json{{"id", "5_17"}});
        service.on(version("5/videos"), id);
        service.on(version("5/photo_stories"), Json{{"success", true}});
        service.on(version("7/media"),
                   Json{{"id", "17"}, {"uri", "https://rupload.facebook.com/ig-api-upload/v25.0/17"}});
        service.on("/ig-api-upload/v25.0/17", Json{{"success", true}});
        service.on(version("7/media_publish"), Json{{"id", "18"}});
        service.on(version("18"), Json{{"permalink", "https://www.instagram.com/p/18/"}});
        // First a picture, then a media container that isn't ready at the first request.
        service.on(version("17"), [this](const net::ServerRequest& request) {
            if (request.parameter("fields") == "images")
                return standins::Service::json(
                    {{"images", Json::array({{{"source", "https://pictures.example/17"}}})}});
            return standins::Service::json(
                {{"status_code", ++status_requests_ == 1 ? "IN_PROGRESS" : "FINISHED"}});
        });

        service.on("/2/media/upload", Json{{"data", {{"id", "m1"}}}});
        service.on("/2/media/upload/initialize", Json{{"data", {{"id", "m2"}}}});
        service.on("/2/media/upload/m2/append", Json::object());
        service.on("/2/media/upload/m2/finalize", Json{{"data", {{"id", "m2"}}}});
        service.on("/2/tweets", Json{{"data", {{"id", "17"}}}});

        service.on("/v2/oauth/token/",
                   Json{{"access_token", "a1"}, {"refresh_token", "r1"}, {"expires_in", 86'400}});
        service.on("/v2/post/publish/inbox/video/init/",
                   Json{{"data", {{"upload_url", "https://open-upload.tiktokapis.com/video/?upload_id=1"}}}});
        service.on("/video/", {standins::Service::json(Json::object(), 201)});

        service.on("/api/v1/access_token", Json{{"access_token", "reddit-token"}});
        service.on("/api/submit",
                   Json{{"json", {{"data", {{"url", "https://www.reddit.com/r/bread/comments/1/"}}}}}});

        service.on("/api/webhooks/1/top-secret", [](const net::ServerRequest& request) {
            if (request.method == "GET")
                return standins::Service::json({{"name", "Bread"}, {"guild_id", "3"}});
            return standins::Service::json({{"id", "17"}, {"channel_id", "4"}});
        });

        service.on("/v2/userinfo", Json{{"sub", "me"}});
        service.on("/v2/assets", Json{{"value",
                                       {{"asset", "urn:li:digitalmediaAsset:1"},
                                        {"uploadMechanism",
                                         {{"com.linkedin.digitalmedia.uploading.MediaUploadHttpRequest",
                                           {{"uploadUrl", "https://api.linkedin.com/mediaUpload/1"}}}}}}}});
        service.on("/mediaUpload/1", {net::make_response("text/plain", "", 201)});
        service.on("/v2/ugcPosts", Json{{"id", "urn:li:share:17"}});

        service.on("/upload/youtube/v3/videos", [](const net::ServerRequest& request) {
            if (request.method == "PUT") return standins::Service::json({{"id", "v_17"}});
            return net::ServerResponse{
                .headers = {{"Location", "https://www.googleapis.com/upload/youtube/v3/videos?upload_id=1"}}};
        });
        service.on("/gmail/v1/users/me/drafts", id);
        service.on("/upload/gmail/v1/users/me/drafts", id);
        service.on("/v1.0/me/messages",
                   Json{{"id", "17"}, {"webLink", "https://outlook.live.com/owa/?ItemID=17"}});
    }

    std::string post(const Json& to, const std::vector<std::string>& files, const char* placement = "feed",
                     std::size_t size = 3) {
        std::vector<std::string> paths;
        for (const std::string& file : files) {
            paths.push_back(shop.folder.path / file);
            base::write_file(paths.back(), std::string(size, 'p'));
        }
        const auto media = publishing::open_media(shop.folder.path, paths);
        const publishing::Posting posting{shop.profile, to, draft, media, {}};
        const auto network =
            std::ranges::find(networks::all(), base::text(to, "platform"), &publishing::Network::platform);
        return (std::string_view{placement} == "story" ? network->post_story : network->post)(posting);
    }

    Json draft{{"text", "Fresh bread @everyone"},
               {"title", "Bread"},
               {"to", "ana@example.com"},
               {"subject", "Chléb je zpátky a voní po celé ulici, přijďte ochutnat"}};

  private:
    std::atomic<int> status_requests_ = 0;
};
