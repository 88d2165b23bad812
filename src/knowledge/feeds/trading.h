#pragma once

#include "store/connection.h"

namespace feeds {

// How the person's ZelBot has traded: {date, netPnlUsd, feesUsd, fundingUsd, trades, equityUsd, generatedAt}.
// The row that links it has the address of their ZelMail and the bot's read token.
inline constexpr const char* trading_link_id = "zelmail-link";

Json trading_summary(const store::Record& link);

// Fails with the sentence that says what is wrong with the link; else the next summary comes through it.
void check_trading_link(const Json& link);

}  // namespace feeds
