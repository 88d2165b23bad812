#include "promotion/networks/instagram_video.h"

#include <algorithm>

#include "base/background.h"
#include "base/failure.h"
#include "base/text.h"
#include "promotion/connected_accounts/api_calls.h"

namespace networks {

namespace {

using std::chrono::steady_clock;

// Publishes one video. The time limit applies to all steps together, but not to the transfer of the video.
class VideoPost {
  public:
    VideoPost(const Posting& posting, const char* kind) : posting_(posting), kind_(kind) {}

    std::string publish() {
        check();
        const Json container =
            call_api(form_request("/media", {{"media_type", kind_},
                                             {"upload_type", "resumable"},
                                             {"caption", is_reel() ? posting_.text() : ""}}),
                     "Instagram Reel initialization failed");
        const std::string id = checked_id(base::text(container, "id"));
        upload(base::member(container, "uri"), id);
        wait_until_processed(id);
        const Json published =
            call_api(form_request("/media_publish", {{"creation_id", id}}),
                     "Instagram publish result is uncertain. Check the account before retrying",
                     publishing::may_be_published);
        return find_post_url(checked_id(base::text(published, "id"), publishing::may_be_published));
    }

  private:
    bool is_reel() const { return kind_ == std::string_view{"REELS"}; }

    void check() const {
        constexpr std::size_t max_caption_length = 2200;
        const MediaItem& video = posting_.media[0];
        checked_id(credential(posting_.channel, "igUserId"));
        if (token().empty()) throw Failure{"Connect the linked Facebook Page before publishing a Reel"};
        const bool is_fit = video.type == "video/mp4" || video.type == "video/quicktime";
        if (!is_fit || (is_reel() && base::count_characters(posting_.text()) > max_caption_length))
            throw Failure{
                "An Instagram Reel needs one MP4 or MOV video and a caption of at most 2200 characters"};
    }

    static std::string checked_id(std::string_view id, const char* kind_of_failure = "") {
        const bool is_number = std::ranges::all_of(id, [](char c) { return c >= '0' && c <= '9'; });
        if (id.empty() || id.size() > 64 || !is_number)
            throw Failure{"Instagram returned an invalid media identifier", kind_of_failure};
        return std::string{id};
    }

    std::string token() const { return credential(posting_.channel, "pageToken"); }

    net::Request field_request(const std::string& path, const char* field) const {
        return connected_accounts::authorized_request(service_url("facebook", path, {{"fields", field}}),
                                                      token());
    }
    net::Request form_request(const char* path, const net::Fields& fields) const {
        net::Request request = connected_accounts::authorized_request(
            service_url("facebook", '/' + credential(posting_.channel, "igUserId") + path), token(), "POST");
        set_form_body(fields, request);
        return request;
    }

    void wait_until_processed(const std::string& container) {
        const auto request_status = [&] {
            return call_api(field_request('/' + container, "status_code"),
                            "Instagram video status unavailable");
        };
        const std::string status = wait_for_container(request_status, posting_.stop);
        if (status == "FINISHED") return;
        if (status == "IN_PROGRESS")
            throw Failure{"Instagram is still processing the video; no publish request was sent"};
        if (status == "ERROR" || status == "EXPIRED")
            throw Failure{"Instagram could not process the video; no publish request was sent"};
        throw Failure{
            "Instagram returned an unexpected processing status; check the account before retrying"};
    }

    Json call_api(net::Request request, const char* unreachable, const char* kind = "") {
        return connected_accounts::parse_response(send(std::move(request), unreachable, kind), kind);
    }

    net::Response send(net::Request request, const char* unreachable, const char* kind = "") {
        const auto remaining =
            std::chrono::duration_cast<std::chrono::milliseconds>(deadline_ - steady_clock::now());
        if (remaining.count() <= 0) throw_timeout("");
        request.timeout = std::min(request.timeout, remaining);
        request.stop = posting_.stop;
        const bool is_upload = !request.parts.empty();  // if it fails, its transfer time is unknown
        try {
            net::Response response = connected_accounts::send(std::move(request), unreachable, kind);
            deadline_ += response.sending_time;
            return response;
        } catch (const Failure&) {
            if (!is_upload && steady_clock::now() >= deadline_) throw_timeout(kind);
            throw;
        }
    }

    [[noreturn]] void throw_timeout(const char* kind) const {
        throw Failure{
            is_reel() ? "Instagram timed out. Check the account before retrying to avoid a duplicate post"
                      : "Instagram timed out. Check the account before retrying to avoid a duplicate Story",
            kind};
    }

    void upload(const Json& given_url, const std::string& container) {
        if (!given_url.is_string()) throw Failure{"Instagram did not return an upload address"};
        const MediaItem& video = posting_.media[0];
        net::Request request = connected_accounts::authorized_request(
            checked_upload_url(given_url.get_ref<const std::string&>(), container), token(), "POST");
        request.headers = {{"Authorization", "OAuth " + token()},
                           {"offset", "0"},
                           {"file_size", std::to_string(video.size)},
                           {"Content-Type", "application/octet-stream"}};
        request.parts = {video.whole()};
        const Json reply = call_api(std::move(request),
                                    "Instagram video upload interrupted; check the account before retrying");
        if (!base::flag(reply, "success")) throw Failure{"Instagram did not confirm the video upload"};
    }

    // Accepts only ".../ig-api-upload/v25.0/CONTAINER", with or without a version.
    static std::string checked_upload_url(const std::string& given_url, const std::string& container) {
        if (!net::parse_url(given_url)) throw Failure{"Instagram returned an invalid upload address"};
        const auto url = net::allowed_service_url("instagram-uploads", given_url);
        const bool has_more = !url || url->query || given_url.find('#') != std::string::npos;
        std::string_view path = has_more ? std::string_view{} : std::string_view{url->path};
        path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
        const std::vector<std::string_view> segments = base::split(path, '/');
        const bool is_expected = segments.front() == "ig-api-upload" && segments.back() == container &&
                                 (segments.size() == 2 || (segments.size() == 3 && is_version(segments[1])));
        if (!is_expected) throw Failure{"Instagram returned an unexpected upload destination"};
        return url->text();
    }

    static bool is_version(std::string_view text) {
        const auto is_digits = [](std::string_view digits) {
            return !digits.empty() &&
                   std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; });
        };
        const std::size_t dot = text.find('.');
        return text.starts_with('v') && dot != std::string_view::npos && is_digits(text.substr(1, dot - 1)) &&
               is_digits(text.substr(dot + 1));
    }

    // Returns the address of the post. Doesn't fail, because the post is already published.
    std::string find_post_url(const std::string& id) {
        try {
            const Json reply = call_api(field_request('/' + id, "permalink"), "");
            const auto url = net::allowed_service_url("instagram-pages", base::text(reply, "permalink"));
            if (url) return std::string{base::text(reply, "permalink")};
        } catch (const Failure&) {
            // Instagram's home page is returned instead.
        }
        return service_url("instagram-page", "/");
    }

    const Posting& posting_;
    const char* const kind_;
    steady_clock::time_point deadline_ = steady_clock::now() + std::chrono::seconds{210};
};

}  // namespace

std::string wait_for_container(const std::function<Json()>& read_status, const std::stop_token& stop) {
    constexpr int max_polls = 45;
    for (int polls = 1;; ++polls) {
        const Json reply = read_status();
        const std::string_view status = base::text(reply, "status_code");
        if (status != "IN_PROGRESS" || polls == max_polls) return std::string{status};
        base::wait(std::chrono::seconds{2}, stop);
    }
}

std::string publish_video(const Posting& posting, const char* kind) {
    return VideoPost{posting, kind}.publish();
}

}  // namespace networks
