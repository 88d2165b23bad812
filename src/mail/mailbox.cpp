#include "mail/mailbox.h"

#include <charconv>

#include "base/text.h"

namespace mail {

namespace {

// A number, or a text that is one; anything else leaves the usual port.
std::uint16_t read_port(const Json& credentials, const char* key, std::uint16_t usual) {
    const Json& given = base::member(credentials, key);
    if (given.is_number_integer()) {
        const auto number = given.get<std::int64_t>();
        return number >= 0 && number <= 65'535 ? static_cast<std::uint16_t>(number) : usual;
    }
    if (!given.is_string()) return usual;
    std::string_view text = base::trim(given.get_ref<const std::string&>());
    if (text.starts_with('+')) text.remove_prefix(1);
    std::uint16_t port = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
    return error == std::errc{} && end == text.data() + text.size() ? port : usual;
}

}  // namespace

Mailbox read_mailbox(const Json& credentials) {
    const auto text = [&](const char* key) { return std::string{base::text(credentials, key)}; };
    Mailbox mailbox{.user = text("user"),
                    .password = text("password"),
                    .sender = text("from"),
                    .imap_host = text("imapHost"),
                    .imap_port = read_port(credentials, "imapPort", 993),
                    .smtp_host = text("smtpHost"),
                    .smtp_port = read_port(credentials, "smtpPort", 465)};
    if (mailbox.sender.empty()) mailbox.sender = mailbox.user;
    return mailbox;
}

}  // namespace mail
