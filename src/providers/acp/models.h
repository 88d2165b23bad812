#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json.h"

// Models that an agent offers, as reported at the beginning of a session.
namespace providers::acp {

// Model and effort in a name such as "gpt-5[high]" or "model-high". split_effort() returns nullopt if the
// name contains no effort.
struct Variant {
    std::string model;
    std::string effort;
};
std::optional<Variant> split_effort(std::string_view name);

// Returns {models: [name], modelEfforts: {name: [effort]}}.
Json read_models(const Json& session);

// Returns the requests, {method, params}, that select this model and effort, as far as the session offers
// them.
std::vector<Json> choose_model(const Json& session, std::string_view model, std::string_view effort);

}  // namespace providers::acp
