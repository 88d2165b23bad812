#include <algorithm>
#include <ctime>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/one_line.h"
#include "base/text.h"
#include "tools/source/tools.h"
#include "tools/source/walk.h"

namespace source {

namespace {

constexpr std::size_t most_listed = 400;
constexpr std::size_t largest_file = 8 << 20;
constexpr std::size_t page = 122'880;  // characters

}  // namespace

std::string_view asked(const Json& arguments, std::string_view name, const char* missing) {
    const Json& value = base::member(arguments, name);
    if (!value.is_string()) throw Failure{missing};
    return value.get_ref<const std::string&>();
}

Project asked_project(const OpenedFolders& opened, const Json& arguments) {
    return {opened, asked(arguments, "project", "Name the project")};
}

std::string local_time(std::int64_t seconds) {
    const std::time_t time = seconds;
    std::tm parts{};
    char text[32];
    if (!::localtime_r(&time, &parts)) return "-";
    return {text, std::strftime(text, sizeof text, "%Y-%m-%d %H:%M", &parts)};
}

std::string list_files(const OpenedFolders& opened, const Json& arguments) {
    const Project project = asked_project(opened, arguments);
    const Opening start = project.open(base::text(arguments, "path"));
    std::vector<File> files = collect_files(project, start, most_listed + 1);
    if (files.empty()) return "No files (dependency and build folders are not listed).";

    // Sort folder by folder: a slash comes before all other characters.
    std::ranges::sort(files, [](const File& a, const File& b) {
        const auto key = [](char c) { return c == '/' ? 0 : static_cast<unsigned char>(c); };
        return std::ranges::lexicographical_compare(a.path, b.path, {}, key, key);
    });
    std::vector<std::string> lines;
    for (const File& file : files) {
        if (lines.size() == most_listed) {
            lines.emplace_back("… more than 400 files; list a subfolder");
            break;
        }
        lines.push_back(
            fmt::format("{}  {} B  {}", base::on_one_line(file.path), file.bytes, local_time(file.changed)));
    }
    return base::join(lines, "\n");
}

std::string read_file(const OpenedFolders& opened, const Json& arguments) {
    const std::string_view name = asked(arguments, "project", "Name the project");
    const std::string_view path = asked(arguments, "path", "Give the file path");
    const std::string text = read_text(Project{opened, name}.open(path), largest_file);

    const Json& asked_offset = base::member(arguments, "offset");
    const std::size_t offset = asked_offset.is_number_unsigned() ? asked_offset.get<std::size_t>() : 0;
    std::string_view rest = text;
    rest.remove_prefix(base::first_characters(rest, offset).size());
    const std::string_view shown = base::first_characters(rest, page);
    if (shown.size() == rest.size()) return std::string{shown};
    return fmt::format("{}\n… continues; read again with offset {}", shown, offset + page);
}

}  // namespace source
