#include "platform/user_verification.h"

#include <fstream>
#include <pwd.h>
#include <unistd.h>

#include "base/failure.h"
#include "platform/child.h"

namespace platform {

namespace {

constexpr const char* cannot_check = "no-device";

// Whether programs can gain rights through setuid, which checking a password requires. Some sandboxes forbid
// it; there, even the right password is refused.
bool may_use_setuid() {
    std::ifstream status{"/proc/self/status"};
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with("NoNewPrivs:")) return line.ends_with('0');
    }
    return false;
}

}  // namespace

std::string user_verification_status() {
    const passwd* const user = ::getpwuid(::getuid());
    if (!user || !may_use_setuid()) return cannot_check;
    try {
        // The output is "ada P 2025-05-20 …": P with a password, L if locked, NP without a password.
        const std::string name = user->pw_name;
        const Outcome outcome = run_program({.arguments = {"passwd", "-S", name}});
        if (outcome.status != 0 || !outcome.output.starts_with(name + ' ')) return cannot_check;
        return outcome.output.substr(name.size() + 1).starts_with("P ") ? "available" : "not-set-up";
    } catch (const Failure&) {
        return cannot_check;
    }
}

}  // namespace platform
