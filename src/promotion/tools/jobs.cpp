#include <algorithm>

#include "base/failure.h"
#include "promotion/brand.h"
#include "promotion/media_jobs.h"
#include "promotion/tools/tools.h"

// Tools that start media jobs. They return at once, and the agent follows the job with media_job.
namespace media_tools {

namespace {

using store::Record;

Json start_job(const Call& call, const Json& project, Json sources, Json formats, Json options) {
    return promotion::create_media_job(call.db, {{"projectId", project},
                                                 {"runId", call.run["id"]},
                                                 {"sources", std::move(sources)},
                                                 {"formats", std::move(formats)},
                                                 {"options", std::move(options)}});
}

Record granted_video(const Call& call, const char* error_message) {
    if (!base::member(call.arguments, "source").is_string()) throw Failure{"Choose one source video"};
    Record video = call.media(call.text("source"));
    if (!base::text_equals(*video, "type", "video")) throw Failure{error_message};
    call.file_of(*video);
    return video;
}

// Returns the project of the sources. Fails if they belong to several.
Json project_of(const Call& call, const Json& sources) {
    if (!sources.is_array() || sources.empty()) throw Failure{"Choose library asset IDs"};
    Json project;
    for (const Json& source : sources) {
        const Record media = call.media(source.is_string() ? source.get<std::string>() : "");
        call.file_of(*media);
        const Json& media_project = base::member(*media, "projectId");
        if (!project.is_null() && project != media_project) {
            throw Failure{"Use sources from one project per media job; make a separate job for each brand"};
        }
        project = media_project;
    }
    return project;
}

Json brand_logo(const Call& call, const std::string& project) {
    const Record brand = promotion::load_brand(call.db, project);
    const auto logo = brand ? base::optional_text(*brand, "logoAsset") : std::nullopt;
    if (!logo) throw Failure{"No brand logo saved: call set_brand with logoAsset first"};
    return {{"asset", *logo}, {"position", base::text(*brand, "logoPosition", "bottom-right")}};
}

// The agent sees the logo in the result, so it must be from the project's library.
Json choose_logo(const Call& call, const std::string& project, const Json& logo_option) {
    if (logo_option != true && !logo_option.is_object()) return logo_option;
    Json logo = logo_option;
    if (!logo_option.is_object() || !logo_option.contains("asset")) {
        logo = brand_logo(call, project);
        if (logo_option.is_object()) logo.update(logo_option);
    }
    promotion::check_logo(call.db, project, base::text(logo, "asset"));
    return logo;
}

}  // namespace

Json prepare_media(const Call& call) {
    const Json& sources = base::member(call.arguments, "sources");
    const Json project = project_of(call, sources);
    Json options = base::member(call.arguments, "options");
    if (options.is_object() && options.contains("logo"))
        options["logo"] = choose_logo(call, project, options["logo"]);
    return start_job(call, project, sources, base::member(call.arguments, "formats"), std::move(options));
}

Json make_cover(const Call& call) {
    const Record video =
        granted_video(call, "make_cover needs a video; use prepare_media with a caption for photos");
    Json options{{"cover", Json::object()}};
    if (const Json& time = base::member(call.arguments, "time"); time.is_number())
        options["cover"]["time"] = time;
    for (const char* const name : {"caption", "fit", "focusX", "focusY"})
        if (const Json& value = base::member(call.arguments, name); !value.is_null()) options[name] = value;
    const Json& formats = base::member(call.arguments, "formats");
    return start_job(call, (*video)["projectId"], Json::array({(*video)["id"]}),
                     formats.is_array() ? formats : Json::array({"portrait"}), std::move(options));
}

Json repurpose_video(const Call& call) {
    const Record video = granted_video(call, "repurpose_video needs a video");
    const Json& duration = base::member(call.arguments, "duration");
    Json options{{"duration", duration.is_number_unsigned()
                                  ? std::clamp<std::uint64_t>(duration.get<std::uint64_t>(), 5, 90)
                                  : 30},
                 {"fit", base::text(call.arguments, "fit", "fill")}};
    if (const Json& start = base::member(call.arguments, "start"); start.is_number())
        options["start"] = start;
    if (base::flag(call.arguments, "autoCaptions")) options["autoCaptions"] = true;
    return start_job(call, (*video)["projectId"], Json::array({(*video)["id"]}),
                     Json::array({"portrait", "feed", "landscape"}), std::move(options));
}

}  // namespace media_tools
