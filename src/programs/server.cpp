#include "programs/server.h"

#include <algorithm>
#include <numeric>

#include "base/failure.h"
#include "base/text.h"
#include "programs/policy_folder.h"
#include "programs/run.h"
#include "tools/server.h"

namespace programs {

namespace {

constexpr std::size_t max_arguments = 256;
constexpr std::size_t max_argument_bytes = 65'536;
constexpr std::size_t max_output_bytes = 65'536;
constexpr int max_seconds = 300;
constexpr std::size_t max_named = 10;

std::vector<std::string> read_arguments(const Json& given) {
    if (!given.is_array()) throw Failure{"Program arguments must be an array"};
    if (given.size() > max_arguments) throw Failure{"Too many program arguments"};
    std::vector<std::string> arguments;
    std::size_t length = 0;
    for (const Json& argument : given) {
        if (!argument.is_string()) throw Failure{"Invalid program argument"};
        arguments.push_back(argument.get<std::string>());
        if (arguments.back().find('\0') != std::string::npos) throw Failure{"Invalid program argument"};
        length += arguments.back().size();
    }
    if (length > max_argument_bytes) throw Failure{"Program arguments are too long"};
    return arguments;
}

std::chrono::seconds read_time(const Json& arguments) {
    if (!arguments.contains("timeoutSeconds")) return std::chrono::seconds{120};
    const Json& time = arguments["timeoutSeconds"];
    if (!time.is_number_unsigned() || time < 1 || time > max_seconds)
        throw Failure{"Timeout must be between 1 and 300 seconds"};
    return std::chrono::seconds{time.get<int>()};
}

Json describe(const Result& result) {
    const bool timed_out = result.outcome.end_reason == platform::Outcome::timed_out;
    Json reply{{"exitCode", timed_out ? Json{} : Json(result.outcome.status)},
               {"network", false},
               {"sandbox", "windows-mxc"},  // clients expect this value, whatever confines the program
               {"stderr", base::valid_utf8(result.outcome.errors)},
               {"stdout", base::valid_utf8(result.outcome.output)},
               {"timedOut", timed_out},
               {"truncated", result.outcome.is_truncated}};
    if (!result.reverted.empty()) {
        const std::vector<std::string> named{
            result.reverted.begin(), result.reverted.begin() + std::min(result.reverted.size(), max_named)};
        reply["reverted"] = "Changes to files that run by themselves were undone: " +
                            base::valid_utf8(base::join(named, ", "));
    }
    return reply;
}

Json execute(Runner& runner, const Json& arguments) {
    const auto name = base::optional_text(arguments, "program");
    if (!name) throw Failure{"Choose an approved program"};
    const std::vector<std::string> given = read_arguments(base::member(arguments, "args"));
    const std::chrono::seconds time = read_time(arguments);
    const auto program = runner.policy().programs.find(*name);
    if (program == runner.policy().programs.end())
        throw Failure{"This program was not approved for this run"};

    std::vector<std::string> command{program->second.file.string()};
    command.insert(command.end(), program->second.prefix_arguments.begin(),
                   program->second.prefix_arguments.end());
    command.insert(command.end(), given.begin(), given.end());
    const Json reply = describe(runner.run(
        command, {.timeout = time, .output = max_output_bytes, .keep = platform::Limits::beginning}));
    return tools::text_result(base::serialize_json(reply), reply["exitCode"] != 0);
}

Json descriptor(const Policy& policy) {
    std::vector<std::string> names;
    for (const auto& [name, program] : policy.programs)
        names.push_back(name);
    return {
        {"name", "execute"},
        {"description",
         "Run one approved program in the working folder, with native Windows filesystem isolation and no "
         "network. Approved programs: " +
             base::join(names, ", ") + ". Pass each argument separately; no shell commands."},
        {"inputSchema",
         {{"type", "object"},
          {"properties",
           {{"program", {{"type", "string"}}},
            {"args", {{"type", "array"}, {"items", {{"type", "string"}}}}},
            {"timeoutSeconds", {{"type", "integer"}, {"minimum", 1}, {"maximum", max_seconds}}}}},
          {"required", {"program", "args"}},
          {"additionalProperties", false}}}};
}

}  // namespace

void serve(const std::filesystem::path& file) {
    const std::string text =
        base::or_fail("Sandbox policy unavailable", [&] { return base::read_file(file, 1 << 20); });
    Policy policy = read_policy(text);
    const PolicyFolder folder =
        base::or_fail("Invalid sandbox policy", [&] { return PolicyFolder{file.parent_path()}; });
    Runner runner{std::move(policy)};
    tools::serve(tools::work_programs_server,
                 {{.descriptor = descriptor(runner.policy()),
                   .run = [&](const Json& arguments) { return execute(runner, arguments); },
                   .is_long = true}});
}

}  // namespace programs
