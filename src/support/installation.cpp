#include "support/installation.h"

#include <fcntl.h>
#include <unistd.h>

#include "archives/archives.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/child.h"
#include "platform/folders.h"

namespace support {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr const char* not_installed = "The update could not be installed";
constexpr const char* marker_file = "updates-itself";
// File with the previous version, and "started" once the new one has begun its first start.
constexpr const char* first_start = "first-start";
constexpr const char* program_name = "tavrel";
constexpr std::uint64_t max_unpacked_bytes = std::uint64_t{4} << 30;
constexpr std::size_t max_marker_bytes = 1000;

bool is_inner_path(const fs::path& name) {
    return !name.empty() && name.is_relative() && name == name.lexically_normal() && *name.begin() != "..";
}

void unpack(int package, const fs::path& folder, const std::stop_token& stop) {
    const archives::Functions& zip = archives::module();
    std::uint64_t remaining_bytes = max_unpacked_bytes;
    const auto members = zip.list(package);
    for (std::size_t i = 0; i < members.size(); ++i) {
        const fs::path name = members[i].name;
        if (members[i].name.ends_with('/')) continue;
        if (!is_inner_path(name)) throw Failure{not_installed};
        fs::create_directories((folder / name).parent_path());
        const base::Descriptor file{
            ::open((folder / name).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, 0755)};
        if (file.get() < 0) throw Failure{not_installed};
        const std::uint64_t written = zip.unpack(package, i, file.get(), remaining_bytes, stop);
        if (written > remaining_bytes) throw Failure{not_installed};
        remaining_bytes -= written;
        if (::fsync(file.get()) != 0) throw Failure{not_installed};
    }
}

// Fails if the version doesn't find everything that it needs on this system.
void test_version(const fs::path& folder, const std::string& version) {
    const auto outcome =
        platform::run_program({.arguments = {folder / program_name, "--trial-start"}}, {}, {.timeout = 30s});
    if (outcome.status != 0 || base::trim(outcome.output) != version) throw Failure{not_installed};
}

}  // namespace

std::optional<Installation> Installation::of(const fs::path& program) {
    const fs::path version = program.parent_path();
    const fs::path folder = version.parent_path().parent_path();
    std::error_code error;
    if (version.parent_path().filename() != "versions" || !fs::is_regular_file(folder / marker_file, error) ||
        ::access(folder.c_str(), W_OK) != 0)
        return std::nullopt;
    return Installation{folder, version.filename()};
}

void Installation::install(int package, const std::string& version, const std::stop_token& stop) const {
    const fs::path unfinished = folder_ / "versions" / (version + ".part");
    const fs::path installed = folder_ / "versions" / version;
    base::remove_recursively(unfinished);
    unpack(package, unfinished, stop);
    test_version(unfinished, version);
    base::remove_recursively(installed);
    fs::rename(unfinished, installed);
    base::write_file(folder_ / first_start, version_);
    make_current(version);
}

std::optional<fs::path> Installation::apply_fallback() const {
    const fs::path marker = folder_ / first_start;
    std::error_code error;
    if (!fs::exists(marker, error)) return std::nullopt;
    const std::string content = base::read_file(marker, max_marker_bytes);
    const auto lines = base::lines(content);
    const std::string earlier{lines.empty() ? "" : lines[0]};
    if (earlier.empty() || earlier == version_) {
        fs::remove(marker, error);
        return std::nullopt;
    }
    if (lines.size() == 1) {
        base::write_file(marker, earlier + "\nstarted");
        return std::nullopt;
    }
    if (!fs::exists(folder_ / "versions" / earlier / program_name, error)) return std::nullopt;
    make_current(earlier);
    fs::remove(marker, error);
    return current_program();
}

void Installation::confirm_start() const {
    std::error_code error;
    const fs::path marker = folder_ / first_start;
    if (!fs::exists(marker, error)) return;
    const std::string content = base::read_file(marker, max_marker_bytes);
    fs::remove(marker, error);
    remove_other_versions(content.substr(0, content.find('\n')));
}

fs::path Installation::current_program() const {
    return folder_ / "current" / program_name;
}

void Installation::make_current(const std::string& version) const {
    const fs::path link = folder_ / "current.new";
    std::error_code ignored;
    fs::remove(link, ignored);
    fs::create_directory_symlink(fs::path{"versions"} / version, link);
    fs::rename(link, folder_ / "current");
}

void Installation::remove_other_versions(const std::string& excluded) const {
    for (const fs::path& version : base::entries_of(folder_ / "versions"))
        if (version.filename() != excluded && version.filename() != version_)
            base::remove_recursively(version);
}

fs::path program_to_restart() {
    const auto installation = Installation::of(platform::executable_path());
    return installation ? installation->current_program() : platform::executable_path();
}

std::optional<fs::path> fallback_version() {
    const auto installation = Installation::of(platform::executable_path());
    return installation ? installation->apply_fallback() : std::nullopt;
}

}  // namespace support
