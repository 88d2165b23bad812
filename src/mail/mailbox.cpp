#include "mail/mailbox.h"

#include "base/numbers.h"
#include "base/text.h"

namespace mail {

namespace {

// Returns the port, given as a number or a string. Anything else results in the usual port.
std::uint16_t read_port(const Json& credentials, const char* key, std::uint16_t usual) {
    const Json& given = base::member(credentials, key);
    if (given.is_number_integer()) {
        const auto number = given.get<std::int64_t>();
        return number >= 0 && number <= 65'535 ? static_cast<std::uint16_t>(number) : usual;
    }
    if (!given.is_string()) return usual;
    return base::read_number<std::uint16_t>(base::trim(given.get_ref<const std::string&>())).value_or(usual);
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
