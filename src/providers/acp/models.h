#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json.h"

// The models that an agent offers, as it tells them when a session begins.
namespace providers::acp {

// "gpt-5[high]" and "model-high" are the model and an effort; nothing where a name holds none.
struct Variant {
    std::string model;
    std::string effort;
};
std::optional<Variant> split_effort(std::string_view name);

// {models: [name], modelEfforts: {name: [effort]}}
Json read_models(const Json& session);

// The requests, {method, params}, that give a session this model and effort, as far as it offers them.
std::vector<Json> choose_model(const Json& session, std::string_view model, std::string_view effort);

}  // namespace providers::acp
