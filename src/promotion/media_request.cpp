#include "promotion/media_request.h"

#include <algorithm>
#include <cmath>

#include "base/failure.h"
#include "base/text.h"
#include "media/video/options.h"
#include "promotion/brand.h"
#include "store/records.h"

namespace promotion {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;
using Source = MediaRequest::Source;

constexpr std::size_t max_sources = 12;
constexpr std::size_t max_formats = 3;
constexpr std::size_t max_title_length = 160;
constexpr std::int64_t max_slices = 10;

double read_number_option(const Json& options, const char* key, double fallback, double lowest,
                          double highest) {
    const Json& value = base::member(options, key);
    if (!value.is_null() && !value.is_number()) throw Failure{"Invalid media option"};
    const double number = value.is_null() ? fallback : value.get<double>();
    if (!std::isfinite(number) || number < lowest || number > highest)
        throw Failure{"Media option is outside its supported range"};
    return number;
}

pictures::Focus read_focus(const Json& options, pictures::Focus fallback) {
    return {read_number_option(options, "focusX", fallback.x, 0, 1),
            read_number_option(options, "focusY", fallback.y, 0, 1)};
}

// Returns nullopt if the member is missing, negative or not an integer.
std::optional<std::int64_t> read_unsigned(const Json& object, const char* key) {
    const Json& value = base::member(object, key);
    if (!value.is_number_integer() || value < 0) return std::nullopt;
    return base::integer(object, key);
}

std::vector<Source> read_sources(Connection& db, const fs::path& profile, const Json& job) {
    if (!base::member(job, "projectId").is_string()) throw Failure{"Missing media project"};
    const Json& ids = base::member(job, "sources");
    if (!ids.is_array()) throw Failure{"Choose source media"};
    if (ids.empty() || ids.size() > max_sources) throw Failure{"Choose 1–12 source files"};
    std::vector<Source> sources;
    for (const Json& id : ids) {
        const Record copy =
            load_record_strict(db, Table::attachments, id.is_string() ? id.get<std::string>() : "");
        if (!is_library_copy(copy) || base::member(*copy, "projectId") != job["projectId"])
            throw Failure{"Media belongs to another project or was removed"};
        sources.push_back({*copy, check_media_asset_path(profile, *copy), "", {}});
    }
    return sources;
}

bool is_title(const Json& text) {
    return text.is_string() && base::count_characters(text.get_ref<const std::string&>()) <= max_title_length;
}

// Sets the title of each source: its own, or else the common one.
void resolve_photo_titles(const Json& options, std::vector<Source>& sources) {
    const Json& common_title = base::member(options, "caption");
    if (common_title.is_string() && !is_title(common_title))
        throw Failure{"Titles may contain at most 160 characters"};
    const Json& per_source = base::member(options, "captions");
    if (options.contains("captions") && !per_source.is_object())
        throw Failure{"Photo titles must be keyed by source asset ID"};
    bool are_valid = per_source.size() <= max_sources;
    for (const auto& [id, title] : per_source.items()) {
        are_valid = are_valid && is_title(title) && std::ranges::any_of(sources, [&](const Source& source) {
                        return base::text_equals(source.copy, "id", id);
                    });
    }
    if (!are_valid) throw Failure{"Use titles up to 160 characters for the selected source IDs only"};
    for (Source& source : sources)
        source.title = base::text(per_source, base::text(source.copy, "id"), base::text(options, "caption"));
}

std::optional<MediaRequest::Logo> read_logo(Connection& db, const fs::path& profile, const Json& job) {
    Json logo_option = base::member(base::member(job, "options"), "logo");
    const std::string_view project = base::text(job, "projectId");
    if (logo_option == true) {
        const Record brand = load_brand(db, project);
        logo_option = {{"asset", brand ? base::text(*brand, "logoAsset") : ""},
                       {"position", brand ? base::member(*brand, "logoPosition") : Json()}};
    }
    const auto id = base::optional_text(logo_option, "asset");
    if (!id) return std::nullopt;
    check_logo(db, project, *id);
    MediaRequest::Logo logo{
        .file = check_media_asset_path(profile, *load_record_strict(db, Table::attachments, *id))};
    logo.position = base::text(logo_option, "position", logo.position);
    if (const auto size = read_unsigned(logo_option, "size"))
        logo.size = static_cast<unsigned>(std::min<std::int64_t>(*size, 100));
    return logo;
}

// Returns the number of slides to cut the photo into, 0 if it stays whole.
int read_slices(const Json& options, const std::vector<Source>& sources) {
    const std::int64_t slices = read_unsigned(base::member(options, "carousel"), "slices").value_or(0);
    if (slices == 0) return 0;
    if (slices == 1 || sources.size() != 1 || !sources.front().is_photo() ||
        base::member(options, "collage").is_object()) {
        throw Failure{
            "A carousel cut needs exactly ONE photo and 2-10 slices; several photos already give one slide "
            "each"};
    }
    return static_cast<int>(std::min(slices, max_slices));
}

MediaRequest::Kind read_kind(const MediaRequest& request) {
    const std::vector<Source>& sources = request.sources;
    const Json& options = request.options;
    const bool has_video = !std::ranges::all_of(sources, &Source::is_photo);
    if (request.slices > 0) return MediaRequest::slides;
    if (base::member(options, "collage").is_object()) {
        if (has_video || sources.size() < 2 || sources.size() > 9)
            throw Failure{"A collage needs 2-9 photos (no videos); for clips use slideshow=true"};
        return MediaRequest::collage;
    }
    if (base::member(options, "cover").is_object()) {
        if (!has_video || sources.size() != 1) throw Failure{"A cover is made from exactly one video"};
        return MediaRequest::cover;
    }
    const Json& transition = base::member(options, "transition");
    const bool is_joined = base::flag(options, "slideshow") || !transition.is_null();
    if (has_video && sources.size() > 1 && !is_joined) {
        throw Failure{
            "To join several clips or clips with photos, set slideshow=true (optionally with a transition)"};
    }
    const bool becomes_video = has_video || base::flag(options, "slideshow") ||
                               (sources.size() > 1 && is_joined && transition != false);
    return becomes_video ? MediaRequest::video : MediaRequest::photos;
}

}  // namespace

bool MediaRequest::needs_engine() const {
    return kind == cover || kind == video ||
           std::ranges::any_of(sources, [](const Source& source) { return !source.title.empty(); });
}

MediaRequest read_media_request(Connection& db, const fs::path& profile, const Json& job) {
    MediaRequest request;
    request.sources = read_sources(db, profile, job);
    const Json& formats = base::member(job, "formats");
    if (!formats.is_array()) throw Failure{"Choose output formats"};
    if (formats.empty() || formats.size() > max_formats) throw Failure{"Choose 1–3 output formats"};

    const Json& options = base::member(job, "options");
    request.options = options.is_object() ? options : Json::object();
    request.focus = read_focus(options, {});
    const Json& per_source = base::member(options, "focuses");
    for (Source& source : request.sources)
        source.focus = read_focus(base::member(per_source, base::text(source.copy, "id")), request.focus);
    media::parse_video_edit_options(options);
    resolve_photo_titles(request.options, request.sources);
    request.slices = read_slices(options, request.sources);
    request.logo = read_logo(db, profile, job);
    request.kind = read_kind(request);
    for (const Json& format : formats) {
        const std::string name = format.is_string() ? format.get<std::string>() : "";
        request.formats.push_back({name, pictures::picture_format_size(name)});
    }
    if (request.needs_engine()) {
        read_number_option(options, "start", 0, 0, 10'800);
        read_number_option(options, "duration", 15, 1, 180);
    }
    return request;
}

}  // namespace promotion
