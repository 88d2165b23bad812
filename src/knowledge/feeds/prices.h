#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace feeds {

struct Asset {
    std::string id;      // as the service knows it
    std::string symbol;  // as the person does
};

// {coins: [{symbol, price, changePercent}]} in their order, with `stale` where the services are silent now;
// {error} when they have said nothing yet. What kind is "crypto" or "stocks"; others have no prices.
Json prices(const std::string& kind, const std::vector<Asset>& assets);

}  // namespace feeds
