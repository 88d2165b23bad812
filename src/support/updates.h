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

// Where new versions are announced, and whose signature they carry.
struct UpdateSource {
    std::string feed;    // an https address
    std::string key;     // minisign's, as Base64 text
    std::string system;  // "debian12-x86_64"
};

class Updates;
Updates updates_of_this_program();

class Updates {
  public:
    // Without a source or an installation that can replace itself, updates are not available.
    Updates(std::optional<UpdateSource> source, std::optional<Installation> installation);

    // Null, or what the page shows of a newer version: {version, notes, notesByLanguage}.
    Json check(const std::stop_token& stop = {});

    // Fetches what the last check found, looking anew when it found nothing. `prepare` is called once the
    // package is there and right; nothing is installed when it fails. The app then starts anew.
    void install(const std::filesystem::path& folder, const std::function<void()>& prepare,
                 const std::stop_token& stop = {});

    // The first start of a version has come as far as its page: the one before is not needed any more.
    void note_page_is_there();

  private:
    struct Update {
        std::string version;
        std::string address;
        std::string signature;
        Json shown;
    };
    const UpdateSource& source() const;
    std::optional<Update> look(const std::stop_token& stop) const;
    Update wanted(const std::stop_token& stop);
    base::Descriptor fetch(const Update& update, const std::filesystem::path& folder,
                           const std::stop_token& stop) const;

    const std::optional<UpdateSource> source_;
    const std::optional<Installation> installation_;
    std::once_flag page_is_there_;
    std::mutex mutex_;
    std::optional<Update> found_ GUARDED_BY(mutex_);
};

}  // namespace support
