#include "promotion/networks/drafts.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "mail/messages.h"
#include "promotion/connected/ask.h"
#include "promotion/networks/accounts.h"

namespace networks {

namespace {

constexpr std::uint64_t most_for_gmail = 10 << 20;
constexpr std::uint64_t most_for_outlook = 2 << 20;

// Checks the address from an agent. Refuses whatever could add a second recipient or another header.
void check_recipient(const Json& post) {
    const auto to = base::optional_text(post, "to");
    if (!to) throw Failure{"Choose an e-mail recipient"};
    const bool steers = std::ranges::any_of(*to, [](char c) {
        return static_cast<unsigned char>(c) <= ' ' ||
               std::string_view{",;<>\"\x7f"}.find(c) != std::string::npos;
    });
    if (steers || !mail::module().is_address(*to)) throw Failure{"Enter one valid recipient address"};
}

void check_letter(const Json& post, const std::vector<MediaItem>& media, std::uint64_t most,
                  const char* too_large) {
    constexpr std::size_t longest_subject = 1200;
    constexpr std::size_t longest_text = 256 << 10;
    check_recipient(post);
    const std::string_view subject = base::text(post, "subject");
    if (base::trim(subject).empty() || subject.size() > longest_subject ||
        subject.find_first_of("\r\n") != std::string_view::npos)
        throw Failure{"Provide a valid subject"};
    if (base::text(post, "text").size() > longest_text) throw Failure{"Mailbox draft text is too large"};
    std::uint64_t size = 0;
    for (const MediaItem& item : media)
        size += item.size;
    if (media.size() > 4 || size > most) throw Failure{too_large};
}

// Encodes the subject according to RFC 2047, in pieces that mail programs join again.
std::string encoded_subject(std::string_view subject) {
    constexpr std::size_t longest = 42;
    std::string encoded;
    while (!subject.empty()) {
        const std::string_view piece = base::first_bytes(subject, longest);
        encoded += fmt::format("{}=?UTF-8?B?{}?=", encoded.empty() ? "" : "\r\n ", base::base64(piece));
        subject.remove_prefix(piece.size());
    }
    return encoded;
}

std::string in_lines(const std::string& text) {
    constexpr std::size_t longest = 76;
    std::vector<std::string> lines;
    for (std::size_t from = 0; from < text.size(); from += longest)
        lines.push_back(text.substr(from, longest));
    return base::join(lines, "\r\n");
}

Json save_draft(net::Request request) {
    Json draft = connected::ask(std::move(request), "Creating mailbox draft failed", publishing::may_be_out);
    if (!base::member(draft, "id").is_string())
        throw Failure{"Mailbox did not confirm a saved draft", publishing::may_be_out};
    return draft;
}

Json outlook_message(const Json& post, const std::vector<MediaItem>& media) {
    check_letter(post, media, most_for_outlook, "Outlook draft attachments may total at most 2 MiB");
    Json message{{"subject", post["subject"]},
                 {"body", {{"contentType", "Text"}, {"content", base::text(post, "text")}}},
                 {"toRecipients", Json::array({{{"emailAddress", {{"address", post["to"]}}}}})}};
    std::uint64_t budget = most_for_outlook;
    for (const MediaItem& item : media)
        message["attachments"].push_back({{"@odata.type", "#microsoft.graph.fileAttachment"},
                                          {"name", item.name()},
                                          {"contentType", item.type},
                                          {"contentBytes", base::base64(read_attachment(item, budget))}});
    return message;
}

}  // namespace

std::string write_message(const Json& post, const std::vector<MediaItem>& media) {
    check_letter(post, media, most_for_gmail, "Gmail draft attachments may total at most 10 MiB");
    const std::string beginning =
        fmt::format("To: {}\r\nSubject: {}\r\nMIME-Version: 1.0\r\n", base::text(post, "to"),
                    encoded_subject(base::text(post, "subject")));
    const std::string_view text = base::text(post, "text");
    if (media.empty())
        return beginning +
               "Content-Type: text/plain; charset=UTF-8\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
               in_lines(base::base64(text)) + "\r\n";
    std::vector<mail::Attachment> files;
    std::uint64_t budget = most_for_gmail;
    for (const MediaItem& item : media)
        files.push_back({item.name(), item.type, read_attachment(item, budget)});
    return beginning + mail::module().write_with_files(text, files);
}

std::string draft_in_gmail(const Posting& posting) {
    constexpr std::size_t most_as_json = 4 << 20;  // larger messages are accepted only unencoded
    const Access access = access_to(posting);
    const std::string message = write_message(posting.post, posting.media);
    const std::string encoded = net::base64_for_addresses(message);
    net::Request request;
    if (encoded.size() <= most_as_json) {
        request = service_request(posting, access, address("gmail", "/users/me/drafts"),
                                  Json{{"message", {{"raw", encoded}}}});
    } else {
        request = service_request(
            posting, access, address("gmail-uploads", "/users/me/drafts", {{"uploadType", "media"}}), "POST");
        request.headers.emplace_back("Content-Type", "message/rfc822");
        request.body = message;
    }
    save_draft(std::move(request));
    const auto person = base::optional_text(base::member(*access.account, "identity"), "email");
    return address("gmail-page", "/mail/", person ? net::Fields{{"authuser", *person}} : net::Fields{}) +
           "#drafts";
}

std::string draft_in_outlook(const Posting& posting) {
    const Access access = access_to(posting);
    const Json draft = save_draft(service_request(posting, access, address("microsoft", "/me/messages"),
                                                  outlook_message(posting.post, posting.media)));
    const auto page = net::handed_out("outlook-pages", base::text(draft, "webLink"));
    return page ? page->text() : address("outlook-page", "/mail/drafts");
}

}  // namespace networks
