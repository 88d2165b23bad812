#pragma once

#include <filesystem>
#include <vector>

namespace providers {

// A session's files can lie sealed between two turns, each as "NAME.sealed". Puts them back under their own
// names, so that the agent program finds them. False when one of them cannot be opened; that one stays as it
// is, and the session cannot be gone on with.
bool unseal_session_files(const std::vector<std::filesystem::path>& files);

}  // namespace providers
