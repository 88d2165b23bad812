#include "platform/program_home.h"

#include "platform/login_shell.h"

namespace platform {

std::optional<std::filesystem::path> ProgramHome::custom_folder() const {
    return user_environment_variable(variable);
}

std::filesystem::path ProgramHome::folder(const std::filesystem::path& user_home) const {
    if (const auto elsewhere = custom_folder()) return *elsewhere;
    return default_folder.empty() ? user_home : user_home / default_folder;
}

}  // namespace platform
