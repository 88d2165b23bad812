#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace app {

struct Services;  // everything that wiring.cpp has built, see services.h

enum class Kind { text, optional_text, yes_no, optional_yes_no, texts, optional_texts, whole_number, json };

struct Key {
    const char* name;
    Kind kind;
};

// The arguments of one call, decoded and checked by the command's keys before its function runs.
class Arguments {
  public:
    Arguments(const char* command, const std::vector<Key>& keys, const Json& given);
    const std::string& text(std::string_view key) const;
    std::optional<std::string> optional_text(std::string_view key) const;
    bool yes_no(std::string_view key) const;
    std::optional<bool> optional_yes_no(std::string_view key) const;
    std::vector<std::string> texts(std::string_view key) const;
    std::optional<std::vector<std::string>> optional_texts(std::string_view key) const;
    std::uint64_t whole_number(std::string_view key) const;
    const Json& json(std::string_view key) const;  // JSON null when absent

  private:
    Json values_;
};

struct Command {
    const char* name;
    std::vector<Key> keys;
    Json (*run)(Services& services, const Arguments& arguments);
    bool quick =
        false;  // quick commands run in their order of arrival on one thread; the others each on their own
};

// Each area lists its commands in a file of its own under commands/; this is the one table that dispatch,
// permissions and the front end's client are checked against.
const std::vector<Command>& commands();

}  // namespace app
