#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace feeds {

struct Quote {
    double price = 0;
    std::optional<double> change;  // percent since the previous day
};

// Returns the quote of the first source that knows the share, nullopt if none does.
std::optional<Quote> stock_quote(const std::string& id);

// Parses numbers such as "$1,234.50" and "-0.52%".
std::optional<double> parse_displayed_number(const Json& text);

}  // namespace feeds
