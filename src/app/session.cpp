#include "app/session.h"

namespace app {

Session::Session(Setup setup, platform::Desktop& desktop, base::Events events)
    : desktop(desktop), events(std::move(events)), setup_(std::move(setup)), opener_([this] { open(); }) {}

Session::~Session() = default;

void Session::open() {
    std::unique_ptr<Services> services;
    StartupStatus status = setup_.status;
    if (!status.error) services = open_services(*this, status);
    {
        const std::lock_guard held{mutex_};
        setup_.status = std::move(status);
        services_ = std::move(services);
        open_ = true;
    }
    changed_.notify_all();
}

void Session::wait_until_open() {
    std::unique_lock held{mutex_};
    changed_.wait(held, [&] { return open_; });
}

StartupStatus Session::status() {
    wait_until_open();
    return setup_.status;
}

Services* Session::services() {
    wait_until_open();
    return services_.get();
}

}  // namespace app
