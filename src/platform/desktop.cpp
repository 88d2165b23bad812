#include "platform/desktop.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"

namespace platform {

namespace {

bool is_web_url(std::string_view url) {
    constexpr std::size_t max_length = 2048;
    if (url.size() > max_length || !base::is_utf8(url)) return false;
    std::string_view rest = url;
    if (rest.starts_with("https://")) {
        rest.remove_prefix(8);
    } else if (rest.starts_with("http://")) {
        rest.remove_prefix(7);
    } else {
        return false;
    }
    if (rest.empty() || std::string_view{"/?#"}.find(rest[0]) != std::string_view::npos) return false;
    while (!rest.empty()) {
        const char32_t c = base::next_character(rest);
        if (base::is_space(c) || base::is_control(c) ||
            std::u32string_view{U"\"<>\\^`{|}"}.find(c) != std::u32string_view::npos)
            return false;
    }
    return true;
}

}  // namespace

void Desktop::notify(const std::string& title, const std::string& body, Json target) {
    notify(title, body);
    const std::lock_guard lock{mutex_};
    target_ = std::move(target);
    notified_ = base::now_seconds();
}

bool Desktop::verify_user(const std::string&, const std::string&) {
    throw Failure{"Main window not found"};
}

Json Desktop::take_notification_target() {
    const std::lock_guard lock{mutex_};
    const Json target = std::exchange(target_, nullptr);
    return base::now_seconds() - notified_ <= 90 ? target : Json{};
}

void Desktop::allow_for_page(const std::filesystem::path& file) {
    const std::lock_guard lock{mutex_};
    allowed_for_page_.insert(file);
}

bool Desktop::is_allowed_for_page(const std::filesystem::path& file) {
    const std::lock_guard lock{mutex_};
    return allowed_for_page_.contains(file);
}

void open_url(Desktop& desktop, const std::string& url) {
    if (!is_web_url(url)) throw Failure{"Only web addresses (http or https) open from here"};
    if (!desktop.open(url)) throw Failure{"Windows could not open the browser"};
}

}  // namespace platform
