#pragma once

#include <string>

namespace standins {

// Connections to that origin ("https://api.openai.com") go to a local service. Without a redirect a test
// program reaches nothing beyond this machine.
void redirect(const std::string& origin, const std::string& address);

// The same for a program that the test starts, as the value of its environment variable
// TAVREL_TEST_REDIRECTS: "origin=address origin=address". Only programs that were built for tests read it.
std::string redirects();

}  // namespace standins
