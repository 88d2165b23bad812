#include "accounts/agent_command.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"

namespace accounts {

namespace {

constexpr std::size_t max_length = 400;
constexpr std::size_t max_arguments = 20;

struct KnownAgent {
    std::string_view name;
    const char* program;
    const char* argument;
    const char* install;
};
constexpr KnownAgent known_agents[] = {
    {"antigravity", "agy", "acp", "https://antigravity.google"},
    {"goose", "goose", "acp", "https://block.github.io/goose/docs/getting-started/installation"},
    {"qwen", "qwen", "--acp", "npm install -g @qwen-code/qwen-code"},
    {"opencode", "opencode", "acp", "npm install -g opencode-ai"},
    {"gemini", "gemini", "--acp", "npm install -g @google/gemini-cli"},
};

bool is_one_line(std::string_view text) {
    const std::size_t length = base::count_characters(text);
    if (length == 0 || length > max_length) return false;
    while (!text.empty())
        if (base::is_control(base::next_character(text))) return false;
    return true;
}

}  // namespace

AgentCommand agent_command(const Json& account) {
    const KnownAgent* const known =
        std::ranges::find(known_agents, base::text(account, "acpAgent"), &KnownAgent::name);
    if (known != std::end(known_agents)) return {known->program, {known->argument}, known->install};

    AgentCommand command{
        std::string{base::trim(base::text(account, "command"))}, base::texts(account, "args"), {}};
    if (!is_one_line(command.program)) throw Failure{"Enter the program that starts the agent"};
    if (command.arguments.size() > max_arguments || !std::ranges::all_of(command.arguments, is_one_line))
        throw Failure{"Give at most 20 arguments, each on one line"};
    return command;
}

}  // namespace accounts
