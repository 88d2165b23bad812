#pragma once

#include <string>
#include <string_view>

#include "runs/preparation_steps.h"

// Context about the user's business and contacts, so that texts by agents need no correction. Each text is
// empty or begins with an empty line.
namespace business {

// Describes the business. `profile` is the settings row "business-profile".
std::string build_business_profile_block(const Json& profile);

// Lists the contacts that the message refers to. If there are none, tells how many there are and in which
// groups.
std::string build_contacts_block(const Json& contacts, std::string_view message);

std::string build_business_style_prompt(store::Connection& db, std::string_view message);

// Step in the preparation of a request that adds this context.
void add_business_context(runs::Preparation& preparation);

}  // namespace business
