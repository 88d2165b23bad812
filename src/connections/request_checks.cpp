#include "connections/request_checks.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "platform/folders.h"

namespace connections {

namespace {

constexpr std::string_view program_name = "gh";

bool is_plain(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
           c == '_' || c == '.';
}

bool is_hex(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}

bool is_name(std::string_view part) {
    return !part.empty() && part.size() <= 100 && !part.starts_with('-') && !part.starts_with('.') &&
           std::ranges::all_of(part, is_plain);
}

bool is_regular(std::string_view part) {
    return !part.empty() && !part.starts_with('.') && std::ranges::all_of(part, is_plain);
}

bool may_contain_secrets(std::string_view path) {
    constexpr std::string_view folders[] = {"auth",    "tokens",      "ovrela",      "zozeva",
                                            "cookies", "credentials", "node_modules"};
    constexpr std::string_view extensions[] = {".pem", ".key", ".pfx", ".p12"};
    return std::ranges::any_of(
               base::split(path, '/'),
               [&](std::string_view part) { return std::ranges::count(folders, part) > 0; }) ||
           std::ranges::any_of(extensions,
                               [&](std::string_view extension) { return path.ends_with(extension); });
}

bool is_text_file(std::string_view path) {
    constexpr std::string_view extensions[] = {"md",  "rs",  "ts",  "js",  "py",  "txt",
                                               "csv", "css", "svg", "tsx", "jsx", "html"};
    return std::ranges::count(extensions, path.substr(path.rfind('.') + 1)) > 0;
}

}  // namespace

std::filesystem::path resolve_github_cli_executable(std::string_view chosen) {
    std::filesystem::path program{chosen};
    if (program.empty()) {
        const auto found = platform::find_program(std::string{program_name});
        if (!found) throw Failure{"Install official GitHub CLI or select gh"};
        program = *found;
    }
    std::error_code problem;
    program = std::filesystem::canonical(program, problem);
    if (problem) throw Failure{"GitHub CLI executable unavailable"};
    if (base::ascii_lower(program.filename().string()) != program_name)
        throw Failure{"Choose official gh, not a script or shell wrapper"};
    return program;
}

std::string normalize_repository_name(std::string_view name) {
    const std::vector<std::string_view> parts = base::split(name, '/');
    if (parts.size() != 2 || !std::ranges::all_of(parts, is_name))
        throw Failure{"Use owner/repository on github.com, not a URL or command"};
    return base::ascii_lower(name);
}

std::string check_git_object_id(const Json& value) {
    if (value.is_string()) {
        const std::string& id = value.get_ref<const std::string&>();
        if (id.size() == 40 && std::ranges::all_of(id, is_hex)) return id;
    }
    throw Failure{"GitHub did not return a regular Git object id"};
}

void check_repository_file_path(std::string_view path) {
    if (path.empty() || path.size() > 240 || !std::ranges::all_of(base::split(path, '/'), is_regular))
        throw Failure{
            "Choose a regular relative text-file path; hidden/configuration/secret paths are excluded"};
    const std::string lowered = base::ascii_lower(path);
    if (may_contain_secrets(lowered)) throw Failure{"Secret or excluded paths cannot be requested"};
    if (!is_text_file(lowered)) throw Failure{"Choose a supported text documentation/source file"};
}

}  // namespace connections
