#include "browser/programs.h"

#include <charconv>
#include <csignal>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/numbers.h"
#include "base/text.h"
#include "net/http.h"
#include "net/url.h"
#include "platform/folders.h"

namespace browser {

namespace {

namespace fs = std::filesystem;

constexpr const char* names[] = {"google-chrome",    "google-chrome-stable", "chromium",
                                 "chromium-browser", "microsoft-edge",       "microsoft-edge-stable"};
constexpr const char* vendors_folders = "/opt/google/chrome:/opt/microsoft/msedge";

bool is_devtools_path(std::string_view path) {
    constexpr std::string_view beginning = "/devtools/browser/";
    return path.starts_with(beginning) && path.size() > beginning.size() && path.size() <= 200 &&
           base::words(path).size() == 1;
}

bool answers(std::uint16_t port, std::string_view path, std::chrono::milliseconds patience) {
    try {
        const net::Response response =
            net::send({.url = fmt::format("http://127.0.0.1:{}/json/version", port),
                       .time = patience,
                       .most_bytes = 65'536});
        if (response.status != 200) return false;
        const auto told = base::read_json(response.body);
        const auto url = net::read_url(told ? base::text(*told, "webSocketDebuggerUrl") : "");
        return url && url->scheme == "ws" && (url->host == "127.0.0.1" || url->host == "localhost") &&
               url->port == port && url->path == path && !url->has_login && !url->query &&
               url->fragment.empty();
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace

std::optional<fs::path> find_browser_executable() {
    for (const char* const name : names)
        if (const auto found = platform::find_program(name)) return found;
    for (const char* const name : {"chrome", "msedge"})
        if (const auto found = platform::find_program(name, vendors_folders)) return found;
    return std::nullopt;
}

fs::path join_checked_browser_name(const fs::path& base, std::string_view agent) {
    if (!base::is_plain_id(agent) || agent.size() > 80) throw Failure{"Choose an agent for the browser"};
    return base / "browser" / agent;
}

// It leaves a link there to "COMPUTER-PROCESS".
bool is_in_use(const fs::path& profile) {
    std::error_code error;
    const std::string owner = fs::read_symlink(profile / "SingletonLock", error).string();
    const std::size_t dash = owner.rfind('-');
    int process = 0;
    if (error || dash == std::string::npos) return false;
    std::from_chars(owner.data() + dash + 1, owner.data() + owner.size(), process);
    return process > 0 && (::kill(process, 0) == 0 || errno == EPERM);
}

Endpoint probe_devtools_active_port(const fs::path& profile, std::chrono::milliseconds patience) {
    std::string told;
    try {
        told = base::read_file(profile / "DevToolsActivePort", 4096);
    } catch (const Failure&) {
        return {};
    }
    const auto lines = base::lines(told);
    const auto port = lines.empty() ? std::nullopt : base::read_number<std::uint16_t>(base::trim(lines[0]));
    if (!port) return {};
    const std::string_view path = lines.size() > 1 ? base::trim(lines[1]) : std::string_view{};
    return {is_devtools_path(path) && answers(*port, path, patience), *port};
}

}  // namespace browser
