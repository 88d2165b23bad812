#include "app/bridge.h"

#include <algorithm>
#include <fmt/core.h>

#include "app/access.h"
#include "app/command.h"
#include "attachments/file_types.h"
#include "base/failure.h"
#include "base/running_task.h"
#include "base/text.h"
#include "browser/browsers.h"
#include "promotion/publishing/post_pictures.h"
#include "promotion/small_pictures.h"
#include "store/damage.h"
#include "store/health/database_files.h"
#include "store/page/pictures.h"
#include "vision/pictures.h"

namespace app {

namespace {

Services& services_for(const Command& command, Session& session) {
    if (Services* const services = session.services()) return *services;
    throw Failure{fmt::format("state not managed for field `services` on command `{}`", command.name)};
}

// Overloads of invoke(): each passes to the command's function the objects that it takes.
template <class Input>
Json invoke(Json (*run)(Session&, const Input&), const Command&, Session& session, const Input& input) {
    return run(session, input);
}

template <class Input>
Json invoke(Json (*run)(Services&, const Input&), const Command& command, Session& session,
            const Input& input) {
    return run(services_for(command, session), input);
}

Json invoke(Json (*run)(store::Connection&, const Json&), const Command& command, Session& session,
            const Json& payload) {
    const auto db = services_for(command, session).workspace->lock();
    return run(*db, payload);
}

Json invoke(const Actions& actions, const Command& command, Session& session, const Arguments& arguments) {
    const auto action = std::ranges::find(actions.list, arguments.text("action"), &Action::name);
    if (action == actions.list.end()) throw Failure{actions.unknown};
    const bool has_payload = std::ranges::count(command.keys, std::string_view{"payload"}, &Key::name) > 0;
    const Json& payload = has_payload ? arguments.json("payload") : arguments.all();
    return std::visit([&](auto run) { return invoke(run, command, session, payload); }, action->run);
}

Json run(Session& session, const Command& command, const std::string& input) {
    const Arguments arguments{command.name, command.keys, base::parse_json(input).value_or(Json{})};
    return std::visit([&](const auto& run) { return invoke(run, command, session, arguments); }, command.run);
}

CallResult execute_command(Session& session, const Command& command, const std::string& arguments) {
    const auto is_damaged = [&] {
        return store::has_detected_damage(session.folder() / health::workspace_file) && session.services();
    };
    is_damaged();  // clears damage recorded by earlier calls on this thread
    try {
        return {false, base::serialize_json(run(session, command, arguments))};
    } catch (const std::exception& failure) {
        if (is_damaged()) return {true, store::damage_failure};
        return {true, base::valid_utf8(failure.what())};  // it may contain a file name that is not UTF-8
    }
}

// Pictures of the media library and of posts. `url_prefix` is followed by the name of the picture.
struct PictureRoute {
    std::string_view url_prefix;
    std::string (*load)(const store::Profile& profile, const std::string& name);
    bool may_change = false;
};
constexpr PictureRoute picture_routes[] = {
    {"/bridge/media/small/", promotion::small_picture},
    {"/bridge/media/large/", promotion::large_picture},
    {"/bridge/media/post/", publishing::post_picture, true},
};

assets::Response serve_picture(Session& session, const PictureRoute& media, std::string_view path) {
    const std::string name{path.substr(media.url_prefix.size())};
    try {
        if (Services* const services = session.services())
            return {.type = "image/jpeg",
                    .body = media.load(services->profile, name),
                    .may_change = media.may_change};
    } catch (const std::exception&) {
        // The page shows a placeholder instead.
    }
    return {.status = 404, .type = "text/plain"};
}

assets::Response serve_board_picture(Session& session, std::string_view name) {
    Services* const services = session.services();
    auto picture = services ? vision::read_board_picture(services->profile.folder, name) : std::nullopt;
    if (!picture) return {.status = 404, .type = "text/plain"};
    return {.type = std::string{attachments::picture_type(name)}, .body = std::move(*picture)};
}

}  // namespace

void Bridge::call(std::string_view origin, std::string_view window, std::string_view command,
                  std::string arguments, Reply reply) {
    const Command* const known = find_command(command);
    std::string error;
    if (!is_allowed(origin, window, command)) {
        error = fmt::format("Command {} not allowed by ACL", command);
    } else if (!known) {
        error = fmt::format("Command {} not found", command);
    }
    if (!error.empty()) {
        others_.run([message = std::move(error), reply = std::move(reply)] { reply({true, message}); });
        return;
    }
    ThreadPool& workers = known->quick ? quick_ : others_;
    workers.run([this, known, arguments = std::move(arguments), reply = std::move(reply)] {
        const base::RunningTask entry{known->name};
        reply(execute_command(session_, *known, arguments));
    });
}

std::optional<assets::Response> Bridge::file(std::string_view path) const {
    if (path.starts_with(browser::picture_url_prefix)) {
        Services* const services = session_.services();
        std::string picture = services ? services->browsers.picture(path) : "";
        if (picture.empty()) return assets::Response{.status = 404, .type = "text/plain"};
        return assets::Response{.type = "image/png", .body = std::move(picture), .may_change = true};
    }
    for (const PictureRoute& media : picture_routes) {
        if (path.starts_with(media.url_prefix)) return serve_picture(session_, media, path);
    }
    if (path.starts_with(vision::picture_url_prefix))
        return serve_board_picture(session_, path.substr(vision::picture_url_prefix.size()));
    if (!path.starts_with(store::picture_url_prefix)) return std::nullopt;
    std::optional<std::string> found;
    if (Services* const services = session_.services())
        found = store::find_picture(*services->workspace->lock(), path);
    std::optional<store::Picture> picture = store::read_picture(found.value_or(""));
    if (!picture) return assets::Response{.status = 404, .type = "text/plain"};
    return assets::Response{.type = std::move(picture->type), .body = std::move(picture->bytes)};
}

bool Bridge::wait(std::chrono::milliseconds timeout) {
    const auto deadline = std::chrono::steady_clock::now() + timeout;
    return quick_.wait_until_idle(deadline) && others_.wait_until_idle(deadline);
}

}  // namespace app
