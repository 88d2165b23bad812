#pragma once

#include "base/json.h"
#include "phone/front_end.h"

// Avatars for agents: {id, name, family, accent, static, animated …} each, the default one first.
namespace phone {

const Json& persona_list(const FrontEnd& files);                   // an array
Json avatar_choices(const Json& personas, std::size_t max_count);  // {accent, id} each

}  // namespace phone
