#include "promotion/networks/email.h"

#include "mail/inbox.h"
#include "mail/send.h"

namespace networks {

std::string send_email(const publishing::Posting& posting) {
    const auto post_text = [&](const char* member) { return std::string{base::text(posting.post, member)}; };
    return mail::send(mail::read_mailbox(posting.credentials()), post_text("to"), post_text("subject"),
                      post_text("text"), std::chrono::seconds{30}, posting.stop);
}

std::string check_email(store::Profile&, const Json& channel, const std::stop_token&) {
    return mail::describe_mailbox(mail::read_mailbox(base::member(channel, "credentials")));
}

}  // namespace networks
