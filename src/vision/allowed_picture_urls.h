#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "store/workspace.h"

// Addresses of pictures that the app may download at an agent's request. The server learns the whole address,
// and an email or web page could talk an agent into putting secrets into it. So only addresses are allowed
// that the user wrote in the chat or the photo search returned in the same run. Addresses in pages and emails
// don't count: with a picture for each letter of the alphabet, they could have a secret spelled out.
namespace vision {

// Records the results of the photo search in the run's folder.
void log_found_photos(const std::filesystem::path& folder, const Json& photos);
bool is_found_photos(const Json& request);

class AllowedPictureUrls {
  public:
    AllowedPictureUrls(store::Workspace& workspace, const Json& task, const std::vector<Json>& requests);
    bool contains(std::string_view url) const;

  private:
    std::set<std::string> urls_;
};

// Returns the web addresses in a text. One that is followed by punctuation is returned with and without it.
std::vector<std::string> find_urls(std::string_view text);

}  // namespace vision
