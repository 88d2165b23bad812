#include "restore_points/work_files.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace restore_points {

namespace {

constexpr std::array<std::string_view, 12> generated_folders{"node_modules", "target",   "dist",   "build",
                                                             "out",          "coverage", "vendor", "venv",
                                                             "__pycache__",  "cache",    "logs",   "backups"};

constexpr std::array<std::string_view, 7> secret_words{"secret", "credential", "password",  "oauth",
                                                       "token",  "id_rsa",     "id_ed25519"};

constexpr std::array<std::string_view, 26> work_extensions{
    "md",  "js",  "ts",  "py",  "rs",  "txt", "rst",  "csv",  "tsv",  "css",  "jsx",  "tsx",  "mjs",
    "cjs", "yml", "xml", "svg", "png", "jpg", "html", "scss", "toml", "yaml", "json", "jpeg", "webp"};

bool is_hidden_or_secret(std::string_view lower_name) {
    return lower_name.starts_with('.') || lower_name.starts_with("env.") ||
           std::ranges::any_of(secret_words,
                               [&](auto word) { return lower_name.find(word) != std::string_view::npos; });
}

}  // namespace

bool is_generated_folder(std::string_view name) {
    return std::ranges::find(generated_folders, base::lower(name)) != generated_folders.end();
}

bool may_contain_work(std::string_view folder_name) {
    return !is_generated_folder(folder_name) && !is_hidden_or_secret(base::lower(folder_name));
}

bool is_work_file(std::string_view file_name) {
    const std::string name = base::lower(file_name);
    const auto dot = name.rfind('.');
    if (dot == std::string::npos || dot == 0 || is_hidden_or_secret(name)) return false;
    return std::ranges::find(work_extensions, std::string_view{name}.substr(dot + 1)) !=
           work_extensions.end();
}

}  // namespace restore_points
