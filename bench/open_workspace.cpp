// Measures opening a workspace: open_workspace FOLDER

#include "measure.h"
#include "store/health/database_files.h"
#include "store/health/startup_check.h"

int main(int count, char** arguments) {
    if (count != 2) return std::puts("open_workspace FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    std::unique_ptr<store::Workspace> workspace;
    for (int i = 0; i < 3; ++i) {
        workspace.reset();
        bench::print("check and open",
                     bench::milliseconds([&] { workspace = health::open_workspace(folder); }));
        workspace.reset();
        bench::print("open alone", bench::milliseconds([&] {
                         workspace = std::make_unique<store::Workspace>(folder / health::workspace_file);
                     }));
    }
    std::printf("%ld MB\n", bench::memory_in_megabytes());
}
