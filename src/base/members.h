#pragma once

#include <initializer_list>

#include "base/json.h"

namespace base {

// An object with only these members of the record, null where it has none.
inline Json members(const Json& record, std::initializer_list<const char*> names) {
    Json part = Json::object();
    for (const char* const name : names)
        part[name] = member(record, name);
    return part;
}

}  // namespace base
