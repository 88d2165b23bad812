#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/workspace.h"

// A chat can go on in one session of its agent program (sessions.h) instead of being told to a new one every
// time.
namespace providers {

struct Session {
    bool is_kept = false;   // the next turn may resume it
    std::string id;         // what the program calls it; empty: it chooses
    Json resumed;           // the stored record of the session that goes on; null for a new one
    std::string signature;  // of everything that must stay the same for it to go on
    Json sent_lines;        // fingerprints of the context that it knows
    std::string links_hash;
    Json totals;  // what the program has counted in it so far, where it counts a session as a whole

    bool resumes() const { return !resumed.is_null(); }
};

// Settles whether the task goes on in a session. Whatever is doubtful makes a new one.
Session choose_session(store::Workspace& workspace, const std::filesystem::path& profile_folder,
                       const Json& task, const Json& account, const std::filesystem::path& folder);

// What the next turn needs, for the task's `cliSession`.
Json describe_session(const Session& session, std::int64_t context_tokens);

// Fingerprints of a text's lines, and the list of all that were sent with the new ones, the latest 8,000.
std::vector<std::string> fingerprint_lines(std::string_view text);
Json add_sent_lines(const Json& sent, const std::vector<std::string>& added);

// The message for a session that goes on, with those lines of the context that it has not been told.
struct Reminder {
    Json messages;
    std::vector<std::string> lines;  // their fingerprints
};
Reminder remind(std::string_view context, const Json& message, const Json& sent);

// A system prompt in two: what stays the same in a conversation, and what follows from the project's context
// or the earlier messages on.
std::pair<std::string, std::string> split_prompt(std::string_view prompt, std::string_view project_context);

}  // namespace providers
