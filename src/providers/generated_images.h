#pragma once

#include <filesystem>
#include <string_view>

#include "base/json.h"

namespace providers {

// Copies the pictures that a Codex session drew since then to the task's attachments and gives their entries,
// {name, path}. Fails with the sentence that says why it could not.
Json collect_generated_images(const std::filesystem::path& profile, const Json& account,
                              std::string_view session, std::string_view task,
                              std::filesystem::file_time_type since);

// A generated picture of the task as a data URL. Only what lies among the attachments is handed out.
std::string load_generated_image(const std::filesystem::path& profile, const Json& task, std::size_t index);

}  // namespace providers
