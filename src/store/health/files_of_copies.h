#pragma once

#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// Tells which files beside the workspace its backups still need. Files of chats, work copies, media and the
// agents' browsers are stored under the id of their record, and restoring a backup needs those of its
// records.
namespace health {

inline constexpr const char* folders_of_records[] = {
    "attachments/conversations", "attachments/imported", "sandboxes",
    "promotion-media/assets",    "browser-pane/browser", "browser"};
std::string record_of_folder(const std::filesystem::path& folder);

// Suffix of the note beside an archive that lists the records whose files it needs, so that no start has to
// unpack the archive. It also tells whether all records can be opened.
inline constexpr const char* note_of_files = ".files";
void note_files(const std::filesystem::path& profile, store::Connection& workspace,
                const std::filesystem::path& archive, const std::stop_token& stop);

// Returns the backups that can be deleted if only the first `kept` are to stay. Also keeps the newest one in
// which all records can be opened: a record damaged on the disk is damaged in every backup since.
std::vector<std::filesystem::path> not_needed(const std::vector<std::filesystem::path>& newest_first,
                                              std::size_t kept, const std::stop_token& stop = {});

// Tells which records the backups of a profile contain. Opens each backup once, at the first question.
class Copies {
  public:
    explicit Copies(std::filesystem::path profile);
    ~Copies();
    Copies(const Copies&) = delete;
    bool may_know(std::string_view record);  // id of a chat, run, picture or agent

  private:
    struct Copy;
    void open();
    std::filesystem::path profile_;
    std::vector<Copy> copies_;
    bool is_open_ = false;
    bool lacks_some_ = false;  // an unreadable backup may contain any record
};

}  // namespace health
