#pragma once

#include <functional>
#include <optional>

#include "store/workspace.h"

namespace store {

struct MergeCounts {
    std::uint64_t updated = 0;
    std::uint64_t conflicts = 0;
};

// Replaces the text of a stored message if the imported one continues it. Otherwise the stored text stays.
// Returns whether it changed.
bool merge_message(Connection& db, std::string_view conversation, const Json& message, MergeCounts& counts);

// A conversation whose messages are already written, with the data for the last step of the import.
struct PreparedConversation {
    std::string id;
    std::string account;
    std::string provider;
    std::string header;                  // sealed
    std::optional<std::string> project;  // overrides the project of the import
    std::string shown_title;             // only if it came without a title
    bool is_new = true;
    std::uint64_t new_messages = 0;
    std::vector<Json> differing;  // stored in the workspace with another text
};

struct Preparation {
    struct Range {
        std::int64_t first;
        std::int64_t last;
    };
    std::vector<PreparedConversation> conversations;
    std::vector<Range> message_rows;
    MergeCounts counts;  // for duplicate messages
};

// `check_canceled` throws if the import was canceled.
Preparation prepare_import(Workspace& workspace, std::string_view job,
                           const std::function<void()>& check_canceled);

}  // namespace store
