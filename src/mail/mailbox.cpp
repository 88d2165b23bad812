#include "mail/mailbox.h"

#include "base/numbers.h"
#include "base/text.h"

namespace mail {

namespace {

// Returns the port, given as a number or a string. Anything else results in the usual port.
std::uint16_t read_port(const Json& credentials, const char* key, std::uint16_t default_port) {
    const Json& value = base::member(credentials, key);
    if (value.is_number_integer()) {
        const auto number = value.get<std::int64_t>();
        return number >= 0 && number <= 65'535 ? static_cast<std::uint16_t>(number) : default_port;
    }
    if (!value.is_string()) return default_port;
    return base::parse_number<std::uint16_t>(base::trim(value.get_ref<const std::string&>()))
        .value_or(default_port);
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
