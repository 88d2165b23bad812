#include "media/components.h"

#include <algorithm>
#include <cstdio>
#include <fcntl.h>

#include "archives/archives.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/json.h"
#include "ciphers/ciphers.h"
#include "net/http.h"
#include "platform/file_lock.h"

namespace media {

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::seconds download_timeout{600};
constexpr int max_redirects = 5;  // release hosts redirect to their download servers
constexpr std::uint64_t max_file_bytes = 160 << 20;
constexpr std::uint64_t max_release_bytes = 600 << 20;  // unpacked
constexpr std::size_t max_members = 1500;
constexpr const char* use_lock = "use.lock";
constexpr std::string_view download_prefix = "download-";
constexpr std::string_view previous_prefix = "previous-";

bool is_digest(std::string_view text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

bool is_pinned(const Component& component) {
    return is_digest(component.sha256) && !component.files.empty() &&
           std::ranges::all_of(component.files, is_digest, &Component::File::sha256);
}

std::string digest_of(int file) {
    return base::or_fail("Cannot verify media engine", [&] { return ciphers::module().sha256(file); });
}

fs::path verify(const fs::path& folder, const Component& component) {
    for (const auto& [name, sha256] : component.files) {
        const fs::path path = folder / name;
        std::error_code error;
        if (!fs::is_regular_file(path, error)) throw Failure{"Media engine file is missing"};
        const base::Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC)};
        if (!base::is_inside(path, folder) || digest_of(file.get()) != sha256)
            throw Failure{"Media engine verification failed; repair its installation"};
    }
    return folder / component.files.front().path;
}

// Cleans up after an installation that was killed. Requires both locks that install() takes.
void recover_interrupted_installation(const fs::path& folder) {
    for (const fs::path& entry : base::entries_of(folder.parent_path())) {
        const std::string name = entry.filename();
        const bool is_previous = name.starts_with(previous_prefix);
        // Restores the previous installation unless a new one is in place, which rename() doesn't replace.
        if (is_previous) std::rename((entry / folder.filename()).c_str(), folder.c_str());
        if (is_previous || name.starts_with(download_prefix) || name.ends_with(base::removed_extension))
            base::remove_recursively(entry);
    }
}

void download(const Component& component, int archive, const std::stop_token& stop) {
    const auto save = [&](std::string_view piece) {
        base::or_fail("Cannot save media download", [&] { base::write_all(archive, piece); });
        return true;
    };
    try {
        const net::Response response = net::send({.url = component.url,
                                                  .timeout = download_timeout,
                                                  .max_bytes = component.size,
                                                  .redirects = max_redirects,
                                                  .stop = stop,
                                                  .on_data = save});
        if (!response.is_success()) throw Failure{"Media download failed"};
    } catch (const net::HttpFailure& failure) {
        if (failure.reason == net::HttpFailure::too_large)
            throw Failure{"Media archive size does not match this release"};
        throw Failure{failure.response_started ? "Media download interrupted" : "Media download unavailable"};
    }
    if (digest_of(archive) != component.sha256) throw Failure{"Media download failed integrity verification"};
}

void unpack(int archive, const Component& component, const fs::path& folder, const std::stop_token& stop) {
    base::or_fail("Cannot unpack media engine", [&] { base::make_private_folder(folder); });
    const archives::Functions& zip = archives::module();
    const auto members = base::or_fail("Media archive invalid", [&] { return zip.list(archive); });
    if (members.size() > max_members) throw Failure{"Media archive has too many entries"};
    std::uint64_t unpacked = 0;
    for (const Component::File& file : component.files) {
        const auto member = std::ranges::find(members, file.path, &archives::MemberInfo::name);
        if (member == members.end()) throw Failure{"Media archive invalid"};
        unpacked += std::min(member->size, max_release_bytes + 1);
        if (member->size > max_file_bytes || unpacked > max_release_bytes)
            throw Failure{"Media archive exceeds its extraction limit"};
        const fs::path path = folder / file.path;
        base::or_fail("Cannot create media directory",
                      [&] { base::make_private_folder(path.parent_path()); });
        const std::uint64_t size = base::or_fail("Cannot unpack media file", [&] {
            const base::Descriptor to{::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0700)};
            return zip.unpack(archive, static_cast<std::size_t>(member - members.begin()), to.get(),
                              member->size, stop);
        });
        if (size != member->size) throw Failure{"Media archive is truncated"};
    }
}

// Saves which files were installed, and from where.
void write_receipt(const Component& component, const fs::path& folder) {
    Json files = Json::array();
    for (const auto& [path, sha256] : component.files)
        files.push_back({{"path", path}, {"sha256", sha256}});
    const Json receipt{
        {"archiveSha256", component.sha256}, {"files", std::move(files)}, {"source", component.url}};
    base::or_fail("Cannot save media receipt",
                  [&] { base::write_file(folder / "receipt.json", base::serialize_json(receipt)); });
}

// Replaces the installation. Deletes the old one only when the new one is in its place.
void replace_installation(const fs::path& unpacked, const fs::path& folder) {
    std::string backup_folder = folder.parent_path() / (std::string{previous_prefix} + "XXXXXX");
    if (!::mkdtemp(backup_folder.data())) throw Failure{"Cannot prepare media repair"};
    const fs::path previous = fs::path{backup_folder} / folder.filename();
    std::error_code error;
    const bool had_previous = fs::exists(fs::symlink_status(folder, error));
    if (had_previous && std::rename(folder.c_str(), previous.c_str()) != 0) {
        base::remove_recursively(backup_folder);
        throw Failure{"Finish running media jobs before repairing the video engine"};
    }
    if (std::rename(unpacked.c_str(), folder.c_str()) != 0) {
        if (had_previous && std::rename(previous.c_str(), folder.c_str()) != 0)
            throw Failure{"Media repair failed. Previous installation is preserved at " + backup_folder};
        base::remove_recursively(backup_folder);
        throw Failure{"Cannot finish media installation"};
    }
    base::remove_recursively(backup_folder);
}

}  // namespace

fs::path find_installed(const fs::path& profile, const Component& component) {
    const fs::path folder = profile / component.folder;
    std::error_code error;
    if (!is_pinned(component) || !fs::exists(folder, error))
        throw Failure{"Download the optional video engine in Promotion first"};
    return verify(folder, component);
}

platform::FileLock lock_installed(const fs::path& profile, const Component& component) {
    const fs::path lock_file = (profile / component.folder).parent_path() / use_lock;
    auto lock = base::or_fail("Media engine unavailable", [&] {
        return platform::FileLock::try_acquire(lock_file, platform::FileLock::shared);
    });
    if (!lock) throw Failure{"Media engine needs repair"};
    return std::move(*lock);
}

fs::path install(const fs::path& profile, const Component& component, const std::stop_token& stop) {
    if (!is_pinned(component)) throw Failure{"Media download unavailable"};
    const fs::path folder = profile / component.folder;
    const fs::path parent_folder = folder.parent_path();
    const auto install_lock = base::or_fail("Cannot prepare media engine", [&] {
        base::make_private_folder(parent_folder);
        return platform::FileLock::acquire(parent_folder / "install.lock");
    });
    const auto find_valid_program = [&]() -> std::optional<fs::path> {
        try {
            return find_installed(profile, component);
        } catch (const Failure&) {
            return std::nullopt;  // missing or damaged: download it again
        }
    };
    if (const auto program = find_valid_program()) return *program;
    const auto exclusive_lock = base::or_fail("Cannot prepare media engine", [&] {
        return platform::FileLock::try_acquire(parent_folder / use_lock);
    });
    if (!exclusive_lock) throw Failure{"Finish running media jobs before repairing the video engine"};
    recover_interrupted_installation(folder);
    if (const auto program = find_valid_program()) return *program;

    struct Staging {
        fs::path path;
        ~Staging() { base::remove_recursively(path); }
    } const staging{parent_folder / (std::string{download_prefix} + base::new_uuid())};
    const fs::path unpacked = staging.path / "unpacked";
    base::or_fail("Cannot prepare media download", [&] { base::make_private_folder(staging.path); });
    const base::Descriptor archive{
        ::open((staging.path / "archive.zip").c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600)};
    if (!archive) throw Failure{"Cannot save media download"};
    download(component, archive.get(), stop);
    unpack(archive.get(), component, unpacked, stop);
    verify(unpacked, component);

    write_receipt(component, unpacked);
    replace_installation(unpacked, folder);
    return folder / component.files.front().path;
}

}  // namespace media
