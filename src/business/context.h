#pragma once

#include <string>
#include <string_view>

#include "runs/preparation_steps.h"

// What agents know of the business and of the people whom a request is about, so that what they write needs
// no correction. Each text is empty or begins with an empty line.
namespace business {

// From the settings row "business-profile".
std::string build_business_profile_block(const Json& profile);

// Those whom the message means; else how many there are, and in what groups.
std::string build_contacts_block(const Json& contacts, std::string_view message);

std::string build_business_style_prompt(store::Connection& db, std::string_view message);

// The step that brings it into a request.
void add_business(runs::Preparation& preparation);

}  // namespace business
