#include "promotion/networks/drafts.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "mail/messages.h"
#include "promotion/connected_accounts/api_calls.h"
#include "promotion/networks/accounts.h"

namespace networks {

namespace {

constexpr std::uint64_t max_gmail_bytes = 10 << 20;
constexpr std::uint64_t max_outlook_bytes = 2 << 20;

// Checks the address from an agent. Refuses whatever could add a second recipient or another header.
void check_recipient(const Json& post) {
    const auto to = base::optional_text(post, "to");
    if (!to) throw Failure{"Choose an e-mail recipient"};
    const bool is_unsafe = std::ranges::any_of(*to, [](char c) {
        return static_cast<unsigned char>(c) <= ' ' ||
               std::string_view{",;<>\"\x7f"}.find(c) != std::string::npos;
    });
    if (is_unsafe || !mail::module().is_address(*to)) throw Failure{"Enter one valid recipient address"};
}

void check_draft(const Json& post, const std::vector<MediaItem>& media, std::uint64_t max_bytes,
                 const char* too_large_message) {
    constexpr std::size_t max_subject_bytes = 1200;
    constexpr std::size_t max_text_bytes = 256 << 10;
    check_recipient(post);
    const std::string_view subject = base::text(post, "subject");
    if (base::trim(subject).empty() || subject.size() > max_subject_bytes ||
        subject.find_first_of("\r\n") != std::string_view::npos)
        throw Failure{"Provide a valid subject"};
    if (base::text(post, "text").size() > max_text_bytes) throw Failure{"Mailbox draft text is too large"};
    std::uint64_t size = 0;
    for (const MediaItem& item : media)
        size += item.size;
    if (media.size() > 4 || size > max_bytes) throw Failure{too_large_message};
}

// Encodes the subject according to RFC 2047, in pieces that mail programs join again.
std::string encode_subject(std::string_view subject) {
    constexpr std::size_t max_length = 42;
    std::string encoded;
    while (!subject.empty()) {
        const std::string_view piece = base::first_bytes(subject, max_length);
        encoded += fmt::format("{}=?UTF-8?B?{}?=", encoded.empty() ? "" : "\r\n ", base::base64(piece));
        subject.remove_prefix(piece.size());
    }
    return encoded;
}

std::string wrap_lines(const std::string& text) {
    constexpr std::size_t max_length = 76;
    std::vector<std::string> lines;
    for (std::size_t from = 0; from < text.size(); from += max_length)
        lines.push_back(text.substr(from, max_length));
    return base::join(lines, "\r\n");
}

Json save_draft(net::Request request) {
    Json draft = connected_accounts::call_api(std::move(request), "Creating mailbox draft failed",
                                              publishing::may_be_published);
    if (!base::member(draft, "id").is_string())
        throw Failure{"Mailbox did not confirm a saved draft", publishing::may_be_published};
    return draft;
}

Json outlook_message(const Json& post, const std::vector<MediaItem>& media) {
    check_draft(post, media, max_outlook_bytes, "Outlook draft attachments may total at most 2 MiB");
    Json message{{"subject", post["subject"]},
                 {"body", {{"contentType", "Text"}, {"content", base::text(post, "text")}}},
                 {"toRecipients", Json::array({{{"emailAddress", {{"address", post["to"]}}}}})}};
    std::uint64_t budget = max_outlook_bytes;
    for (const MediaItem& item : media)
        message["attachments"].push_back({{"@odata.type", "#microsoft.graph.fileAttachment"},
                                          {"name", item.name()},
                                          {"contentType", item.type},
                                          {"contentBytes", base::base64(read_attachment(item, budget))}});
    return message;
}

}  // namespace

std::string build_mime_message(const Json& post, const std::vector<MediaItem>& media) {
    check_draft(post, media, max_gmail_bytes, "Gmail draft attachments may total at most 10 MiB");
    const std::string headers =
        fmt::format("To: {}\r\nSubject: {}\r\nMIME-Version: 1.0\r\n", base::text(post, "to"),
                    encode_subject(base::text(post, "subject")));
    const std::string_view text = base::text(post, "text");
    if (media.empty())
        return headers +
               "Content-Type: text/plain; charset=UTF-8\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
               wrap_lines(base::base64(text)) + "\r\n";
    std::vector<mail::Attachment> files;
    std::uint64_t budget = max_gmail_bytes;
    for (const MediaItem& item : media)
        files.push_back({item.name(), item.type, read_attachment(item, budget)});
    return headers + mail::module().write_with_files(text, files);
}

std::string save_gmail_draft(const Posting& posting) {
    constexpr std::size_t max_json_bytes = 4 << 20;  // larger messages are accepted only unencoded
    const Access access = access_to(posting);
    const std::string message = build_mime_message(posting.post, posting.media);
    const std::string encoded = net::base64url(message);
    net::Request request;
    if (encoded.size() <= max_json_bytes) {
        request = service_request(posting, access, service_url("gmail", "/users/me/drafts"),
                                  Json{{"message", {{"raw", encoded}}}});
    } else {
        request = service_request(posting, access,
                                  service_url("gmail-uploads", "/users/me/drafts", {{"uploadType", "media"}}),
                                  "POST");
        request.headers.emplace_back("Content-Type", "message/rfc822");
        request.body = message;
    }
    save_draft(std::move(request));
    const auto user_email = base::optional_text(base::member(*access.account, "identity"), "email");
    return service_url("gmail-page", "/mail/",
                       user_email ? net::Fields{{"authuser", *user_email}} : net::Fields{}) +
           "#drafts";
}

std::string save_outlook_draft(const Posting& posting) {
    const Access access = access_to(posting);
    const Json draft = save_draft(service_request(posting, access, service_url("microsoft", "/me/messages"),
                                                  outlook_message(posting.post, posting.media)));
    const auto draft_url = net::allowed_service_url("outlook-pages", base::text(draft, "webLink"));
    return draft_url ? draft_url->text() : service_url("outlook-page", "/mail/drafts");
}

}  // namespace networks
