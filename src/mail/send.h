#pragma once

#include <chrono>
#include <stop_token>
#include <string>

#include "mail/mailbox.h"

namespace mail {

// Failure kind: the message may have arrived nevertheless.
inline constexpr const char* may_have_arrived = "may-have-arrived";

// Sends a message of plain text through the mailbox's server, always over TLS. Returns "mail:" with the
// server's reply. `timeout` applies to each reply. Once the server has accepted the message, no
// error counts as a failure.
std::string send(const Mailbox& mailbox, const std::string& to, const std::string& subject,
                 const std::string& text, std::chrono::seconds timeout = std::chrono::seconds{30},
                 const std::stop_token& stop = {});

}  // namespace mail
