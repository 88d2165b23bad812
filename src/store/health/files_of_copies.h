#pragma once

#include <filesystem>
#include <stop_token>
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

// What an archive needs is noted beside it, under its name with this ending: no start unpacks it. So is
// whether all its records open.
inline constexpr const char* note_of_files = ".files";
void note_files(const std::filesystem::path& profile, store::Connection& workspace,
                const std::filesystem::path& archive, const std::stop_token& stop);

// Those of these copies that may go when only the first `kept` are to stay. A record that broke on the disk
// is broken in every copy since: so the newest one in which all records open stays, too.
std::vector<std::filesystem::path> not_needed(const std::vector<std::filesystem::path>& newest_first,
                                              std::size_t kept, const std::stop_token& stop = {});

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
