#include "phone/views/written.h"

#include <fmt/format.h>

namespace phone {

namespace {

std::uint32_t sum_of(std::string_view bytes) {
    std::uint32_t sum = 0x811C9DC5;
    for (const char byte : bytes)
        sum = (sum ^ static_cast<unsigned char>(byte)) * 0x01000193;
    return sum;
}

}  // namespace

Written::Written(const Json& value)
    : text(base::write_json(value)), mark(fmt::format("{}-{:08x}", text.size(), sum_of(text))) {}

net::Answer unless_had(const Request& request, const Written& written) {
    return json(request.parameter("have") == written.mark ? std::string{"{}"} : written.text);
}

}  // namespace phone
