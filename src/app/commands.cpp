#include <unordered_map>

#include "app/command.h"
#include "app/commands/areas.h"

namespace app {

namespace {

constexpr std::vector<Command> (*areas[])() = {
#define AREA(name) name,
#include "app/commands/areas.inc"
#undef AREA
};

}  // namespace

const std::vector<Command>& commands() {
    static const std::vector<Command> all = [] {
        std::vector<Command> joined;
        for (const auto area : areas) {
            for (Command& command : area())
                joined.push_back(std::move(command));
        }
        return joined;
    }();
    return all;
}

const Command* find_command(std::string_view name) {
    static const auto by_name = [] {
        std::unordered_map<std::string_view, const Command*> found;
        for (const Command& command : commands())
            found.emplace(command.name, &command);
        return found;
    }();
    const auto found = by_name.find(name);
    return found == by_name.end() ? nullptr : found->second;
}

}  // namespace app
