#include "folders/command_files.h"

#include <algorithm>

#include "base/files.h"
#include "base/ids.h"

namespace folders {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view word_separators = " \t\r\n'\"`\\;|&()<>=,";
constexpr std::size_t max_word_length = 1'000;
constexpr std::size_t max_program_size = 1 << 30;

// Removes a variable at the beginning, which usually stands for the folder: "$CLAUDE_PROJECT_DIR/check.sh".
std::string_view without_variable(std::string_view word) {
    const auto slash = word.find('/');
    return word.starts_with('$') && slash != word.npos ? word.substr(slash + 1) : word;
}

bool may_be_file(const fs::path& path, std::string_view word) {
    std::error_code error;
    const fs::file_status status = fs::status(path, error);
    if (fs::exists(status)) return !fs::is_directory(status);
    const bool looks_like_file = word.find('/') != word.npos || fs::path{word}.has_extension();
    return looks_like_file && !word.ends_with('/') && fs::is_directory(path.parent_path(), error);
}

}  // namespace

std::vector<fs::path> files_in_command(std::string_view command, const fs::path& folder) {
    std::vector<fs::path> files;
    while (true) {
        const auto start = command.find_first_not_of(word_separators);
        if (start == command.npos) return files;
        command.remove_prefix(start);
        const std::string_view word =
            without_variable(command.substr(0, command.find_first_of(word_separators)));
        command.remove_prefix(std::min(command.find_first_of(word_separators), command.size()));
        if (word.empty() || word.size() > max_word_length || word.starts_with('-') || word.starts_with('~'))
            continue;
        const fs::path path = (folder / word).lexically_normal();
        const fs::path inner = path.lexically_relative(folder.lexically_normal());
        if (inner.empty() || inner == "." || *inner.begin() == "..") continue;
        if (may_be_file(path, word) && std::ranges::count(files, inner) == 0) files.push_back(inner);
    }
}

std::string describe_program_file(const fs::path& file) {
    constexpr std::size_t max_shown_bytes = 4'000;
    const std::string content = base::read_file(file, max_program_size);
    const std::string beginning = content.substr(0, max_shown_bytes);
    const bool is_compiled = beginning.find('\0') != std::string::npos;  // not readable for the user
    const std::string shown = is_compiled ? "" : beginning;
    return file.string() + "\n" + shown +
           (content.size() > shown.size() ? "… " + base::sha256_hex(content) : "");
}

}  // namespace folders
