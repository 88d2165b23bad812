#include <algorithm>
#include <ctime>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "tools/source/tools.h"
#include "tools/source/walk.h"

namespace source {

namespace {

constexpr std::size_t max_listed = 400;
constexpr std::size_t max_file_bytes = 8 << 20;
constexpr std::size_t page_characters = 122'880;

}  // namespace

std::string_view required_text(const Json& arguments, std::string_view name, const char* missing) {
    const Json& value = base::member(arguments, name);
    if (!value.is_string()) throw Failure{missing};
    return value.get_ref<const std::string&>();
}

Project requested_project(const SharedFolders& shared, const Json& arguments) {
    return {shared, required_text(arguments, "project", "Name the project")};
}

std::string local_time(std::int64_t seconds) {
    const std::time_t time = seconds;
    std::tm parts{};
    char text[32];
    if (!::localtime_r(&time, &parts)) return "-";
    return {text, std::strftime(text, sizeof text, "%Y-%m-%d %H:%M", &parts)};
}

std::string list_files(const SharedFolders& shared, const Json& arguments) {
    const Project project = requested_project(shared, arguments);
    const OpenEntry start = project.open(base::text(arguments, "path"));
    std::vector<File> files = collect_files(project, start, max_listed + 1);
    if (files.empty()) return "No files (dependency and build folders are not listed).";

    // Sort folder by folder: a slash comes before all other characters.
    std::ranges::sort(files, [](const File& a, const File& b) {
        const auto key = [](char c) { return c == '/' ? 0 : static_cast<unsigned char>(c); };
        return std::ranges::lexicographical_compare(a.path, b.path, {}, key, key);
    });
    std::vector<std::string> lines;
    for (const File& file : files) {
        if (lines.size() == max_listed) {
            lines.emplace_back("… more than 400 files; list a subfolder");
            break;
        }
        lines.push_back(fmt::format("{}  {} B  {}", base::to_single_line(file.path), file.bytes,
                                    local_time(file.changed)));
    }
    return base::join(lines, "\n");
}

std::string read_file(const SharedFolders& shared, const Json& arguments) {
    const std::string_view name = required_text(arguments, "project", "Name the project");
    const std::string_view path = required_text(arguments, "path", "Give the file path");
    const std::string text = read_text(Project{shared, name}.open(path), max_file_bytes);

    const Json& offset_argument = base::member(arguments, "offset");
    const std::size_t offset = offset_argument.is_number_unsigned() ? offset_argument.get<std::size_t>() : 0;
    std::string_view rest = text;
    rest.remove_prefix(base::first_characters(rest, offset).size());
    const std::string_view shown = base::first_characters(rest, page_characters);
    if (shown.size() == rest.size()) return std::string{shown};
    return fmt::format("{}\n… continues; read again with offset {}", shown, offset + page_characters);
}

}  // namespace source
