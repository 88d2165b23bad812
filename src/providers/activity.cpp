#include "providers/activity.h"

#include "base/text.h"
#include "base/time.h"

namespace providers {

constexpr std::size_t longest_remark = 600;

Json activity(std::string_view kind, std::string text) {
    return {{"at", base::now_seconds()}, {"kind", kind}, {"text", std::move(text)}};
}

std::optional<Json> remark(std::string_view text) {
    const std::string_view said = base::trim(text);
    if (said.empty()) return std::nullopt;
    return activity("say", std::string{base::first_characters(said, longest_remark)});
}

std::string preview(const Json& input, const char* member, std::size_t most) {
    return base::shorten(base::collapse(base::text(input, member)), most);
}

}  // namespace providers
