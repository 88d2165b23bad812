#pragma once

#include <filesystem>
#include <string_view>

namespace mail {

// The tools with which an agent reads one mailbox of the workspace and leaves drafts in it. The file `note`
// is there once it has read anything.
void serve(const std::filesystem::path& workspace, std::string_view channel,
           const std::filesystem::path& note = {});

}  // namespace mail
