#include "programs/program_output.h"

#include <fmt/format.h>

#include "base/json.h"
#include "base/text.h"

namespace programs {

std::optional<std::string> find_program_output(std::string_view answer) {
    for (const std::string_view line : base::lines(answer)) {
        if (!line.starts_with(R"({"exitCode":)")) continue;
        if (const auto result = base::parse_json(line))
            return fmt::format("{}{}", base::text(*result, "stdout"), base::text(*result, "stderr"));
    }
    return std::nullopt;
}

}  // namespace programs
