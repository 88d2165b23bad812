#pragma once

#include <filesystem>
#include <string_view>

#include "base/json.h"

namespace providers {

// Copies the pictures that a Codex session has generated since that time to the task's attachments and
// returns {name, path} for each. Fails with a message that tells why it could not.
Json collect_generated_images(const std::filesystem::path& profile, const Json& account,
                              std::string_view session, std::string_view task,
                              std::filesystem::file_time_type since);

// Returns a generated picture of the task as a data URL. Fails for files that are not among the attachments.
std::string load_generated_image(const std::filesystem::path& profile, const Json& task, std::size_t index);

}  // namespace providers
