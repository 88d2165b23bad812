#pragma once

#include <string>

#include "phone/request.h"

namespace phone {

// An answer that phones ask for again and again. What the page has of the last one it says by `have=`: the
// number of its bytes, "-", and their FNV-1a sum of 32 bits in eight hexadecimal digits. It gets {} as long
// as that still holds.
struct Written {
    explicit Written(const Json& value);
    std::string text;
    std::string mark;
};
net::Answer unless_had(const Request& request, const Written& written);

}  // namespace phone
