#include "platform/program_home.h"

#include "platform/login_shell.h"

namespace platform {

std::optional<std::filesystem::path> ProgramHome::moved() const {
    return persons_variable(variable);
}

std::filesystem::path ProgramHome::folder(const std::filesystem::path& persons_home) const {
    if (const auto elsewhere = moved()) return *elsewhere;
    return usual.empty() ? persons_home : persons_home / usual;
}

}  // namespace platform
