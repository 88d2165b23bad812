#include "tools/user_servers/servers.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "platform/login_shell.h"
#include "tools/user_servers/mcp_client.h"

namespace user_servers {

namespace {

constexpr std::size_t max_command_characters = 399;
constexpr std::chrono::seconds test_timeout{60};
constexpr std::size_t max_error_bytes = 8192;

// Whether the value can be written to the settings of agent programs, where a line break or quote would
// change more than this value.
bool is_plain(const Json& value) {
    return value.is_string() &&
           value.get_ref<const std::string&>().find_first_of("\r\n'") == std::string::npos;
}

bool is_variable(std::string_view name) {
    return std::ranges::all_of(
        name, [](char c) { return c == '_' || std::isalnum(static_cast<unsigned char>(c)) != 0; });
}

bool is_available_to(const Json& server, std::string_view agent) {
    const Json& agents = base::member(server, "agents");
    return agents == "all" || (agents.is_array() && std::ranges::find(agents, Json(agent)) != agents.end());
}

// Expands "~/" in the command and its arguments, as a shell would.
Json expand_home(Json server) {
    const auto expand = [](Json& word) {
        if (word.is_string() && word.get_ref<const std::string&>().starts_with("~/"))
            word = (platform::home_folder() / word.get_ref<const std::string&>().substr(2)).string();
    };
    if (server.contains("command")) expand(server["command"]);
    if (Json* const arguments = server.contains("args") ? &server["args"] : nullptr;
        arguments && arguments->is_array())
        std::ranges::for_each(*arguments, expand);
    return server;
}

// Fails for arguments with characters that batch files would execute.
void check_batch_arguments(const std::string& program, const std::vector<std::string>& arguments) {
    const std::string name = base::ascii_lower(program);
    if (!name.ends_with(".cmd") && !name.ends_with(".bat")) return;
    for (const std::string& argument : arguments) {
        if (argument.find_first_of("&|<>^%") != std::string::npos) {
            throw Failure{
                "An argument has a character (& | < > ^ %) that cannot be passed to this program safely"};
        }
    }
}

platform::Program program_of(const Json& server) {
    std::string command{base::trim(base::text(server, "command"))};
    std::vector<std::string> arguments = base::texts(server, "args");
    check_batch_arguments(command, arguments);
    platform::Environment environment = platform::user_environment();
    const std::string& path = environment["PATH"] = platform::search_path_with_node();
    if (const auto found = platform::find_program(command, path);
        found && command.find('/') == std::string::npos)
        command = found->string();
    arguments.insert(arguments.begin(), std::move(command));
    const Json& own = base::member(server, "env");
    if (own.is_object()) {
        for (const auto& [name, value] : own.items())
            environment[name] = value.get<std::string>();
    }
    return {.arguments = std::move(arguments), .environment = std::move(environment)};
}

std::string with_server_output(const std::string& failure, const std::string& errors) {
    std::vector<std::string> lines;
    const std::string output = base::valid_utf8(errors);
    for (const std::string_view line : base::lines(output))
        lines.emplace_back(line);
    const std::string joined = base::join(lines, " · ");
    const std::string_view excerpt = base::first_characters(joined, 300);
    if (excerpt.empty()) return failure;
    return failure + ". The server said: " + std::string{excerpt};
}

}  // namespace

bool is_valid_server(const Json& server) {
    const Json& command = base::member(server, "command");
    if (!is_plain(command) || base::trim(base::text(server, "command")).empty() ||
        base::text(server, "command").size() > max_command_characters)
        return false;
    const Json& arguments = base::member(server, "args");
    if (arguments.is_array() && !std::ranges::all_of(arguments, is_plain)) return false;
    const Json& variables = base::member(server, "env");
    return !variables.is_object() || std::ranges::all_of(variables.items(), [](const auto& variable) {
        return is_variable(variable.key()) && is_plain(variable.value());
    });
}

std::vector<Json> servers_for(const Json& row, std::string_view agent) {
    std::vector<Json> servers;
    for (const Json& written : base::array(row, "servers")) {
        Json server = expand_home(written);
        if (base::flag(server, "enabled") && is_valid_server(server) && is_available_to(server, agent))
            servers.push_back(std::move(server));
    }
    return servers;
}

Json test_server(const Json& written) {
    const Json server = expand_home(written);
    if (!is_valid_server(server)) throw Failure{"Enter the program that starts the server"};
    const platform::Program program = program_of(server);
    const std::string failed = "Cannot start " + program.arguments.front() + "; check that it is installed";
    platform::Child child = base::or_fail(failed.c_str(), [&] { return platform::Child{program}; });
    platform::OutputTail errors{child.errors(), max_error_bytes};
    try {
        Json answer = McpClient{child, test_timeout}.list_tools();
        child.stop();
        return answer;
    } catch (const Failure& failure) {
        child.stop();
        throw Failure{with_server_output(failure.what(), errors.wait())};
    }
}

}  // namespace user_servers
