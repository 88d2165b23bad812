#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/needed_text.h"
#include "store/connection.h"

namespace app {

using base::needed_text;

class Session;    // the running app, there from its first moment on: session.h
struct Services;  // the open workspace and all that works on it: services.h

enum class Kind {
    text,
    optional_text,
    yes_no,
    optional_yes_no,
    texts,
    optional_texts,
    whole_number,        // not negative
    small_whole_number,  // of at most 32 bits
    json                 // anything, null too
};
bool is_optional(Kind kind);

struct Key {
    const char* name;
    Kind kind;
};

// The arguments of one call, checked by the command's keys before its function runs. Only what the command
// lists can be asked for.
class Arguments {
  public:
    // Fails with the sentence that names the first key that does not fit.
    Arguments(std::string_view command, const std::vector<Key>& keys, Json given);

    const std::string& text(std::string_view key) const;
    std::optional<std::string> optional_text(std::string_view key) const;
    bool yes_no(std::string_view key) const;
    std::optional<bool> optional_yes_no(std::string_view key) const;
    std::vector<std::string> texts(std::string_view key) const;
    std::optional<std::vector<std::string>> optional_texts(std::string_view key) const;
    std::uint64_t whole_number(std::string_view key) const;
    const Json& json(std::string_view key) const;
    const Json& all() const { return given_; }

  private:
    Json given_;
};

// One of several things that a command does. What it works with says how it runs: with the connection while
// the workspace is locked; with the services it locks for itself, for as long as it has to; with the session
// it needs no workspace.
struct Action {
    const char* name;
    std::variant<Json (*)(store::Connection& db, const Json& payload),
                 Json (*)(Services& services, const Json& payload),
                 Json (*)(Session& session, const Json& payload)>
        run;
};

struct Actions {
    const char* unknown;  // what the page reads that asks for another one
    std::vector<Action> list;
};

// The keys of most such commands. Where a command has others, they are what its actions get as payload.
inline const std::vector<Key> action_and_payload = {{"action", Kind::text}, {"payload", Kind::json}};

// What a command works with says what it needs: one that takes the services waits until the workspace is open
// and is refused when it could not be opened.
using Run = std::variant<Json (*)(Services&, const Arguments& arguments),
                         Json (*)(Session&, const Arguments& arguments), Actions>;

struct Command {
    const char* name;
    std::vector<Key> keys;
    Run run;
    // Quick commands run in their order of arrival on one thread; the others each on their own. A quick
    // command is short and never waits for the workspace.
    bool quick = false;
};

// Each area lists its commands in a file of its own under commands/; commands/areas.inc names the areas.
const std::vector<Command>& commands();
const Command* find_command(std::string_view name);

}  // namespace app
