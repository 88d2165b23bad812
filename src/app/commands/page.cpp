#include "app/about.h"
#include "app/commands/areas.h"
#include "app/session.h"

namespace app {

namespace {

Json app_version(Session&, const Arguments&) {
    return version;
}

Json startup_database_status(Session& session, const Arguments&) {
    const StartupStatus status = session.status();
    const auto or_null = [](const std::optional<std::string>& text) { return text ? Json(*text) : Json(); };
    return {{"error", or_null(status.error)},
            {"recoverable", status.recoverable},
            {"locked", status.locked},
            {"redirected", or_null(status.redirected)}};
}

}  // namespace

std::vector<Command> start_commands() {
    return {
        {"app_version", {}, app_version, true},
        {"startup_database_status", {}, startup_database_status},
    };
}

}  // namespace app
