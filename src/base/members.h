#pragma once

#include <initializer_list>

#include "base/json.h"

namespace base {

// Returns an object with only these members of the record; missing ones are null.
inline Json members(const Json& record, std::initializer_list<const char*> names) {
    Json part = Json::object();
    for (const char* const name : names)
        part[name] = member(record, name);
    return part;
}

}  // namespace base
