#pragma once

#include <filesystem>
#include <map>
#include <mutex>
#include <string>

#include "store/connection.h"

namespace store {

// The front end's local state: language, theme, drafts, remembered selections. Stored in a small database
// beside the workspace, so that it is available even if the workspace can't be opened.
class LocalState {
  public:
    explicit LocalState(const std::filesystem::path& file);

    std::map<std::string, std::string> load();
    void save(const std::string& key, const std::string& value);

    // Restores all values or none. Returns the keys of rejected values. Deletes drafts that are missing in
    // `values`, an object of strings.
    std::vector<std::string> restore(const Json& values);

  private:
    void save_locked(const std::string& key, const std::string& value);

    std::mutex mutex_;
    Connection db_;
};

}  // namespace store
