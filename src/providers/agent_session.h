#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/workspace.h"

// A chat can continue in one session of its agent program (sessions.h), instead of being sent to a new
// session with each message.
namespace providers {

struct Session {
    bool is_persistent = false;  // the next turn may resume it
    std::string id;              // empty if the program chooses it
    Json resumed;                // stored record of the resumed session; null for a new one
    std::string signature;       // hash of all settings that must be unchanged to resume it
    Json sent_lines;             // fingerprints of the context that it has received
    std::string links_hash;
    Json totals;  // token counts of the session so far, for programs that report only these

    bool resumes() const { return !resumed.is_null(); }
};

// Decides whether the task resumes a session. In case of doubt, it gets a new one.
Session choose_session(store::Workspace& workspace, const std::filesystem::path& profile_folder,
                       const Json& task, const Json& account, const std::filesystem::path& folder);

// Returns the data that the next turn needs to resume the session, for the task's `cliSession`.
Json describe_session(const Session& session, std::int64_t context_tokens);

// Return the fingerprints of a text's lines, and the list of all sent ones including `added`, limited to the
// latest 8,000.
std::vector<std::string> fingerprint_lines(std::string_view text);
Json add_sent_lines(const Json& sent, const std::vector<std::string>& added);

// Message for a resumed session, with those lines of the context that the session has not received yet.
struct ContextUpdate {
    Json messages;
    std::vector<std::string> lines;  // fingerprints of these lines
};
ContextUpdate build_context_update(std::string_view context, const Json& message, const Json& sent);

// Splits a system prompt into the part that stays the same throughout a conversation, and the rest, which
// begins with the project's context or the earlier messages.
std::pair<std::string, std::string> split_prompt(std::string_view prompt, std::string_view project_context);

}  // namespace providers
