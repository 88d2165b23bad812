#pragma once

#include "promotion/networks/requests.h"

namespace networks {

std::string post_to_reddit(const Posting& posting);
std::string check_reddit(store::Profile& profile, const Json& channel, const std::stop_token& stop);

}  // namespace networks
