// The one file that knows everybody: what two subsystems need of each other is handed over here.
#include "app/services.h"
#include "app/session.h"
#include "store/health/startup_check.h"

namespace app {

Services::Services(Session& session)
    : workspace(health::open_workspace(session.folder())),
      profile{session.folder(), *workspace, session.desktop, active, session.events} {}

}  // namespace app
