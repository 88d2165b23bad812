#include "app/bridge.h"

#include <fmt/core.h>

#include "app/access.h"
#include "app/command.h"
#include "base/failure.h"
#include "base/text.h"

namespace app {

namespace {

Json run(Session& session, const Command& command, const std::string& given) {
    const Arguments arguments{command.name, command.keys, base::read_json(given).value_or(Json{})};
    if (const auto* runs_always = std::get_if<Json (*)(Session&, const Arguments&)>(&command.run)) {
        return (*runs_always)(session, arguments);
    }
    Services* const services = session.services();
    if (!services) {
        throw Failure{fmt::format("state not managed for field `services` on command `{}`", command.name)};
    }
    return std::get<Json (*)(Services&, const Arguments&)>(command.run)(*services, arguments);
}

Answer answer(Session& session, const Command& command, const std::string& arguments) {
    try {
        return {false, base::write_json(run(session, command, arguments))};
    } catch (const std::exception& failure) {
        return {true, base::valid_utf8(failure.what())};  // it may name a file
    }
}

}  // namespace

void Bridge::call(std::string_view origin, std::string_view window, std::string_view command,
                  std::string arguments, Reply reply) {
    const Command* const known = find_command(command);
    std::string refusal;
    if (!is_allowed(origin, window, command)) {
        refusal = fmt::format("Command {} not allowed by ACL", command);
    } else if (!known) {
        refusal = fmt::format("Command {} not found", command);
    }
    if (!refusal.empty()) {
        others_.run([refusal = std::move(refusal), reply = std::move(reply)] { reply({true, refusal}); });
        return;
    }
    Workers& workers = known->quick ? quick_ : others_;
    workers.run([this, known, arguments = std::move(arguments), reply = std::move(reply)] {
        reply(answer(session_, *known, arguments));
    });
}

bool Bridge::wait(std::chrono::milliseconds most) {
    const auto deadline = std::chrono::steady_clock::now() + most;
    return quick_.wait_until(deadline) && others_.wait_until(deadline);
}

}  // namespace app
