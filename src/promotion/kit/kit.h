#pragma once

#include <span>
#include <string_view>

#include "base/json.h"

// Marketing knowledge for agents: general instructions, and a guide for each topic.
namespace marketing {

struct Guide {
    std::string_view topic;
    std::string_view text;
};
std::span<const Guide> guides();
const Guide* find_guide(std::string_view topic);

// Returns the kit's id, version and topics.
const Json& manifest();

// Identifies this exact kit by its id, its version and a digest of all texts.
const Json& signature();

// Returns the general instructions, which apply to every topic.
std::string_view general_instructions();

}  // namespace marketing
