#include "providers/settings.h"

namespace providers {

void merge_settings(Json& target, const Json& patch) {
    if (!target.is_object() || !patch.is_object()) {
        target = patch;
        return;
    }
    for (const auto& [name, value] : patch.items()) {
        Json& mine = target[name];
        if (name == "customOverrides") {
            if (!mine.is_array()) mine = Json::array();
            if (value.is_array()) mine.insert(mine.end(), value.begin(), value.end());
        } else if (value.is_object() && mine.is_object()) {
            merge_settings(mine, value);
        } else {
            mine = value;
        }
    }
}

}  // namespace providers
