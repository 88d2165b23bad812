#pragma once

#include <cstdint>
#include <string_view>

namespace statistics {

// The share of tokens that an official program spares against asking its model without it.
struct Saving {
    const char* label;
    double rate;
    double later_rate = 1;  // at most, in a conversation that goes on
};

// Of what told the tokens, such as "codex official CLI", and the model. Null for all but the two programs.
const Saving* find_saving(std::string_view source, std::string_view model);

std::uint64_t saved_tokens(const Saving& saving, std::uint64_t tokens, bool goes_on);

}  // namespace statistics
