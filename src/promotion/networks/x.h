#pragma once

#include "promotion/networks/requests.h"

namespace networks {

std::string post_to_x(const Posting& posting);
std::string check_x(store::Profile& profile, const Json& channel, const std::stop_token& stop);

}  // namespace networks
