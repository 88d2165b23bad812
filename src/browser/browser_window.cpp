#include "browser/browser_window.h"

#include <mutex>
#include <thread>

#include "base/failure.h"
#include "base/files.h"
#include "base/guarded.h"
#include "browser/programs.h"
#include "browser/urls.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "platform/opener.h"

namespace browser {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr int max_checks = 50;
constexpr auto check_interval = 200ms;

// Locks a mutex of the agent, since two simultaneous starts would open two windows.
NO_LOCK_CHECK std::unique_lock<std::mutex> lock_agent(const std::string& agent) {
    static std::mutex mutex;
    static std::map<std::string, std::mutex> agent_mutexes;
    std::unique_lock lock{mutex};
    std::mutex& agent_mutex = agent_mutexes[agent];
    lock.unlock();
    return std::unique_lock{agent_mutex};
}

std::string profile_argument(const fs::path& profile) {
    return "--user-data-dir=" + profile.string();
}

// Starts the browser without a remote debugging port, through which anyone on this computer could read the
// user's sign-ins.
void start(const fs::path& program, const fs::path& profile, const std::string& url) {
    base::or_fail("Cannot create the agent's browser profile", [&] { base::make_private_folder(profile); });
    base::or_fail("Cannot start Chrome", [&] {
        platform::start_detached(
            {.arguments = {program.string(), "--no-first-run", "--no-default-browser-check", "--new-window",
                           "--disk-cache-size=104857600", profile_argument(profile),
                           url.empty() ? "about:blank" : url}});
    });
    for (int checks = 0; checks < max_checks; ++checks) {
        std::this_thread::sleep_for(check_interval);
        if (is_running(profile)) return;
    }
    throw Failure{"Cannot start Chrome"};
}

}  // namespace

Json browser_window_status(const fs::path& profile_folder, const std::string& agent) {
    const fs::path profile = browser_profile_folder(profile_folder, agent);
    return {{"running", is_running(profile)}, {"chrome", find_browser_executable().has_value()}};
}

Json open_browser_window(const fs::path& profile_folder, const std::string& agent,
                         const std::string& requested_url) {
    const auto program = find_browser_executable();
    if (!program)
        throw Failure{"Google Chrome is not installed. Install Chrome to give agents their own browser."};
    const fs::path profile = browser_profile_folder(profile_folder, agent);
    const std::string url = requested_url.empty() ? requested_url : check_web_address(requested_url);
    const auto agent_lock = lock_agent(agent);
    if (!is_running(profile)) {
        start(*program, profile, url);
    } else if (!url.empty()) {
        base::or_fail("Cannot open the page", [&] {
            platform::start_detached({.arguments = {program->string(), profile_argument(profile), url}});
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
