#pragma once

#include <filesystem>
#include <map>
#include <mutex>
#include <string>

#include "store/connection.h"

namespace store {

// The front end's own state on this machine: language, look, drafts, remembered selections. A small database
// beside the workspace, which opens also when the workspace does not.
class LocalState {
  public:
    explicit LocalState(const std::filesystem::path& file);

    std::map<std::string, std::string> load();
    void save(const std::string& key, const std::string& value);

    // All of them or none. Drafts that `values` does not have are dropped.
    void restore(const std::map<std::string, std::string>& values);

  private:
    void save_locked(const std::string& key, const std::string& value);

    std::mutex mutex_;
    Connection db_;
};

}  // namespace store
