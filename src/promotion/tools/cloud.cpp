#include <algorithm>

#include "base/failure.h"
#include "promotion/cloud/folders.h"
#include "promotion/connected_accounts/accounts.h"
#include "promotion/tools/tools.h"

// Tools for the folders in Google Drive, OneDrive or Dropbox that the run was given.
namespace media_tools {

namespace {

using store::Record;

constexpr const char* changed_message = "Cloud folder or account changed; prepare a new run";

// Returns the connected account. Fails if it has changed since the run was given it.
Record granted_source(const Call& call) {
    const Json id = call.text("accountId");
    const Json& sources = base::array(call.run, "mediaSources");
    const auto granted =
        std::ranges::find_if(sources, [&](const Json& source) { return base::member(source, "id") == id; });
    if (granted == sources.end()) throw Failure{"Cloud source was not granted to this run"};
    Record connection = connected_accounts::load_account(call.db, call.text("accountId"));
    const bool is_same = std::ranges::all_of(
        std::initializer_list<const char*>{"revision", "rootId", "driveId"}, [&](const char* member) {
            return base::member(*connection, member) == base::member(*granted, member);
        });
    const std::string project{base::text(*connection, "projectId")};
    if (!is_same || std::ranges::count(promotion::run_projects(call.run), project) == 0)
        throw Failure{changed_message};
    if (!promotion::project_media_access_enabled(call.db, project))
        throw Failure{"Enable this project's cloud media access first"};
    return connection;
}

}  // namespace

Json list_cloud_media(const Call& call) {
    return cloud::list_folder({call.profile, call.db}, *granted_source(call),
                              base::optional_text(call.arguments, "folder"),
                              base::optional_text(call.arguments, "cursor"));
}

Json import_cloud_media(const Call& call) {
    return cloud::import_media({call.profile, call.db}, *granted_source(call), std::string{call.text("id")},
                               call.run["id"]);
}

}  // namespace media_tools
