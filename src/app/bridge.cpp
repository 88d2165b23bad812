#include "app/bridge.h"

#include <algorithm>
#include <fmt/core.h>

#include "app/access.h"
#include "app/command.h"
#include "attachments/kinds.h"
#include "base/at_work.h"
#include "base/failure.h"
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

// Overloads of carry_out(): each passes to the command's function the objects that it takes.
template <class Given>
Json carry_out(Json (*run)(Session&, const Given&), const Command&, Session& session, const Given& given) {
    return run(session, given);
}

template <class Given>
Json carry_out(Json (*run)(Services&, const Given&), const Command& command, Session& session,
               const Given& given) {
    return run(services_for(command, session), given);
}

Json carry_out(Json (*run)(store::Connection&, const Json&), const Command& command, Session& session,
               const Json& payload) {
    const auto db = services_for(command, session).workspace->lock();
    return run(*db, payload);
}

Json carry_out(const Actions& actions, const Command& command, Session& session, const Arguments& arguments) {
    const auto action = std::ranges::find(actions.list, arguments.text("action"), &Action::name);
    if (action == actions.list.end()) throw Failure{actions.unknown};
    const bool has_payload = std::ranges::count(command.keys, std::string_view{"payload"}, &Key::name) > 0;
    const Json& payload = has_payload ? arguments.json("payload") : arguments.all();
    return std::visit([&](auto run) { return carry_out(run, command, session, payload); }, action->run);
}

Json run(Session& session, const Command& command, const std::string& given) {
    const Arguments arguments{command.name, command.keys, base::read_json(given).value_or(Json{})};
    return std::visit([&](const auto& run) { return carry_out(run, command, session, arguments); },
                      command.run);
}

Answer answer(Session& session, const Command& command, const std::string& arguments) {
    const auto is_damaged = [&] {
        return store::came_upon_damage(session.folder() / health::workspace_file) && session.services();
    };
    is_damaged();  // clears damage noted by earlier calls on this thread
    try {
        return {false, base::write_json(run(session, command, arguments))};
    } catch (const std::exception& failure) {
        if (is_damaged()) return {true, store::damage_found};
        return {true, base::valid_utf8(failure.what())};  // it may contain a file name that is not UTF-8
    }
}

// Pictures of the media library and of posts. `address` is followed by the name of the picture.
struct Media {
    std::string_view address;
    std::string (*draw)(const store::Profile& profile, const std::string& name);
    bool changes = false;
};
constexpr Media all_media[] = {
    {"/bridge/media/small/", promotion::small_picture},
    {"/bridge/media/large/", promotion::large_picture},
    {"/bridge/media/post/", publishing::picture_of_post, true},
};

assets::Response show_media(Session& session, const Media& media, std::string_view path) {
    const std::string name{path.substr(media.address.size())};
    try {
        if (Services* const services = session.services())
            return {
                .type = "image/jpeg", .body = media.draw(services->profile, name), .changes = media.changes};
    } catch (const std::exception&) {
        // The page shows a placeholder instead.
    }
    return {.status = 404, .type = "text/plain"};
}

assets::Response show_board_picture(Session& session, std::string_view name) {
    Services* const services = session.services();
    auto picture = services ? vision::read_board_picture(services->profile.folder, name) : std::nullopt;
    if (!picture) return {.status = 404, .type = "text/plain"};
    return {.type = std::string{attachments::picture_type(name)}, .body = std::move(*picture)};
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
        const base::AtWork entry{known->name};
        reply(answer(session_, *known, arguments));
    });
}

std::optional<assets::Response> Bridge::file(std::string_view path) const {
    if (path.starts_with(browser::picture_address)) {
        Services* const services = session_.services();
        std::string picture = services ? services->browsers.picture(path) : "";
        if (picture.empty()) return assets::Response{.status = 404, .type = "text/plain"};
        return assets::Response{.type = "image/png", .body = std::move(picture), .changes = true};
    }
    for (const Media& media : all_media) {
        if (path.starts_with(media.address)) return show_media(session_, media, path);
    }
    if (path.starts_with(vision::picture_address))
        return show_board_picture(session_, path.substr(vision::picture_address.size()));
    if (!path.starts_with(store::picture_address)) return std::nullopt;
    std::optional<std::string> found;
    if (Services* const services = session_.services())
        found = store::find_picture(*services->workspace->lock(), path);
    std::optional<store::Picture> picture = store::read_picture(found.value_or(""));
    if (!picture) return assets::Response{.status = 404, .type = "text/plain"};
    return assets::Response{.type = std::move(picture->type), .body = std::move(picture->bytes)};
}

bool Bridge::wait(std::chrono::milliseconds most) {
    const auto deadline = std::chrono::steady_clock::now() + most;
    return quick_.wait_until(deadline) && others_.wait_until(deadline);
}

}  // namespace app
