#include "phone/tailscale.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/json.h"
#include "platform/folders.h"

namespace phone {

namespace {

using namespace std::chrono_literals;

constexpr int public_port = 8443;
constexpr auto time_to_end = 10s;

std::optional<std::string> run_tailscale(std::vector<std::string> arguments, std::chrono::seconds time) {
    const auto program = platform::find_program("tailscale");
    if (!program) return std::nullopt;
    arguments.insert(arguments.begin(), program->string());
    try {
        const platform::Outcome outcome = platform::run_program({.arguments = std::move(arguments)}, {},
                                                                {.time = time, .output = 64 << 20});
        if (outcome.ending == platform::Outcome::ended && outcome.status == 0) return outcome.output;
    } catch (const Failure&) {
    }
    return std::nullopt;
}

std::vector<std::string> ending() {
    return {"serve", fmt::format("--https={}", public_port), "off"};
}

// The computer's name in the person's network, if that has certificates.
std::optional<std::string> name_with_certificate() {
    const auto output = run_tailscale({"status", "--json"}, 8s);
    const Json status = output ? base::read_json(*output).value_or(nullptr) : nullptr;
    std::string name{base::text(base::member(status, "Self"), "DNSName")};
    while (name.ends_with('.'))
        name.pop_back();
    if (name.empty() || base::array(status, "CertDomains").empty()) return std::nullopt;
    return name;
}

}  // namespace

std::optional<std::string> TailscaleWay::publish_tailscale_https(int port) {
    const std::lock_guard held{mutex_};
    const auto name = name_with_certificate();
    if (!name || !run_tailscale({"serve", "--bg", fmt::format("--https={}", public_port),
                                 fmt::format("http://127.0.0.1:{}", port)},
                                20s))
        return std::nullopt;
    if (!ending_) {
        std::vector<std::string> arguments{
            "/bin/sh", "-c", "cat > /dev/null; exec \"$0\" \"$@\"",
            platform::find_program("tailscale").value_or("tailscale").string()};
        for (std::string& argument : ending())
            arguments.push_back(std::move(argument));
        ending_.emplace(platform::Program{.arguments = std::move(arguments), .finishing = time_to_end});
    }
    return fmt::format("https://{}:{}", *name, public_port);
}

bool TailscaleWay::end() {
    const std::lock_guard held{mutex_};
    if (!ending_) return false;
    ending_->close_input();
    ending_->wait_for(time_to_end);
    ending_.reset();
    return true;
}

void TailscaleWay::end_left_one() {
    run_tailscale(ending(), time_to_end);
}

}  // namespace phone
