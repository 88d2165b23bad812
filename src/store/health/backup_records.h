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
std::string record_id_of_folder(const std::filesystem::path& folder);

// Extension of the file beside an archive that lists the records whose files the archive needs, so that no
// start has to unpack it. The file also tells whether all records can be opened.
inline constexpr const char* record_list_extension = ".files";
void write_record_list(const std::filesystem::path& profile, store::Connection& workspace,
                       const std::filesystem::path& archive, const std::stop_token& stop);

// Returns the backups that can be deleted if only the first `kept` are to stay. Also keeps the newest one in
// which all records can be opened: a record damaged on the disk is damaged in every backup since.
std::vector<std::filesystem::path> removable_backups(const std::vector<std::filesystem::path>& newest_first,
                                                     std::size_t kept, const std::stop_token& stop = {});

// Tells which records the backups of a profile contain. Opens each backup once, at the first question.
class BackupRecords {
  public:
    explicit BackupRecords(std::filesystem::path profile);
    ~BackupRecords();
    BackupRecords(const BackupRecords&) = delete;
    bool may_contain(std::string_view record);  // id of a chat, run, picture or agent

  private:
    struct Copy;
    void open();
    std::filesystem::path profile_;
    std::vector<Copy> copies_;
    bool is_open_ = false;
    bool is_incomplete_ = false;  // an unreadable backup may contain any record
};

}  // namespace health
