// Commands for the media library of promotion, the jobs that create new copies, and the media engine that
// they need.
#include "app/commands/areas.h"
#include "app/services.h"
#include "app/session.h"
#include "attachments/previews.h"
#include "base/failure.h"
#include "base/text.h"
#include "media/engine.h"
#include "promotion/media_files.h"
#include "promotion/media_use.h"
#include "store/records.h"

namespace app {

namespace {

using store::Connection;

Json engine_status(Session& session, const Json&) {
    return media::engine_status(session.folder());
}
Json install_engine(Session& session, const Json&) {
    return media::install_engine(session.folder());
}

std::string project_in(const Json& payload) {
    return std::string{base::text(payload, "projectId")};
}
std::string id_in(const Json& payload) {
    return std::string{base::text(payload, "id")};
}

// The library

Json list_library(Connection& db, const Json& payload) {
    promotion::require_existing_project(db, project_in(payload));
    return promotion::list_project_media(db, project_in(payload));
}

Json import_files(Services& services, const Json& payload) {
    promotion::require_existing_project(*services.workspace->lock(), project_in(payload));
    return promotion::choose_local_media_files(services.profile, project_in(payload));
}

Json import_paths(Services& services, const Json& payload) {
    const Json& raw_paths = base::member(payload, "paths");
    if (!raw_paths.is_array() || raw_paths.size() > 20) throw Failure{"Choose at most twenty media files"};
    const std::vector<std::string> paths = base::texts(payload, "paths");
    if (paths.size() != raw_paths.size()) throw Failure{"Invalid dropped path"};
    return promotion::import_chosen_media_files(services.profile, project_in(payload),
                                                {paths.begin(), paths.end()});
}

Json import_bytes(Services& services, const Json& payload) {
    constexpr std::size_t max_base64_length = 22'369'624;  // 16 MiB in Base64
    const std::string name = required_text(payload, "name", "Missing attachment name");
    const std::string bytes = required_text(payload, "base64", "Dropped attachment exceeds the 16 MiB limit");
    if (bytes.size() > max_base64_length) throw Failure{"Dropped attachment exceeds the 16 MiB limit"};
    return promotion::import_dropped_media(services.profile, project_in(payload), name, bytes);
}

Json remove_copy(Services& services, const Json& payload) {
    promotion::remove_media_library_copy(services.profile, id_in(payload));
    return true;
}

Json export_copy(Services& services, const Json& payload) {
    const auto saved = promotion::export_media_library_copy(services.profile, id_in(payload));
    return saved ? Json(base::valid_utf8(saved->native())) : Json();
}

Json show_copy(Services& services, const Json& payload) {
    const std::filesystem::path file = promotion::library_copy_path(services.profile, id_in(payload));
    services.profile.desktop.allow_for_page(file);
    return file.string();
}

// Use by posts and agents

Json attach_to_post(Services& services, const Json& payload) {
    return promotion::attach_to_post(services.profile, payload);
}
Json set_policy(Connection& db, const Json& payload) {
    return promotion::set_media_access(db, project_in(payload), base::flag(payload, "enabled"));
}
Json revision_sources(Services& services, const Json& payload) {
    Json sources =
        promotion::collect_revision_sources(services.profile, id_in(payload), base::text(payload, "agentId"));
    for (Json& source : sources)
        source["path"] = attachments::save_named_copy(services.profile.folder, base::text(source, "path"),
                                                      base::text(source, "name"));
    return sources;
}

// Jobs

Json load_job(Connection& db, const Json& payload) {
    return promotion::load_media_job(db, id_in(payload));
}

Json list_jobs(Connection& db, const Json& payload) {
    const auto run = base::optional_text(payload, "runId");
    if (!run) {
        promotion::require_existing_project(db, project_in(payload));
        return promotion::list_media_jobs(db, "projectId", project_in(payload));
    }
    if (!store::has_record(db, store::Table::tasks, *run)) throw Failure{"Media run unavailable"};
    return promotion::list_media_jobs(db, "runId", *run);
}

Json list_run_outputs(Connection& db, const Json& payload) {
    const auto run = base::optional_text(payload, "runId");
    if (!run) throw Failure{"Choose a media run"};
    return promotion::run_outputs(db, *run);
}

Json start_job(Services& services, const Json& payload) {
    return services.media.start(payload);
}

Json cancel_job(Services& services, const Json& payload) {
    services.media.cancel(id_in(payload));
    return true;
}

}  // namespace

std::vector<Command> media_commands() {
    return {
        {"promotion_media_action", action_and_payload,
         Actions{"Unknown media action",
                 {
                     {"attach", attach_to_post},
                     {"cancel", cancel_job},
                     {"engine", engine_status},
                     {"export", export_copy},
                     {"import", import_files},
                     {"importBytes", import_bytes},
                     {"importPaths", import_paths},
                     {"installEngine", install_engine},
                     {"job", load_job},
                     {"jobs", list_jobs},
                     {"list", list_library},
                     {"policy", set_policy},
                     {"remove", remove_copy},
                     {"revisionSources", revision_sources},
                     {"runOutputs", list_run_outputs},
                     {"show", show_copy},
                     {"start", start_job},
                 }}},
    };
}

}  // namespace app
