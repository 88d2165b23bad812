#include "statistics/savings.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"

namespace statistics {

namespace {

struct Row {
    std::string_view source;
    std::string_view model;  // part of the model's name, or its end if "$" follows
    Saving saving;
};
constexpr std::string_view codex = "codex official CLI";
constexpr std::string_view claude = "claude-code official CLI";
constexpr double cached = 0.2;
constexpr Row rows[] = {
    {codex, "luna", {"Codex gpt-6-luna", 0.369}},       {codex, "terra", {"Codex gpt-6.1-terra", 0.257}},
    {codex, "sol$", {"Codex gpt-6.1-sol", 0.284}},      {codex, "", {"Codex", 0.257}},
    {claude, "opus", {"Claude Opus", 0.619, cached}},   {claude, "sonnet", {"Claude Sonnet", 0.613, cached}},
    {claude, "haiku", {"Claude Haiku", 0.585, cached}}, {claude, "", {"Claude", 0.585, cached}},
};

bool matches(std::string_view model, std::string_view pattern) {
    if (pattern.ends_with('$')) return model.ends_with(pattern.substr(0, pattern.size() - 1));
    return model.find(pattern) != std::string_view::npos;
}

}  // namespace

const Saving* find_saving(std::string_view source, std::string_view model) {
    const std::string name = base::lower(model);
    const Row* const row = std::ranges::find_if(
        rows, [&](const Row& one) { return one.source == source && matches(name, one.model); });
    return row == std::end(rows) ? nullptr : &row->saving;
}

std::uint64_t saved_tokens(const Saving& saving, std::uint64_t tokens, bool is_later_message) {
    const double rate = is_later_message ? std::min(saving.rate, saving.later_rate) : saving.rate;
    const double saved = std::round(static_cast<double>(tokens) * rate / (1 - rate));
    constexpr double max_tokens = 18446744073709551615.0;
    return saved >= max_tokens ? std::numeric_limits<std::uint64_t>::max()
                               : static_cast<std::uint64_t>(saved);
}

}  // namespace statistics
