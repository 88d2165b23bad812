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

// Return the request, {method, params}, that selects the model or the effort, nullopt if the session doesn't
// offer it. A model has its own efforts, so call choose_effort() with the options that the agent reports once
// the model is set.
std::optional<Json> choose_model(const Json& session, std::string_view model, std::string_view effort);
std::optional<Json> choose_effort(const Json& session, std::string_view effort);

}  // namespace providers::acp
