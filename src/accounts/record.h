#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "store/connection.h"

// An account is a record of the table `accounts`: one way to reach an AI provider. What its program last told
// about it (identity, plan, limits, models) is its observation, a settings row of its own.
namespace accounts {

// All that decides whom an account reaches and how. Whoever was asked about an account, or found something
// out about it, has to be asked again when one of them changes.
inline constexpr const char* connection_members[] = {"method",   "profile",    "executable", "endpoint",
                                                     "provider", "execution",  "acpAgent",   "command",
                                                     "args",     "homeAccount"};

// Those of them that say which program and sign-in it starts: {method, profile, executable}. Observations,
// limits and what was reviewed for the account keep them beside themselves, and count while they are the
// same.
Json configuration_of(const Json& account);

// Equal for two readings of an account exactly when they connect the same way. Everything that was observed
// under another fingerprint is out of date.
std::string connection_fingerprint(const Json& account);

// Stands for the identity behind an account without telling it: who is signed in, or which key. Null when
// nothing is known.
Json identity_group(std::string_view kind, const Json& values);
Json claude_identity_group(const Json& status);  // of what Claude Code says about its sign-in
Json api_key_identity_group(std::string_view service, const std::optional<std::string>& key);

// The kind of a failure: the owner of the account has to sign in again, whatever the words are.
inline constexpr const char* signed_out = "signin";
// The program that could answer has yet to be fetched.
inline constexpr const char* lacks_program = "program";

std::string observation_id(const Json& account);  // of the settings row
std::string limit_id(const Json& account);        // of the row that a run leaves when it meets a usage limit

// The observation, or null when it was made under another configuration of the account.
const Json& keep_current_observation(const Json& observation, const Json& account);

// `plan`, `identityGroup` and `observedAt` of the current observation; null when the program told nothing.
Json read_account_observation(store::Connection& db, const Json& account);

// For whoever finds that it no longer holds: the sign-in or key is another one, or works again.
void forget_observation(store::Connection& db, const Json& account);

bool read_logged_in_flag(const Json& status);  // true when nothing is said about it
bool reads_projects(const Json& account);      // it was made to look into the folders of projects
bool is_antigravity_account(const Json& account);

}  // namespace accounts
