#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace feeds {

struct Asset {
    std::string id;      // id at the price service
    std::string symbol;  // shown to the user
};

// Returns {coins: [{symbol, price, changePercent}]} in the order of `assets`, with `stale` if the services
// don't answer now, {error} if they never have. `kind` is "crypto" or "stocks"; others have no prices.
Json prices(const std::string& kind, const std::vector<Asset>& assets);

}  // namespace feeds
