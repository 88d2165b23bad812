#include "providers/quoted_errors.h"

#include <algorithm>

namespace providers {

namespace {

constexpr std::string_view quote_introductions[] = {
    "unsuccessful result",
    "CLI said",
    "The agent answered with an error",
    "The account hit its usage limit",
    "start the agent once and sign in, then try again",
    "The agent program ended before it answered",
    "Relay unreachable",
    "Restore point failed",  // git's messages name the user's files
};

}  // namespace

std::size_t find_quoted_error(std::string_view failure) {
    std::size_t first = std::string_view::npos;
    for (const std::string_view introduction : quote_introductions) {
        const std::size_t at = failure.find(introduction);
        if (at == std::string_view::npos) continue;
        const std::size_t end = at + introduction.size();
        const std::string_view rest = failure.substr(end);
        if (rest.starts_with(":") || rest.starts_with(" (")) first = std::min(first, end);
    }
    return first;
}

}  // namespace providers
