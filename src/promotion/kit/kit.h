#pragma once

#include <span>
#include <string_view>

#include "base/json.h"

// What agents know of marketing: how they go about it, and a guide for each topic.
namespace marketing {

struct Guide {
    std::string_view topic;
    std::string_view text;
};
std::span<const Guide> guides();
const Guide* find_guide(std::string_view topic);

// The kit's id, version and topics.
const Json& manifest();

// By what this very kit is known: its id, its version and a digest of all its texts.
const Json& signature();

// How an agent goes about marketing, whatever the topic.
std::string_view manners();

}  // namespace marketing
