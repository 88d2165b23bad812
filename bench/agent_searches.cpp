// Measures the searches that agents wait for: agent_searches FOLDER, a workspace from make_workspace. Creates
// 50,000 files in it at the first start.
#include <fstream>

#include "measure.h"
#include "tools/history/history.h"
#include "tools/source/tools.h"

namespace {

constexpr int file_count = 50'000;

std::filesystem::path make_files(const std::filesystem::path& folder) {
    const std::filesystem::path project = folder / "projects" / "large";
    if (std::filesystem::exists(project)) return project;
    for (int i = 0; i < file_count; ++i) {
        const auto parent = project / std::to_string(i / 2500) / std::to_string(i / 50 % 50);
        std::filesystem::create_directories(parent);
        std::ofstream file{parent / ("file" + std::to_string(i) + ".txt")};
        for (int line = 0; line < 20 + i % 180; ++line)
            file << "    const value" << line << " = compute(" << i << ", other);  // Plain text\n";
        if (i % 4 == 0) file << "// Příliš žluťoučký kůň\n";
    }
    return project;
}

template <class Work>
void repeat(const char* what, Work&& work) {
    std::vector<double> times;
    for (int i = 0; i < 7; ++i)
        times.push_back(bench::milliseconds(work));
    bench::print(what, std::move(times));
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("agent_searches FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);

    const history::Scope scope{"*", ""};
    history::ConnectionPool connections{folder / "workspace.sqlite3"};
    for (const char* const query :
         {"kestedazen palimo stevi", "noword nothing nowhere", "bama keba liba", ""}) {
        repeat((std::string{"history: \""} + query + "\"").c_str(), [&] {
            history::search(connections, scope, {{"query", query}});
        });
    }

    const std::string project = make_files(folder);
    const source::SharedFolders opened{folder / "projects", "large"};
    repeat("files: no hit", [&] { search_files(opened, {{"project", "large"}, {"query", "No such text"}}); });
    repeat("files: no hit, accents", [&] {
        search_files(opened, {{"project", "large"}, {"query", "Žádný"}});
    });
    repeat("files: many hits", [&] { search_files(opened, {{"project", "large"}, {"query", "plain"}}); });
    repeat("files: overview", [&] { list_projects(opened); });
    for (const char* const grep : {"grep -r 'No such text' ", "grep -ri 'No such text' "}) {
        repeat(grep, [&] {
            if (std::system((grep + project + " > /dev/null").c_str()) < 0) std::abort();
        });
    }
}
