#pragma once

#include "promotion/networks/requests.h"

namespace networks {

std::string post_to_linkedin(const Posting& posting);

}  // namespace networks
