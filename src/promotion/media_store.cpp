#include "promotion/media_store.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "store/records.h"

namespace promotion {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

bool lists_id(const Json& record, const char* member, std::string_view id) {
    return std::ranges::any_of(base::array(record, member), [&](const Json& entry) { return entry == id; });
}

}  // namespace

fs::path library_folder(const fs::path& profile) {
    return profile / "promotion-media" / "assets";
}

MediaWrite::MediaWrite(Connection& db) {
    base::or_fail("Media storage is busy", [&] { savepoint_.emplace(db, "promotion_media_write"); });
}

void MediaWrite::release() {
    base::or_fail("Cannot finish media storage", [&] { savepoint_->release(); });
}

void require_existing_project(Connection& db, std::string_view project) {
    if (project.empty() || !store::has_record(db, Table::projects, project))
        throw Failure{"Choose an existing project"};
}

bool is_library_copy(const Record& record) {
    return record && base::text_equals(*record, "kind", library_copy_kind);
}

bool is_project_picture(const Record& record, std::string_view project) {
    return is_library_copy(record) && base::text_equals(*record, "projectId", project) &&
           base::text_equals(*record, "type", "image");
}

std::vector<Record> media_records(Connection& db) {
    return find_records(db, Table::attachments, {.id_prefix = "media-"});
}

std::vector<Record> project_copies(Connection& db, std::string_view project) {
    if (project.empty()) return {};
    std::vector<Record> copies = find_records(
        db, Table::attachments, {.id_prefix = "media-", .kind = library_copy_kind, .project = project});
    if (copies.size() > max_library_copies) copies.resize(max_library_copies);
    return copies;
}

fs::path check_media_asset_path(const fs::path& profile, const Json& copy) {
    const fs::path library =
        base::or_fail("Media library unavailable", [&] { return fs::canonical(library_folder(profile)); });
    const auto stored = base::optional_text(copy, "path");
    if (!stored) throw Failure{"Missing asset path"};
    const fs::path file = base::or_fail("Media file is unavailable", [&] { return fs::canonical(*stored); });
    std::error_code error;
    if (!base::is_inside(file, library) || !fs::is_regular_file(file, error))
        throw Failure{"Media asset is outside its library"};
    return file;
}

void check_media_library_limit(Connection& db, std::string_view project, std::uint64_t bytes) {
    const std::vector<Record> copies = project_copies(db, project);
    std::uint64_t remaining = max_library_bytes;
    bool fits = copies.size() < max_library_copies;
    const auto reserve = [&](std::uint64_t size) {
        fits = fits && size <= remaining;
        remaining -= std::min(remaining, size);
    };
    for (const Record& copy : copies) {
        reserve(static_cast<std::uint64_t>(std::max<std::int64_t>(base::integer(*copy, "bytes"), 0)));
    }
    reserve(bytes);
    if (!fits) {
        throw Failure{
            "Project media library reached its limit (500 files / 2 GB). Export and remove unused copies "
            "first"};
    }
}

void save_media_asset_within_limit(Connection& db, const Json& copy) {
    MediaWrite write{db};
    check_media_library_limit(db, base::text(copy, "projectId"),
                              static_cast<std::uint64_t>(base::integer(copy, "bytes")));
    save_record(db, Table::attachments, copy);
    write.release();
}

Json agent_of_run(Connection& db, const Json& run) {
    const Record task =
        run.is_string() ? load_record(db, Table::tasks, run.get_ref<const std::string&>()) : nullptr;
    return task ? base::member(*task, "agentId") : Json();
}

std::vector<std::string> run_projects(const Json& task) {
    std::vector<std::string> projects = base::texts(task, "mediaProjects");
    const std::string own_project{base::text(task, "projectId")};
    if (!own_project.empty() && std::ranges::count(projects, own_project) == 0)
        projects.insert(projects.begin(), own_project);
    return projects;
}

bool project_media_access_enabled(Connection& db, std::string_view project) {
    try {
        const Record row =
            store::load_record_strict(db, Table::settings, "promotion-media:" + std::string{project});
        return !row || base::flag(*row, "enabled", true);
    } catch (const Failure&) {
        return false;  // the setting is unreadable, so access is denied
    }
}

bool asset_granted_to_run(Connection& db, const Json& task, const Record& record) {
    if (!is_library_copy(record)) return false;
    const std::string_view project = base::text(*record, "projectId");
    if (std::ranges::count(run_projects(task), project) == 0) return false;
    const std::string_view id = base::text(*record, "id");
    const std::string_view run = base::text(task, "id");
    const bool is_own = !run.empty() && base::text_equals(*record, "runId", run);
    if (is_own && base::flag(*record, "chatMedia")) return true;
    if (lists_id(task, "mediaChatAssets", id)) return true;
    return (is_own || lists_id(task, "mediaAssets", id)) && project_media_access_enabled(db, project);
}

}  // namespace promotion
