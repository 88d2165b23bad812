#pragma once

#include <string>
#include <string_view>

namespace net {

// Every address outside of this machine that the program itself contacts stands in one table, by a name such
// as "openai". Only test programs can send them elsewhere.
std::string outside(std::string_view name);

// For test programs, which link this and the app does not.
void redirect_outside(std::string_view name, std::string address);

}  // namespace net
