#pragma once

#include <string>

namespace standins {

// Redirects connections to an origin such as "https://api.openai.com" to a local service. Without a redirect,
// a test program can't reach anything outside of this machine.
void redirect(const std::string& origin, const std::string& address);

// Returns the redirects for a program that the test starts, as the value of its environment variable
// TAVREL_TEST_REDIRECTS: "origin=address origin=address". Only programs that were built for tests read it.
std::string redirects();

}  // namespace standins
