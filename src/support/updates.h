#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "base/files.h"
#include "base/guarded.h"
#include "base/json.h"
#include "support/installation.h"

namespace support {

// Address at which new versions are announced, and the key that signs them.
struct UpdateSource {
    std::string feed;    // an https address
    std::string key;     // minisign's public key, as Base64 text
    std::string system;  // "debian12-x86_64"
};

class Updates;
Updates app_updates();

class Updates {
  public:
    // Without a source or an installation that can replace itself, updates are not available.
    Updates(std::optional<UpdateSource> source, std::optional<Installation> installation);

    // Returns null, or a newer version for the page: {version, notes, notesByLanguage}.
    Json check(const std::stop_token& stop = {});

    // Installs the update that the last check found, and checks again if it found none. `prepare` is called
    // once the package is downloaded and verified; if it fails, nothing is installed. Restart the app
    // afterwards.
    void install(const std::filesystem::path& folder, const std::function<void()>& prepare,
                 const std::stop_token& stop = {});

    // Call it when the app shows its page. After the first start of a new version, this ends the fallback to
    // the previous one and deletes older versions.
    void confirm_start();

  private:
    struct Update {
        std::string version;
        std::string url;
        std::string signature;
        Json description;
    };
    const UpdateSource& source() const;
    std::optional<Update> fetch_latest(const std::stop_token& stop) const;
    Update require_update(const std::stop_token& stop);
    base::Descriptor download(const Update& update, const std::filesystem::path& folder,
                              const std::stop_token& stop) const;

    const std::optional<UpdateSource> source_;
    const std::optional<Installation> installation_;
    std::once_flag start_confirmed_;
    std::mutex mutex_;
    std::optional<Update> available_ GUARDED_BY(mutex_);
};

}  // namespace support
