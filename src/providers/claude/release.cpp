// Release of Claude Code that is downloaded if no recent one is installed. It is run only if its
// checksum matches.
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "ciphers/ciphers.h"
#include "net/hosts.h"
#include "net/http.h"
#include "platform/file_lock.h"
#include "providers/claude/claude.h"

namespace providers {

#ifdef __aarch64__
constexpr std::string_view claude_release_digest = TAVREL_CLAUDE_ARM64;
#else
constexpr std::string_view claude_release_digest = TAVREL_CLAUDE_X64;
#endif

namespace {

using Path = std::filesystem::path;

constexpr std::uint64_t max_release_bytes = 360 << 20;
constexpr const char* not_written = "Cannot write the Claude renewal tool";
constexpr const char* wrong_checksum = "The official Claude renewal tool failed checksum verification";
constexpr const char* not_available = "The official Claude renewal download was unavailable";

#ifdef __aarch64__
constexpr const char* kind = "linux-arm64";
#else
constexpr const char* kind = "linux-x64";
#endif

constexpr const char* program_name = "claude";

bool has_digest(const Path& file, std::string_view sha256) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(file, error) ||
        std::filesystem::file_size(file, error) > max_release_bytes)
        return false;
    const base::Descriptor opened{::open(file.c_str(), O_RDONLY | O_CLOEXEC)};
    try {
        return opened && ciphers::module().sha256(opened.get()) == sha256;
    } catch (const Failure&) {
        return false;
    }
}

// Whether the file is at most a week old. Keeps a download with a wrong checksum, a third of a gigabyte, from
// being repeated every hour.
bool is_recent(const Path& file) {
    std::error_code error;
    const auto time = std::filesystem::last_write_time(file, error);
    return !error && std::filesystem::file_time_type::clock::now() - time < std::chrono::days{7};
}

void clear_file(int file) {
    if (::ftruncate(file, 0) != 0 || ::lseek(file, 0, SEEK_SET) != 0) throw Failure{not_written};
}

// Whether the server can continue the download after the first `received` bytes. Some servers always begin
// anew.
bool can_resume_download(const std::string& url, std::uint64_t received, const std::stop_token& stop) {
    const int status = net::send({.url = url,
                                  .headers = {{"Range", fmt::format("bytes={0}-{0}", received)}},
                                  .stop = stop,
                                  .on_data = [](std::string_view) { return false; }})
                           .status;
    constexpr int partial_content = 206, complete_content = 200, range_not_satisfiable = 416;
    if (status != partial_content && status != complete_content && status != range_not_satisfiable)
        throw Failure{not_available};
    return status == partial_content;
}

void download(const std::string& url, int file, const std::stop_token& stop) {
    auto received = static_cast<std::uint64_t>(::lseek(file, 0, SEEK_END));
    if (received && !can_resume_download(url, received, stop)) {
        clear_file(file);
        received = 0;
    }
    const auto save = [&](std::string_view piece) {
        try {
            base::write_all(file, piece);
        } catch (const std::exception&) {
            clear_file(file);  // frees the space on a full disk
            throw Failure{not_written};
        }
        return true;
    };
    net::Request request{.url = url,
                         .timeout = std::chrono::minutes{30},
                         .idle_timeout = std::chrono::seconds{30},
                         .max_bytes = max_release_bytes - received,
                         .stop = stop,
                         .on_data = save};
    if (received) request.headers = {{"Range", fmt::format("bytes={}-", received)}};
    if (!net::send(request).is_success()) throw Failure{not_available};
}

// Downloads the release into the file. After an interruption the file keeps what was received, because a slow
// connection may need many attempts.
void download_release(const Path& path, const std::stop_token& stop) {
    const base::Descriptor file{::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0700)};
    if (!file) throw Failure{"Cannot stage the Claude renewal tool"};
    try {
        download(fmt::format("{}/claude-code-releases/{}/{}/claude", net::service_origin("claude-releases"),
                             claude_release_version, kind),
                 file.get(), stop);
    } catch (const net::HttpFailure& failure) {
        if (failure.reason == net::HttpFailure::too_large) {
            clear_file(file.get());
            throw Failure{"The Claude renewal download exceeded its size limit"};
        }
        throw Failure{failure.response_started
                          ? "The Claude renewal download was interrupted"
                          : "Cannot download the official Claude renewal tool; retry when online"};
    }
}

}  // namespace

Path claude_release_folder(const Path& profile_folder) {
    return profile_folder / "tools" / ("claude-auth-" + std::string{claude_release_version});
}

std::optional<Path> find_claude_release(const Path& profile_folder, const std::optional<Path>& installed,
                                        std::string_view sha256) {
    if (installed && has_digest(*installed, sha256)) return installed;
    Path fetched = claude_release_folder(profile_folder) / program_name;
    return has_digest(fetched, sha256) ? std::optional{std::move(fetched)} : std::nullopt;
}

void fetch_claude_release(const Path& profile_folder, const std::stop_token& stop, std::string_view sha256) {
    const Path folder = claude_release_folder(profile_folder);
    const auto lock = base::or_fail("Cannot prepare the Claude renewal tool", [&] {
        base::make_private_folder(folder);
        return platform::FileLock::acquire(folder / "download.lock", stop);
    });
    if (!lock || find_claude_release(profile_folder, {}, sha256)) return;

    const Path rejection_marker = folder / "refused";
    if (is_recent(rejection_marker)) throw Failure{wrong_checksum};
    const Path unfinished = folder / "claude.part";
    if (!has_digest(unfinished, sha256))
        download_release(unfinished, stop);  // otherwise only the last steps remain
    if (!has_digest(unfinished, sha256)) {
        base::remove_recursively(unfinished);
        base::write_file(rejection_marker, "");
        throw Failure{wrong_checksum};
    }
    base::or_fail("Cannot finish saving the Claude renewal tool", [&] { base::sync_file(unfinished); });
    base::or_fail("Cannot finish installing the Claude renewal tool",
                  [&] { std::filesystem::rename(unfinished, folder / program_name); });
}

}  // namespace providers
