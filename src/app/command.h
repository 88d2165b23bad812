#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/required_text.h"
#include "store/connection.h"

namespace app {

using base::required_text;

class Session;    // the running app (session.h)
struct Services;  // the open workspace and its subsystems (services.h)

enum class Kind {
    text,
    optional_text,
    boolean,
    optional_boolean,
    texts,
    optional_texts,
    uint64,  // not negative
    uint32,  // of at most 32 bits
    json     // any value, including null
};
bool is_optional(Kind kind);

struct Key {
    const char* name;
    Kind kind;
};

// Arguments of a call, checked against the command's keys before its function runs. Only listed keys may be
// read.
class Arguments {
  public:
    // Throws Failure, naming the first key with a missing or invalid value.
    Arguments(std::string_view command, const std::vector<Key>& keys, Json values);

    const std::string& text(std::string_view key) const;
    std::optional<std::string> optional_text(std::string_view key) const;
    bool boolean(std::string_view key) const;
    std::optional<bool> optional_boolean(std::string_view key) const;
    std::vector<std::string> texts(std::string_view key) const;
    std::optional<std::vector<std::string>> optional_texts(std::string_view key) const;
    std::uint64_t uint64(std::string_view key) const;
    const Json& json(std::string_view key) const;
    const Json& all() const { return values_; }

  private:
    Json values_;
};

// One of several actions of a command. The first parameter of its function tells how it runs. Connection:
// while the workspace is locked. Services: the function locks the workspace itself, only as long as
// necessary. Session: without a workspace.
struct Action {
    const char* name;
    std::variant<Json (*)(store::Connection& db, const Json& payload),
                 Json (*)(Services& services, const Json& payload),
                 Json (*)(Session& session, const Json& payload)>
        run;
};

struct Actions {
    const char* unknown;  // error message for any other action
    std::vector<Action> list;
};

// Keys of most commands with actions. If a command has no key "payload", its actions receive all arguments
// instead.
inline const std::vector<Key> action_and_payload = {{"action", Kind::text}, {"payload", Kind::json}};

// The function of a command. If it takes Services, the call waits until the workspace is open, and fails if
// it could not be opened.
using CommandFunction = std::variant<Json (*)(Services&, const Arguments& arguments),
                                     Json (*)(Session&, const Arguments& arguments), Actions>;

struct Command {
    const char* name;
    std::vector<Key> keys;
    CommandFunction run;
    // Quick commands run in order of arrival on one thread, the others each on their own. A quick command
    // must be short and never wait for the workspace.
    bool quick = false;
};

// All commands. Each area defines its own in a file in commands/; commands/areas.inc lists the areas.
const std::vector<Command>& commands();
const Command* find_command(std::string_view name);

}  // namespace app
