#include "app/window/log.h"

#include <ctime>

#include "base/files.h"
#include "base/text.h"

namespace window {
namespace {

constexpr std::size_t most_lines = 500;
constexpr std::size_t most_bytes = 4 << 20;
constexpr std::size_t most_reloads = 3;
constexpr std::chrono::seconds span{600};

std::string former_lines(const std::filesystem::path& log) {
    try {
        auto text = base::read_file(log, most_bytes);
        return base::is_utf8(text) ? text : std::string{};
    } catch (const std::exception&) {
        return {};
    }
}

}  // namespace

void add_log_line(const std::filesystem::path& log, std::string_view message) {
    static std::mutex writing;
    const std::lock_guard lock{writing};
    auto text = former_lines(log);
    text.append(std::to_string(std::time(nullptr))).append(" ").append(message).append("\n");
    const auto lines = base::lines(text);
    std::string kept;
    for (auto i = lines.size() - std::min(lines.size(), most_lines); i < lines.size(); ++i)
        kept.append(lines[i]).append("\n");
    try {
        base::write_file(log, kept);
    } catch (const std::exception&) {
        // Ignored: the window must keep working without its log.
    }
}

bool Reloads::allow(Moment now) {
    std::erase_if(recent_, [&](Moment moment) { return now - moment >= span; });
    if (recent_.size() >= most_reloads) return false;
    recent_.push_back(now);
    return true;
}

}  // namespace window
