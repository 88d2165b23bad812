#include "app/window/log.h"

#include <ctime>

#include "base/files.h"
#include "base/text.h"

namespace window {
namespace {

constexpr std::size_t max_lines = 500;
constexpr std::size_t max_bytes = 4 << 20;
constexpr std::size_t max_reloads = 3;
constexpr std::chrono::seconds reload_period{600};

std::string read_log(const std::filesystem::path& log) {
    try {
        auto text = base::read_file(log, max_bytes);
        return base::is_utf8(text) ? text : std::string{};
    } catch (const std::exception&) {
        return {};
    }
}

}  // namespace

void add_log_line(const std::filesystem::path& log, std::string_view message) {
    static std::mutex write_mutex;
    const std::lock_guard lock{write_mutex};
    auto text = read_log(log);
    text.append(std::to_string(std::time(nullptr))).append(" ").append(message).append("\n");
    const auto lines = base::lines(text);
    std::string newest_lines;
    for (auto i = lines.size() - std::min(lines.size(), max_lines); i < lines.size(); ++i)
        newest_lines.append(lines[i]).append("\n");
    try {
        base::write_file(log, newest_lines);
    } catch (const std::exception&) {
        // Ignored: the window must keep working without its log.
    }
}

bool ReloadLimiter::allow(TimePoint now) {
    std::erase_if(recent_, [&](TimePoint moment) { return now - moment >= reload_period; });
    if (recent_.size() >= max_reloads) return false;
    recent_.push_back(now);
    return true;
}

}  // namespace window
