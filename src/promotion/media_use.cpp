#include "promotion/media_use.h"

#include <algorithm>
#include <deque>

#include "base/failure.h"
#include "promotion/media_files.h"
#include "store/agent_record.h"
#include "store/records.h"

namespace promotion {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_post_media = 4;
constexpr std::size_t max_revision_files = 13;  // the copy to revise and up to 12 sources

bool is_editable_post(const Record& record) {
    if (!record || !base::text_equals(*record, "kind", "post")) return false;
    const std::string_view status = base::text(*record, "status");
    return status == "draft" || status == "failed" || status == "rejected";
}

Record load_attachment(Connection& db, const Json& id) {
    return load_record(db, Table::attachments, id.is_string() ? id.get<std::string>() : "");
}

// Prefers the project stored in the post, because the run that wrote it may be gone.
Json stored_project_of_post(Connection& db, const Json& post, std::string_view run) {
    if (post.contains("projectId")) return post["projectId"];
    const Record task = load_record_strict(db, Table::tasks, run);
    if (!task) throw Failure{"Post project is unavailable"};
    return base::member(*task, "projectId");
}

// Returns null unless the post has an existing project. Without one, the post accepts media of any project.
Json project_of_post(Connection& db, const Json& post, std::string_view run) {
    Json project = stored_project_of_post(db, post, run);
    if (project.is_string() && load_record(db, Table::projects, project.get<std::string>())) return project;
    return nullptr;
}

void check_agent(Connection& db, std::string_view id, const Json& project) {
    const Record agent = load_record_strict(db, Table::agents, id);
    if (!agent || !store::does_promotion(db, *agent)) throw Failure{"Choose a promotion agent"};
    const Json& projects = base::array(*agent, "projects");
    if (std::ranges::count(projects, project) == 0)
        throw Failure{"Choose an agent assigned to this media's project"};
}

}  // namespace

fs::path library_copy_path(const store::Profile& profile, std::string_view id) {
    const Record copy = load_record_strict(*profile.workspace.lock(), Table::attachments, id);
    if (!is_library_copy(copy)) throw Failure{"Media not found"};
    return check_media_asset_path(profile.folder, *copy);
}

Json attach_to_post(const store::Profile& profile, const Json& choice) {
    Json post;
    {
        const auto db = profile.workspace.lock();
        const Record stored = load_attachment(*db, base::member(choice, "postId"));
        if (!is_editable_post(stored)) throw Failure{"Only unapproved posts can change media"};
        const Json project = project_of_post(*db, *stored, base::text(choice, "taskId"));
        const Json& ids = base::member(choice, "assetIds");
        if (!ids.is_array() || ids.size() > max_post_media) throw Failure{"Choose at most four files"};
        Json media = Json::array();
        for (const Json& id : ids) {
            const Record copy = load_attachment(*db, id);
            if (!is_library_copy(copy) || (!project.is_null() && base::member(*copy, "projectId") != project))
                throw Failure{"Media must belong to this post's project"};
            media.push_back(check_media_asset_path(profile.folder, *copy).string());
        }
        post = *stored;
        post["media"] = media;
        post["mediaDigest"] = nullptr;
        save_record(*db, Table::attachments, post);
    }
    profile.events("quarn:task-progress", {{"status", "posts-updated"}});
    return post;
}

Json set_media_access(Connection& db, const std::string& project, bool is_enabled) {
    require_existing_project(db, project);
    const Json row = {{"id", "promotion-media:" + project}, {"enabled", is_enabled}};
    save_record(db, Table::settings, row);
    return row;
}

Json collect_revision_sources(const store::Profile& profile, std::string_view copy, std::string_view agent) {
    const auto db = profile.workspace.lock();
    const Record revised = load_record_strict(*db, Table::attachments, copy);
    if (!is_library_copy(revised)) throw Failure{"Media not found"};
    const Json& project = base::member(*revised, "projectId");
    check_agent(*db, agent, project);

    Json sources = Json::array();
    std::vector<Json> seen;
    std::deque<Json> pending{base::member(*revised, "id")};
    while (!pending.empty() && seen.size() < max_revision_files) {
        const Json id = pending.front();
        pending.pop_front();
        if (std::ranges::count(seen, id) > 0) continue;
        seen.push_back(id);
        const Record found = load_attachment(*db, id);
        if (!is_library_copy(found) || base::member(*found, "projectId") != project) continue;
        sources.push_back({{"name", file_name_of(*found)},
                           {"path", check_media_asset_path(profile.folder, *found).string()}});
        const Json& origins = base::array(*found, "sources");
        pending.insert(pending.end(), origins.begin(), origins.end());
    }
    return sources;
}

}  // namespace promotion
