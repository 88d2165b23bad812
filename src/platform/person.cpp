#include "platform/person.h"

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
bool may_gain_rights() {
    std::ifstream status{"/proc/self/status"};
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with("NoNewPrivs:")) return line.ends_with('0');
    }
    return false;
}

}  // namespace

std::string proof_of_person() {
    const passwd* const user = ::getpwuid(::getuid());
    if (!user || !may_gain_rights()) return cannot_check;
    try {
        // The output is "ada P 2025-05-20 …": P with a password, L if locked, NP without a password.
        const std::string name = user->pw_name;
        const Outcome told = run_program({.arguments = {"passwd", "-S", name}});
        if (told.status != 0 || !told.output.starts_with(name + ' ')) return cannot_check;
        return told.output.substr(name.size() + 1).starts_with("P ") ? "available" : "not-set-up";
    } catch (const Failure&) {
        return cannot_check;
    }
}

}  // namespace platform
