#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "store/workspace.h"

// Whoever fetches a picture tells its server the whole address, and a letter or page can talk an agent into
// an address that holds what it knows. So the app fetches at an agent's word only what the person wrote in
// the chat, and what the photo search gave in the same run. Pages and letters don't count: with a picture for
// each letter of the alphabet they could have a secret spelled out.
namespace vision {

// The photo search notes in the run's folder what it gave.
void note_found_photos(const std::filesystem::path& folder, const Json& photos);
bool is_found_photos(const Json& request);

class NamedPictures {
  public:
    NamedPictures(store::Workspace& workspace, const Json& task, const std::vector<Json>& requests);
    bool has(std::string_view address) const;

  private:
    std::set<std::string> addresses_;
};

// The web addresses in a text, each as it may have been meant where punctuation follows it.
std::vector<std::string> addresses_in(std::string_view text);

}  // namespace vision
