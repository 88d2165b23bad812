#include "knowledge/feeds/name_day.h"
#include "phone/long_requests.h"
#include "phone/pictures.h"
#include "phone/request.h"
#include "runs/decision.h"

namespace phone {

namespace {

// Whether a run that waits may begin.
Json decide(Computer& computer, const Request& request) {
    return runs::decide(computer.profile, computer.queue, base::text(request.body, "taskId"),
                        base::flag(request.body, "approve"));
}

Json cancel(Computer& computer, const Request& request) {
    runs::cancel(computer.profile, computer.queue, base::text(request.body, "taskId"), "phone");
    return true;
}

Json name_day(Computer&, const Request& request) {
    return feeds::name_day(request.parameter("country"), request.parameter("timezone"));
}

}  // namespace

const std::vector<Route>& routes() {
    static const std::vector<Route> all{
        {"POST", "/api/cancel", cancel},
        {"POST", "/api/decide", decide},
        {"POST", "/api/transcribe", transcribe},
        {"POST", "/api/transcribe-warm", warm_up_speech},
        {"POST", "/api/upload", upload},
        {"GET", "/api/avatar", agent_picture},
        {"GET", "/api/image", image},
        {"GET", "/api/nameday", name_day},
        {"GET", "/api/project-icon", project_icon},
    };
    return all;
}

}  // namespace phone
