#pragma once

#include <cstdint>
#include <string_view>

namespace statistics {

// Share of tokens that an official program saves compared with using its model directly.
struct Saving {
    const char* label;
    double rate;
    double later_rate = 1;  // upper limit for later messages of a conversation
};

// `source` is what reported the tokens, such as "codex official CLI". Returns null for all but Codex and
// Claude Code.
const Saving* find_saving(std::string_view source, std::string_view model);

std::uint64_t saved_tokens(const Saving& saving, std::uint64_t tokens, bool is_later_message);

}  // namespace statistics
