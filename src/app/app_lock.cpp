#include "app/app_lock.h"

#include <algorithm>

#include "base/failure.h"
#include "platform/desktop.h"
#include "store/records.h"
#include "store/settings.h"
#include "store/workspace.h"

namespace app {

namespace {

constexpr const char* row_id = "app-lock";
constexpr std::int64_t default_minutes = 15;

Json read_setting(store::Workspace& workspace) {
    try {
        const store::Record stored = store::load_record(*workspace.lock(), store::Table::settings, row_id);
        return stored ? *stored : Json::object();
    } catch (const Failure&) {
        return Json::object();  // counts as disabled: the user must not be locked out for good
    }
}

std::int64_t read_idle_minutes(const Json& setting) {
    const Json& minutes = base::member(setting, "idleMinutes");
    return minutes.is_number_unsigned() ? minutes.get<std::int64_t>() : default_minutes;
}

std::string language_of(store::Workspace& workspace) {
    try {
        return store::interface_language(*workspace.lock());
    } catch (const Failure&) {
        return "en";  // unlocking must work without the setting
    }
}

void verify_before_enabling(platform::Desktop& desktop, const std::string& language) {
    if (desktop.user_verification_status() != "available") {
        throw Failure{
            "Set up Windows Hello first (Windows Settings › Accounts › Sign-in options), then switch the "
            "lock "
            "on"};
    }
    if (!desktop.verify_user("Zapnout zámek Tavrel / Switch on the Tavrel lock", language))
        throw Failure{"The check did not confirm it; the lock stays off"};
}

}  // namespace

Json AppLock::status(store::Workspace& workspace, platform::Desktop& desktop) {
    const Json setting = read_setting(workspace);
    const bool is_enabled = base::flag(setting, "enabled");
    const std::string available = desktop.user_verification_status();
    return {{"enabled", is_enabled},
            {"idleMinutes", read_idle_minutes(setting)},
            {"locked", is_enabled && available == "available" && !is_unlocked_},
            {"available", available}};
}

Json AppLock::lock(store::Workspace& workspace, platform::Desktop& desktop) {
    if (base::flag(read_setting(workspace), "enabled")) is_unlocked_ = false;
    return status(workspace, desktop);
}

Json AppLock::unlock(store::Workspace& workspace, platform::Desktop& desktop) {
    const Json before = status(workspace, desktop);
    if (!base::flag(before, "locked")) return before;
    if (desktop.verify_user("Odemknout Tavrel / Unlock Tavrel", language_of(workspace))) is_unlocked_ = true;
    return status(workspace, desktop);
}

Json AppLock::set(store::Workspace& workspace, platform::Desktop& desktop, const Json& requested) {
    constexpr std::int64_t allowed_minutes[] = {0, 5, 15, 30, 60};
    const bool is_enabled = base::flag(requested, "enabled");
    std::int64_t minutes = read_idle_minutes(requested);
    if (std::ranges::count(allowed_minutes, minutes) == 0) minutes = default_minutes;
    if (is_enabled && !base::flag(read_setting(workspace), "enabled")) {
        verify_before_enabling(desktop, language_of(workspace));
        is_unlocked_ = true;  // enabling the lock doesn't lock the app yet
    }
    store::save_record(*workspace.lock(), store::Table::settings,
                       {{"id", row_id}, {"kind", row_id}, {"enabled", is_enabled}, {"idleMinutes", minutes}});
    return status(workspace, desktop);
}

}  // namespace app
