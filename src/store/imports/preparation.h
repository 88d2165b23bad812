#pragma once

#include <functional>
#include <optional>

#include "store/workspace.h"

namespace store {

struct MergeCounts {
    std::uint64_t updated = 0;
    std::uint64_t conflicts = 0;
};

// A message that is stored already gets the imported text when that goes on where its own ends; else it stays
// as it is. True when it changed.
bool merge_message(Connection& db, std::string_view conversation, const Json& message, MergeCounts& counts);

// What the last step of an import has to know of a conversation whose messages are written.
struct ReadyConversation {
    std::string id;
    std::string account;
    std::string provider;
    std::string header;                  // sealed
    std::optional<std::string> project;  // its own goes before that of the import
    std::string shown_title;             // for one that came without a title
    bool is_new = true;
    std::uint64_t new_messages = 0;
    std::vector<Json> differing;  // messages that the workspace has with another text
};

struct Preparation {
    struct Range {
        std::int64_t first;
        std::int64_t last;
    };
    std::vector<ReadyConversation> conversations;
    std::vector<Range> message_rows;
    MergeCounts counts;  // of messages that came twice
};

// `check_wish` throws when the import is not wanted any more.
Preparation prepare_import(Workspace& workspace, std::string_view job,
                           const std::function<void()>& check_wish);

}  // namespace store
