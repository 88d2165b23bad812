#pragma once

#include <chrono>
#include <stop_token>
#include <string>

#include "mail/mailbox.h"

namespace mail {

// The kind of a failure after which the message may have arrived all the same.
inline constexpr const char* may_have_arrived = "may-have-arrived";

// Sends a message of plain text through the mailbox's server, always over TLS, and gives "mail:" with what
// the server said to it. `patience` is for each of the server's answers. Once it has taken the message
// nothing that goes wrong counts as a failure.
std::string send(const Mailbox& mailbox, const std::string& to, const std::string& subject,
                 const std::string& text, std::chrono::seconds patience = std::chrono::seconds{30},
                 const std::stop_token& stop = {});

}  // namespace mail
