#include "app/session.h"

#include "app/settings_rows.h"
#include "base/guarded.h"
#include "base/time.h"
#include "store/health/local_state_repair.h"
#include "store/health/startup_check.h"

namespace app {

Session::Session(Setup setup, platform::Desktop& desktop, base::Events events)
    : desktop(desktop), events(std::move(events)), setup_(std::move(setup)), opener_([this] { open(); }) {}

Session::~Session() = default;

void Session::open() {
    StartupStatus status = setup_.status;
    std::unique_ptr<Services> services;
    try {
        if (!status.error) open_databases(status, services);
    } catch (const std::exception& failure) {
        status.error = failure.what();
    }
    {
        const std::lock_guard lock{mutex_};
        setup_.status = std::move(status);
        services_ = std::move(services);
        if (services_) checked_at_ = base::now_seconds();
        is_open_ = true;
    }
    changed_.notify_all();
}

void Session::open_databases(StartupStatus& status, std::unique_ptr<Services>& services) {
    const auto publish_state = [&](std::unique_ptr<store::LocalState> state) {
        {
            const std::lock_guard lock{mutex_};
            local_state_ = std::move(state);
        }
        changed_.notify_all();
        status.recoverable = true;
    };
    set_settings_rows();
    health::move_undecryptable_state(setup_.folder);
    health::prepare_sealing(setup_.folder);
    const bool needs_new_state = health::needs_new_state(setup_.folder);
    if (!needs_new_state)
        publish_state(std::make_unique<store::LocalState>(setup_.folder / health::state_file));
    try {
        services = std::make_unique<Services>(*this);
    } catch (const std::exception&) {
        if (needs_new_state) publish_state(health::rebuild_state(setup_.folder, nullptr));
        throw;
    }
    if (needs_new_state) publish_state(health::rebuild_state(setup_.folder, &*services->workspace->lock()));
}

store::LocalState* Session::local_state() {
    std::unique_lock lock{mutex_};
    changed_.wait(lock, [&]() NEEDS_LOCK(mutex_) { return local_state_ || is_open_; });
    return local_state_.get();
}

Services* Session::services() {
    std::unique_lock lock{mutex_};
    changed_.wait(lock, [&]() NEEDS_LOCK(mutex_) { return is_open_; });
    return services_.get();
}

std::optional<std::int64_t> Session::checked_at() {
    const std::lock_guard lock{mutex_};
    return checked_at_;
}

StartupStatus Session::status() {
    std::unique_lock lock{mutex_};
    changed_.wait(lock, [&]() NEEDS_LOCK(mutex_) { return is_open_; });
    return setup_.status;
}

}  // namespace app
