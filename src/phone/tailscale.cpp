#include "phone/tailscale.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/json.h"
#include "platform/folders.h"
#include "platform/line_reader.h"

namespace phone {

namespace {

using namespace std::chrono_literals;

constexpr const char* public_port = "--https=8443";
constexpr auto stop_timeout = 10s;

std::optional<std::string> run_tailscale(std::vector<std::string> arguments, std::chrono::seconds timeout,
                                         const std::stop_token& stop = {}) {
    const auto program = platform::find_program("tailscale");
    if (!program) return std::nullopt;
    arguments.insert(arguments.begin(), program->string());
    try {
        const platform::Outcome outcome = platform::run_program(
            {.arguments = std::move(arguments)}, {}, {.timeout = timeout, .output = 64 << 20, .stop = stop});
        if (outcome.end_reason == platform::Outcome::exited && outcome.status == 0) return outcome.output;
    } catch (const Failure&) {
        // Same result as for a failed command.
    }
    return std::nullopt;
}

// Returns this computer's name in the Tailscale network, nullopt if the network has no certificates.
std::optional<std::string> name_with_certificate(const std::stop_token& stop) {
    const auto output = run_tailscale({"status", "--json"}, 8s, stop);
    const Json status = output ? base::parse_json(*output).value_or(nullptr) : nullptr;
    std::string name{base::text(base::member(status, "Self"), "DNSName")};
    while (name.ends_with('.'))
        name.pop_back();
    if (name.empty() || base::array(status, "CertDomains").empty()) return std::nullopt;
    return name;
}

}  // namespace

std::optional<std::string> TailscaleProxy::publish_tailscale_https(int port, const std::stop_token& stop) {
    const std::lock_guard lock{mutex_};
    close();
    const auto name = name_with_certificate(stop);
    has_certificates_ = name.has_value();
    if (!name) return std::nullopt;
    // Publishes the port until the script's input ends, which also happens if the app is killed meanwhile.
    constexpr const char* keep_open = R"(trap '' PIPE
"$0" serve --bg "$1" "$2" > /dev/null 2>&1 || exit 1
echo open
cat > /dev/null
"$0" serve "$1" off > /dev/null 2>&1)";
    process_.emplace(platform::Program{
        .arguments = {"/bin/sh", "-c", keep_open, platform::find_program("tailscale").value().string(),
                      public_port, fmt::format("http://127.0.0.1:{}", port)},
        .grace_period = stop_timeout});
    platform::LineReader output{process_->output(), 100};
    std::string_view line;
    if (output.next(line, 20s, stop) == platform::LineReader::line)
        return fmt::format("https://{}:8443", *name);
    close();
    return std::nullopt;
}

bool TailscaleProxy::stop() {
    const std::lock_guard lock{mutex_};
    return close();
}

bool TailscaleProxy::close() {
    if (!process_) return false;
    process_->close_input();
    process_->wait_for(stop_timeout);
    process_.reset();
    return true;
}

bool TailscaleProxy::has_certificates() {
    const std::lock_guard lock{mutex_};
    return has_certificates_;
}

void TailscaleProxy::stop_leftover_proxy() {
    run_tailscale({"serve", public_port, "off"}, stop_timeout);
}

}  // namespace phone
