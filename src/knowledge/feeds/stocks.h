#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace feeds {

struct Quote {
    double price = 0;
    std::optional<double> change;  // since the day before, in per cent
};

// What the first source says that knows the share.
std::optional<Quote> stock_quote(const std::string& id);

// "$1,234.50", "-0.52%"
std::optional<double> read_shown_number(const Json& text);

}  // namespace feeds
