#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace accounts {

using Names = std::vector<std::string>;

Names parse_model_list_answer(const Json& answer);  // from an OpenAI-compatible service
void put_chat_models_first(Names& models);
Names collect_name_members(const Json& entries);

// Keeps the user's order of the saved models and appends new ones.
Names order_models_by_saved_list(const Json& saved, const Names& fetched);

std::optional<Names> builtin_model_list(std::string_view provider);  // for services that don't list them
Names list_account_models_for_phone(const Json& account);

// Returns the numbers in a name, to compare versions: "2.1.30" gives 2, 1, 30 and is newer than "2.1.4".
std::vector<std::uint64_t> version_in(const std::string& name);

std::string newest_small_model(const Json& models);  // empty if there is none

}  // namespace accounts
