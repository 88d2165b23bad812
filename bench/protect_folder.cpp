// Compares restore points of a large folder with plain git for the same files:
// protect_folder [files] [megabytes]

#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <random>
#include <thread>
#include <unistd.h>
#include <vector>

#include "base/ids.h"
#include "platform/child.h"
#include "restore_points/maintenance.h"
#include "restore_points/restore_points.h"
#include "restore_points/work_copies.h"

namespace fs = std::filesystem;

namespace {

void make_files(const fs::path& folder, int count, std::uint64_t bytes) {
    std::mt19937_64 random{7};
    const std::size_t size = bytes / static_cast<std::uint64_t>(count);
    for (int i = 0; i < count; ++i) {
        const auto subfolder = folder / std::to_string(i / 1000) / std::to_string(i / 20 % 50);
        if (i % 20 == 0) fs::create_directories(subfolder);
        std::string text;
        // Can be compressed as well as source code: a third of it is random.
        while (text.size() < size)
            text += base::hex(base::random_bytes(12)) + " const value = function(argument) {\n";
        text.resize(size);
        std::ofstream{subfolder / (std::to_string(i) + ".ts"), std::ios::binary} << text;
    }
}

template <class Work>
double measure(const char* what, Work&& work) {
    ::sync();  // otherwise a step would wait for data that the previous one left to write
    const auto start = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    std::cout << what << ": " << time.count() << " s" << std::endl;
    return time.count();
}

}  // namespace

int main(int count, char** arguments) {
    const int files = count > 1 ? std::stoi(arguments[1]) : 50'000;
    const std::uint64_t megabytes = count > 2 ? std::stoull(arguments[2]) : 2'000;
    const fs::path home = fs::temp_directory_path() / ("bench-" + base::new_uuid());
    const fs::path folder = home / "project";
    const fs::path profile = home / "profile";
    const auto git = [&](std::vector<std::string> more) {
        std::vector<std::string> all{"git", "--git-dir=" + (home / "plain").string(),
                                     "--work-tree=" + folder.string()};
        all.insert(all.end(), more.begin(), more.end());
        const auto outcome = platform::run_program({.arguments = all, .folder = folder}, {},
                                                   {.timeout = std::chrono::hours{1}, .output = 1 << 30});
        if (outcome.status != 0) std::cerr << outcome.errors;
    };

    fs::create_directories(folder);
    measure("making the files", [&] { make_files(folder, files, megabytes * 1'000'000); });
    git({"init", "-q"});
    const double add = measure("git add", [&] { git({"add", "-A", "."}); });
    git({"status", "--porcelain"});
    const double status = measure("git status", [&] { git({"status", "--porcelain"}); });
    fs::remove_all(home / "plain");

    std::string id;
    const auto create = [&] { id = restore_points::create_restore_point(profile, folder, "Before"); };
    const double first = measure("first restore point", create);
    const double during_maintenance = measure("the next, beside maintenance", create);
    measure("maintenance", [] { restore_points::finish_maintenance(); });
    const double next = measure("the next without changes", create);
    measure("six at once", [&] {
        std::vector<std::jthread> runs;
        for (int i = 0; i < 6; ++i) {
            runs.emplace_back([&] { restore_points::create_restore_point(profile, folder, "Before"); });
        }
    });
    measure("listing no changes", [&] { restore_points::list_restore_point_changes(profile, folder, id); });
    measure("work copy", [&] { restore_points::create_run_work_copy(profile, folder, id, home / "copy"); });
    fs::remove_all(folder / "1");
    measure("putting a thousand files back",
            [&] { restore_points::restore_folder_to_restore_point(profile, folder, id); });

    std::cout << "first / git add: " << first / add << " (at most 1.5)\n"
              << "next / git status: " << next / status << " (at most 4), beside maintenance "
              << during_maintenance / status << '\n';
    restore_points::finish_maintenance();
    fs::remove_all(home);
}
