// The one file that knows everybody: what two subsystems need of each other is handed over here.
#include "app/services.h"
#include "app/session.h"

namespace app {

#if __has_include("store/workspace.cpp")
Services::Services(Session& session)
    : workspace(session.folder() / "workspace.sqlite3"),
      profile{session.folder(), workspace, session.desktop, session.events} {}

std::unique_ptr<Services> open_services(Session& session, StartupStatus& status) {
    try {
        return std::make_unique<Services>(session);
    } catch (const std::exception& failure) {
        status.error = failure.what();
        return nullptr;
    }
}
#else
std::unique_ptr<Services> open_services(Session&, StartupStatus&) {
    return nullptr;
}
#endif

}  // namespace app
