#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace accounts {

using Names = std::vector<std::string>;

Names parse_model_list_answer(const Json& answer);  // of a service that speaks the common chat protocol
void put_chat_models_first(Names& models);
Names collect_name_members(const Json& entries);

// Models that are known already stay in the user's order; new ones follow.
Names order_models_by_saved_list(const Json& saved, const Names& fetched);

std::optional<Names> builtin_model_list(std::string_view provider);  // of a service that does not list them
Names list_account_models_for_phone(const Json& account);

// "2.1.30" is 2, 1, 30, and so newer than "2.1.4".
std::vector<std::uint64_t> version_in(const std::string& name);

std::string newest_small_model(const Json& models);  // empty when there is none

}  // namespace accounts
