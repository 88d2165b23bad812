#include "phone/image_access.h"

#include <algorithm>
#include <ranges>

#include "accounts/run_figures.h"
#include "accounts/run_pictures.h"
#include "base/files.h"
#include "store/records.h"
#include "store/task_members.h"

namespace phone {

namespace {

namespace fs = std::filesystem;

// Returns the path of "file:///home/ann/a.png", or of "/C:/a.png" in records from Windows.
std::string_view plain_path(std::string_view path) {
    constexpr std::string_view scheme = "file://";
    if (path.starts_with(scheme)) path.remove_prefix(scheme.size());
    if (path.size() > 2 && path[0] == '/' && path[2] == ':') path.remove_prefix(1);
    return path;
}

bool contains_path(const Json& task, const char* member, std::string_view path) {
    return std::ranges::any_of(base::array(task, member),
                               [&](const Json& item) { return base::text_equals(item, "path", path); });
}

bool is_in_task_folders(const Json& task, std::string_view path) {
    return std::ranges::any_of(
        std::array{base::text(task, store::task::work_folder), base::text(task, store::task::work_copy),
                   base::text(base::member(task, "workingFolder"), "path")},
        [&](std::string_view folder) { return !folder.empty() && base::is_inside(path, folder); });
}

bool is_visible(const Json& task, std::string_view requested_path, std::string_view path) {
    if (contains_path(task, "attachments", path) || contains_path(task, "generatedImages", path)) return true;
    return base::text(task, "output").find(requested_path) != std::string_view::npos &&
           is_in_task_folders(task, path);
}

bool is_in_draft_post(store::Connection& db, std::string_view path) {
    const auto posts =
        store::find_records(db, store::Table::attachments, {.kind = "post", .statuses = {"draft"}});
    return std::ranges::any_of(posts, [&](const store::Record& post) {
        return std::ranges::count(base::array(*post, "media"), Json(path)) > 0;
    });
}

}  // namespace

std::optional<fs::path> find_image_for_phone(store::Workspace& workspace, std::string_view requested_path) {
    if (!accounts::is_image_file_name(requested_path)) return std::nullopt;
    const std::string_view path = plain_path(requested_path);
    const auto hash = accounts::hash_picture_path(path);
    const accounts::AllRuns runs = accounts::run_figures(workspace);
    for (const auto& run : *runs | std::views::reverse) {
        if (!std::ranges::binary_search(run->pictures, hash)) continue;
        const store::Record task = store::load_row(*workspace.lock(), store::Table::tasks, run->row);
        if (task && is_visible(*task, requested_path, path)) return path;
    }
    if (is_in_draft_post(*workspace.lock(), path)) return path;
    return std::nullopt;
}

}  // namespace phone
