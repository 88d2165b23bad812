// Pictures and videos, and the engine that makes them.
#include "app/commands/areas.h"
#include "app/session.h"
#include "media/engine.h"

namespace app {

namespace {

Json engine_status(Session& session, const Json&) {
    return media::engine_status(session.folder());
}
Json install_engine(Session& session, const Json&) {
    return media::install_engine(session.folder());
}

}  // namespace

std::vector<Command> media_commands() {
    return {
        {"promotion_media_action", action_and_payload,
         Actions{"Unknown media action",
                 {
                     {"engine", engine_status},
                     {"installEngine", install_engine},
                 }}},
    };
}

}  // namespace app
