// Measures what agents wait for when users attach large files: a long text page by page, a photo, a long
// spreadsheet. Start it with a folder of its own: read_attachments FOLDER
#include <cstdio>
#include <fmt/core.h>

#include "attachments/text.h"
#include "base/files.h"
#include "base/json.h"
#include "base/text.h"
#include "measure.h"
#include "pictures/convert.h"
#include "platform/child.h"
#include "platform/folders.h"

namespace {

constexpr std::size_t page = 122'880;

void read_pages(const std::filesystem::path& folder, std::size_t bytes) {
    std::string text;
    while (text.size() < bytes)
        text += "A line of a long protocol that somebody wants to have looked through.\n";
    base::write_file(folder / "long.txt", text);
    std::string requests;
    for (std::size_t offset = 0; offset < text.size(); offset += page)
        requests += fmt::format(
            R"({{"id":1,"method":"tools/call","params":{{"name":"read_attachment","arguments":{{"path":"long.txt","offset":{}}}}}}})"
            "\n",
            offset);
    const auto server = platform::executable_path().parent_path() / "tavrel";
    bench::print("a text of 100 MB, page by page", bench::milliseconds([&] {
                     platform::run_program({.arguments = {server, "--files-mcp", folder}}, requests,
                                           {.output = 1 << 30});
                 }));
}

void read(const char* what, const std::function<bool()>& work) {
    const long before = bench::memory_in_megabytes();
    bool done = false;
    bench::print(what, bench::milliseconds([&] { done = work(); }));
    std::printf("%-44s %s, %ld MB before\n", "", done ? "read" : "NOT READ", before);
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return 1;
    const std::filesystem::path folder = arguments[1];
    read_pages(folder, 100 << 20);
    // Files that were put there by hand: any photo and any workbook.
    for (const auto& file : base::entries_of(folder)) {
        const std::string name = file.filename();
        if (name.starts_with("photo"))
            read(name.c_str(), [&] { return pictures::convert_to_jpeg(file).has_value(); });
        if (name.starts_with("sheet"))
            read(name.c_str(), [&] { return !attachments::extract_text(file).empty(); });
    }
    std::ifstream status{"/proc/self/status"};
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM")) std::printf("%s\n", line.c_str());
}
