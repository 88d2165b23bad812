#include "browser/own_browser.h"

#include <mutex>
#include <thread>

#include "base/failure.h"
#include "base/files.h"
#include "base/guarded.h"
#include "browser/addresses.h"
#include "browser/programs.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "platform/opener.h"

namespace browser {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr int most_looks = 50;
constexpr auto between_looks = 200ms;

// Locks a mutex of the agent, since two simultaneous starts would open two windows.
HANDS_LOCKS_ON std::unique_lock<std::mutex> wait_for_turn(const std::string& agent) {
    static std::mutex mutex;
    static std::map<std::string, std::mutex> turns;
    std::unique_lock held{mutex};
    std::mutex& turn = turns[agent];
    held.unlock();
    return std::unique_lock{turn};
}

std::string profile_argument(const fs::path& profile) {
    return "--user-data-dir=" + profile.string();
}

// Starts the browser without a remote debugging port, through which anyone on this computer could read the
// user's sign-ins.
void start(const fs::path& program, const fs::path& profile, const std::string& address) {
    base::or_say("Cannot create the agent's browser profile", [&] { base::make_private_folder(profile); });
    base::or_say("Cannot start Chrome", [&] {
        platform::start_detached(
            {.arguments = {program.string(), "--no-first-run", "--no-default-browser-check", "--new-window",
                           "--disk-cache-size=104857600", profile_argument(profile),
                           address.empty() ? "about:blank" : address}});
    });
    for (int looks = 0; looks < most_looks; ++looks) {
        std::this_thread::sleep_for(between_looks);
        if (is_running(profile)) return;
    }
    throw Failure{"Cannot start Chrome"};
}

}  // namespace

Json own_browser_status(const fs::path& profile_folder, const std::string& agent) {
    const fs::path profile = join_checked_browser_name(profile_folder, agent);
    return {{"running", is_running(profile)}, {"chrome", find_browser_executable().has_value()}};
}

Json open_own_browser(const fs::path& profile_folder, const std::string& agent, const std::string& wanted) {
    const auto program = find_browser_executable();
    if (!program)
        throw Failure{"Google Chrome is not installed. Install Chrome to give agents their own browser."};
    const fs::path profile = join_checked_browser_name(profile_folder, agent);
    const std::string address = wanted.empty() ? wanted : check_web_address(wanted);
    const auto turn = wait_for_turn(agent);
    if (!is_running(profile)) {
        start(*program, profile, address);
    } else if (!address.empty()) {
        base::or_say("Cannot open the page", [&] {
            platform::start_detached({.arguments = {program->string(), profile_argument(profile), address}});
        });
    }
    return {{"port", 0}};
}

void install_chromium() {
    if (!platform::find_program("apt"))
        throw Failure{"Install Chromium with the program by which your system installs others"};
    platform::open_in_terminal(
        {.arguments = {"sh", "-c", "sudo apt install chromium || { echo; printf '[Enter]'; read -r key; }"}});
}

}  // namespace browser
