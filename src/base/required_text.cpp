#include "base/required_text.h"

#include <optional>
#include <utility>

#include "base/failure.h"

namespace base {

std::string required_text(const Json& object, std::string_view key, const char* missing) {
    std::optional<std::string> text = optional_text(object, key);
    if (!text) throw Failure{missing};
    return std::move(*text);
}

}  // namespace base
