#include "platform/desktop.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"

namespace platform {

namespace {

bool is_web_address(std::string_view address) {
    constexpr std::size_t longest = 2048;
    if (address.size() > longest || !base::is_utf8(address)) return false;
    std::string_view rest = address;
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
    const std::lock_guard held{mutex_};
    target_ = std::move(target);
    notified_ = base::now_seconds();
}

bool Desktop::prove_person(const std::string&, const std::string&) {
    throw Failure{"Main window not found"};
}

Json Desktop::take_notification_target() {
    const std::lock_guard held{mutex_};
    const Json target = std::exchange(target_, nullptr);
    return base::now_seconds() - notified_ <= 90 ? target : Json{};
}

void Desktop::show_to_page(const std::filesystem::path& file) {
    const std::lock_guard held{mutex_};
    shown_.insert(file);
}

bool Desktop::is_shown_to_page(const std::filesystem::path& file) {
    const std::lock_guard held{mutex_};
    return shown_.contains(file);
}

void open_web_address(Desktop& desktop, const std::string& address) {
    if (!is_web_address(address)) throw Failure{"Only web addresses (http or https) open from here"};
    if (!desktop.open(address)) throw Failure{"Windows could not open the browser"};
}

}  // namespace platform
