#pragma once

#include "base/json.h"

namespace folders {

// Returns the folders on this computer that cloud drives synchronize: [{name, path}].
Json cloud_folders();

}  // namespace folders
