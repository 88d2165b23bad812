// Measures the time from the start of a program to its first answer, for tool servers and the whole app,
// compared with an empty program. With a folder from make_workspace, also for the server that reads its
// conversations.
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "measure.h"
#include "platform/folders.h"

namespace {

struct Figures {
    double milliseconds;
    long kilobytes;  // peak memory use
};

long memory_of(pid_t process) {
    std::ifstream status{"/proc/" + std::to_string(process) + "/status"};
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with("VmHWM:")) return std::atol(line.c_str() + 6);
    }
    return 0;
}

Figures start(const std::vector<std::string>& arguments, const std::string& request) {
    int input[2], output[2];
    if (::pipe(input) != 0 || ::pipe(output) != 0) std::abort();
    posix_spawn_file_actions_t files;
    ::posix_spawn_file_actions_init(&files);
    ::posix_spawn_file_actions_adddup2(&files, input[0], 0);
    ::posix_spawn_file_actions_adddup2(&files, output[1], 1);
    for (const int end : {input[0], input[1], output[0], output[1]})
        ::posix_spawn_file_actions_addclose(&files, end);
    std::vector<char*> argv;
    for (const std::string& argument : arguments)
        argv.push_back(const_cast<char*>(argument.c_str()));
    argv.push_back(nullptr);

    pid_t process = 0;
    const double time = bench::milliseconds([&] {
        if (::posix_spawn(&process, argv[0], &files, nullptr, argv.data(), environ) != 0) std::abort();
        char byte = 0;
        if (::write(input[1], request.data(), request.size()) < 0 || ::read(output[0], &byte, 1) != 1)
            std::abort();
    });
    const Figures figures{time, memory_of(process)};

    for (const int end : {input[0], input[1], output[0], output[1]})
        ::close(end);
    ::waitpid(process, nullptr, 0);
    ::posix_spawn_file_actions_destroy(&files);
    return figures;
}

void report(const char* what, int runs, const std::vector<std::string>& arguments,
            const std::string& request) {
    std::vector<double> times;
    long memory = 0;
    for (int i = 0; i < runs; ++i) {
        const Figures figures = start(arguments, request);
        times.push_back(figures.milliseconds);
        memory = std::max(memory, figures.kilobytes);
    }
    bench::print(what, std::move(times));
    std::printf("%-44s %9.2f MB\n", "", static_cast<double>(memory) / 1024);
}

}  // namespace

int main(int count, char** arguments) {
    const std::string ping = "{\"id\":1,\"method\":\"ping\"}\n";
    std::string home = std::filesystem::temp_directory_path() / "tavrel-bench-XXXXXX";
    if (!::mkdtemp(home.data())) return 1;
    bench::use_home_in(home);
    ::setenv("XDG_DATA_HOME", home.c_str(), 1);
    const std::filesystem::path programs = platform::executable_path().parent_path();
    report("an empty program", 200, {programs / "empty_program"}, "x\n");
    report("a tool server", 200, {programs / "tavrel", "--tavrel-skills-mcp"}, ping);
    report("the projects server", 200, {programs / "tavrel", "--projects-mcp", home, "x", "-"}, ping);
    report("the work folder server", 200, {programs / "tavrel", "--work-folder-mcp", home}, ping);
    report("the agents server", 200, {programs / "tavrel", "--agents-mcp", home}, ping);
    if (count > 1) {
        const std::string workspace = std::filesystem::path{arguments[1]} / "workspace.sqlite3";
        report("the history server", 200, {programs / "tavrel", "--history-mcp", workspace, "*"}, ping);
    }
    report("the app, app_version", 30, {programs / "tavrel-headless"},
           "{\"id\":1,\"command\":\"app_version\"}\n");
    report("the app, its workspace open", 30, {programs / "tavrel-headless"},
           "{\"id\":1,\"command\":\"startup_database_status\"}\n");
    std::filesystem::remove_all(home);
}
