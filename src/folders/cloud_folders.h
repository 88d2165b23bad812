#pragma once

#include "base/json.h"

namespace folders {

// The folders on this computer that cloud drives keep in step: [{name, path}].
Json cloud_folders();

}  // namespace folders
