#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// Files of chats, work copies, media and the browsers of agents lie beside the workspace, each under its
// record's id. Whoever goes back to a copy of the workspace needs those that it knows.
namespace health {

inline constexpr const char* folders_of_records[] = {
    "attachments/conversations", "attachments/imported", "sandboxes",
    "promotion-media/assets",    "browser-pane/browser", "browser"};
std::string record_of_folder(const std::filesystem::path& folder);

// What an archive needs is noted beside it, under its name with this ending: no start unpacks it.
inline constexpr const char* note_of_files = ".files";
void note_files(const std::filesystem::path& profile, store::Connection& workspace,
                const std::filesystem::path& archive);

// What the copies of a profile know. Each is opened once, when somebody first asks.
class Copies {
  public:
    explicit Copies(std::filesystem::path profile);
    ~Copies();
    Copies(const Copies&) = delete;
    bool may_know(std::string_view record);  // a chat, run, picture or agent

  private:
    struct Copy;
    void open();
    std::filesystem::path profile_;
    std::vector<Copy> copies_;
    bool is_open_ = false;
    bool lacks_some_ = false;  // those that cannot tell may know it
};

}  // namespace health
