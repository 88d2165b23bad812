#pragma once

#include "promotion/networks/requests.h"

namespace networks {

std::string post_to_youtube(const Posting& posting);

}  // namespace networks
