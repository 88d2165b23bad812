#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"

namespace mail {

// The credentials of a mailbox channel. Never logged or shown.
struct Mailbox {
    std::string user;
    std::string password;
    std::string sender;  // for the From field; the user name if not set
    std::string imap_host;
    std::uint16_t imap_port = 993;
    std::string smtp_host;
    std::uint16_t smtp_port = 465;
};

Mailbox read_mailbox(const Json& credentials);

}  // namespace mail
