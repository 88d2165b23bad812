#pragma once

#include "promotion/publishing/network.h"

namespace networks {

std::string send_email(const publishing::Posting& posting);
std::string check_email(store::Profile& profile, const Json& channel, const std::stop_token& stop);

}  // namespace networks
