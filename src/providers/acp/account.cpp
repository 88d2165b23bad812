#include <fmt/format.h>

#include "accounts/agent_command.h"
#include "base/failure.h"
#include "base/files.h"
#include "platform/deadline.h"
#include "platform/line_reader.h"
#include "platform/output_tail.h"
#include "providers/acp/acp.h"
#include "providers/acp/models.h"

namespace providers {

namespace {

constexpr std::size_t max_line_bytes = 8 << 20;

// Sends one request at a time and waits for its response. Ignores whatever else the agent sends.
class Check {
  public:
    Check(const platform::Program& program, const std::stop_token& stop)
        : program_(program),
          errors_(program_.errors(), 0),
          lines_(program_.output(), max_line_bytes),
          stop_(stop) {}

    Json ask(const Json& request) {
        if (!program_.write(base::serialize_json(request) + "\n")) throw Failure{"The agent stopped reading"};
        std::string_view line;
        const auto remaining = [&] { return std::chrono::milliseconds{deadline_.remaining()}; };
        while (lines_.next(line, remaining(), stop_) == platform::LineReader::line) {
            const auto message = base::parse_json(line);
            if (!message || base::member(*message, "id") != request["id"] || message->contains("method"))
                continue;
            if (const Json& error = base::member(*message, "error"); !error.is_null())
                acp::throw_agent_error(error);
            return base::member(*message, "result");
        }
        if (deadline_.passed()) throw Failure{acp::no_response};
        throw Failure{"The agent program ended before it answered"};
    }

  private:
    platform::Child program_;
    platform::OutputTail errors_;  // drained, so that the agent never blocks on it
    platform::LineReader lines_;
    const std::stop_token stop_;
    platform::Deadline deadline_{acp::initialize_timeout.load()};
};

}  // namespace

Json discover_acp(store::Profile& profile, const Json& account, const std::stop_token& stop) {
    const accounts::AgentCommand command = accounts::agent_command(account);
    platform::Program program = acp::prepare(profile, account);
    program.arguments.insert(program.arguments.end(), command.arguments.begin(), command.arguments.end());
    if (acp::is_gemini_cli(command.program)) (*program.environment)["GEMINI_CLI_TRUST_WORKSPACE"] = "true";
    program.folder = profile.folder / "acp-runs" / "check";
    base::or_fail("Cannot prepare the agent's folder", [&] { base::make_private_folder(program.folder); });

    const auto check = base::or_fail(fmt::format("Cannot start {}", command.program).c_str(),
                                     [&] { return std::make_unique<Check>(program, stop); });
    const Json initialized = check->ask(acp::initialize_request());
    acp::check_version(initialized);
    const Json session =
        check->ask({{"jsonrpc", "2.0"},
                    {"id", 2},
                    {"method", "session/new"},
                    {"params", {{"cwd", program.folder.string()}, {"mcpServers", Json::array()}}}});
    const Json& info = base::member(initialized, "agentInfo");
    const std::string_view name = base::text(info, "title", base::text(info, "name", command.program));
    Json answer = acp::read_models(session);
    answer.update({{"status", "connected"},
                   {"capabilities", {"chat", "stream", "cancel", "work"}},
                   {"diagnostics", fmt::format("Connected to {} over ACP.", name)}});
    return answer;
}

}  // namespace providers
