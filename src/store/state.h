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

    // All of them or none: gives the keys whose values were refused. Drafts that `values`, an object of
    // texts, does not have are dropped.
    std::vector<std::string> restore(const Json& values);

  private:
    void save_locked(const std::string& key, const std::string& value);

    std::mutex mutex_;
    Connection db_;
};

}  // namespace store
