#include "phone/shown_images.h"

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

bool lists(const Json& task, const char* member, std::string_view path) {
    return std::ranges::any_of(base::array(task, member),
                               [&](const Json& item) { return base::is_text(item, "path", path); });
}

bool is_in_task_folders(const Json& task, std::string_view path) {
    return std::ranges::any_of(
        std::array{base::text(task, store::task::work_folder), base::text(task, store::task::work_copy),
                   base::text(base::member(task, "workingFolder"), "path")},
        [&](std::string_view folder) { return !folder.empty() && base::is_inside(path, folder); });
}

bool may_show(const Json& task, std::string_view asked, std::string_view path) {
    if (lists(task, "attachments", path) || lists(task, "generatedImages", path)) return true;
    return base::text(task, "output").find(asked) != std::string_view::npos && is_in_task_folders(task, path);
}

bool is_of_waiting_post(store::Connection& db, std::string_view path) {
    const auto posts =
        store::find_records(db, store::Table::attachments, {.kind = "post", .statuses = {"draft"}});
    return std::ranges::any_of(posts, [&](const store::Record& post) {
        return std::ranges::count(base::array(*post, "media"), Json(path)) > 0;
    });
}

}  // namespace

std::optional<fs::path> find_image_for_phone(store::Workspace& workspace, std::string_view asked) {
    if (!accounts::is_image_file_name(asked)) return std::nullopt;
    const std::string_view path = plain_path(asked);
    const auto mark = accounts::mark_of_picture(path);
    const accounts::AllRuns runs = accounts::run_figures(workspace);
    for (const auto& run : *runs | std::views::reverse) {
        if (!std::ranges::binary_search(run->pictures, mark)) continue;
        const store::Record task = store::load_row(*workspace.lock(), store::Table::tasks, run->row);
        if (task && may_show(*task, asked, path)) return path;
    }
    if (is_of_waiting_post(*workspace.lock(), path)) return path;
    return std::nullopt;
}

}  // namespace phone
