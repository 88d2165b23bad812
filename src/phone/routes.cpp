#include "knowledge/feeds/name_day.h"
#include "phone/actions/decisions.h"
#include "phone/actions/messages.h"
#include "phone/actions/new_records.h"
#include "phone/long_requests.h"
#include "phone/pictures.h"
#include "phone/views/chat.h"
#include "phone/views/choices.h"
#include "phone/views/home.h"
#include "runs/decision.h"

namespace phone {

namespace {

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
        {"POST", "/api/agent", create_agent},
        {"POST", "/api/cancel", cancel},
        {"POST", "/api/choice", choose_model},
        {"POST", "/api/decide", decide_run},
        {"POST", "/api/new-chat", start_chat},
        {"POST", "/api/post", decide_post},
        {"POST", "/api/project", create_project},
        {"POST", "/api/send", send},
        {"POST", "/api/todo", save_todo},
        {"POST", "/api/transcribe", transcribe},
        {"POST", "/api/transcribe-warm", warm_up_speech},
        {"POST", "/api/upload", upload},
        {"GET", "/api/avatar", agent_picture},
        {"GET", "/api/chat", chat},
        {"GET", "/api/choices", model_choices},
        {"GET", "/api/conversations", conversations},
        {"GET", "/api/image", image},
        {"GET", "/api/nameday", name_day},
        {"GET", "/api/project-icon", project_icon},
        {"GET", "/api/state", home},
    };
    return all;
}

}  // namespace phone
