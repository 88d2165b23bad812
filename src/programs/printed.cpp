#include "programs/printed.h"

#include <fmt/format.h>

#include "base/json.h"
#include "base/text.h"

namespace programs {

std::optional<std::string> printed_in(std::string_view answer) {
    for (const std::string_view line : base::lines(answer)) {
        if (!line.starts_with(R"({"exitCode":)")) continue;
        if (const auto told = base::read_json(line))
            return fmt::format("{}{}", base::text(*told, "stdout"), base::text(*told, "stderr"));
    }
    return std::nullopt;
}

}  // namespace programs
