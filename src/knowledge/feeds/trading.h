#pragma once

#include "store/connection.h"

namespace feeds {

// Trading results of the user's ZelBot: {date, netPnlUsd, feesUsd, fundingUsd, trades, equityUsd,
// generatedAt}. The settings row with this id contains the address of their ZelMail and the bot's read token.
inline constexpr const char* trading_link_id = "zelmail-link";

Json trading_summary(const store::Record& link);

// Fails with a message if the link is invalid. Otherwise clears the cached results, so that the next ones use
// this link.
void check_trading_link(const Json& link);

}  // namespace feeds
