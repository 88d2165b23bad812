#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "store/connection.h"

// An account is a record of the table `accounts`: one way to reach an AI provider. Its observation is a
// settings row with what its program last reported: identity, plan, limits and models.
namespace accounts {

// Members that determine what an account connects to and how. If one of them changes, approvals and check
// results for the account are no longer valid.
inline constexpr const char* connection_members[] = {"method",   "profile",    "executable", "endpoint",
                                                     "provider", "execution",  "acpAgent",   "command",
                                                     "args",     "homeAccount"};

// Returns the connection members that select the program and its sign-in: {method, profile, executable}.
// Observations, limits and reviewed data contain a copy and are valid while it is unchanged.
Json configuration_of(const Json& account);

// Returns a hash that is equal for two versions of an account exactly if they connect the same way.
// Observations with another fingerprint are outdated.
std::string connection_fingerprint(const Json& account);

// Returns a hash that identifies who is signed in, or which key is used. Null if unknown.
Json identity_group(std::string_view kind, const Json& values);
Json claude_identity_group(const Json& status);  // from Claude Code's sign-in status
Json api_key_identity_group(std::string_view service, const std::optional<std::string>& key);

// Failure kind: the owner of the account has to sign in again, whatever the message says.
inline constexpr const char* signed_out = "signin";
// Failure kind: the program that could answer has to be downloaded first.
inline constexpr const char* lacks_program = "program";

std::string observation_id(const Json& account);  // id of the settings row
std::string limit_id(const Json& account);        // id of the row with the limits that a run reported

// Returns the observation, null if the account connects differently since it was made.
const Json& observation_if_current(const Json& observation, const Json& account);

// Returns `plan`, `identityGroup` and `observedAt` of the current observation, null if nothing was reported.
Json read_account_observation(store::Connection& db, const Json& account);

// Deletes the observation. Call when the sign-in or key has changed or works again.
void delete_observation(store::Connection& db, const Json& account);

bool read_logged_in_flag(const Json& status);  // true if the status doesn't tell
bool reads_projects(const Json& account);      // whether the account is meant for reading project folders
bool is_antigravity_account(const Json& account);

}  // namespace accounts
