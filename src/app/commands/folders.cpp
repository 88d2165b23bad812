// Commands for the folder in which agents keep their files.
#include "platform/folders.h"

#include "app/commands/areas.h"
#include "app/services.h"
#include "app/session.h"
#include "base/failure.h"
#include "folders/common_folder.h"
#include "folders/work_folder.h"
#include "net/url.h"
#include "platform/opener.h"
#include "store/records.h"

namespace app {

namespace {

using store::Table;

Json status(Services& services, const Json&) {
    const std::filesystem::path& profile = services.profile.folder;
    return folders::common_folder_status(*services.workspace->lock(), profile);
}

Json preview(Services& services, const Json& payload) {
    const std::string folder = required_text(payload, "path", "Choose a working folder");
    return folders::preview_common_folder(*services.workspace->lock(), services.profile.folder, folder);
}

Json apply(Services& services, const Json& payload) {
    const auto db = services.workspace->lock();
    if (!services.active.keys().empty())
        throw Failure{"Finish or cancel active tasks before changing the working folder"};
    const std::string folder = required_text(payload, "path", "Choose a working folder");
    const std::string digest = required_text(payload, "digest", "Preview first");
    return folders::apply_common_folder(*db, services.profile.folder, folder, digest,
                                        base::flag(payload, "confirmed"));
}

Json defer_onboarding(store::Connection& db, const Json&) {
    store::save_record(db, Table::settings, {{"id", "workspace-folder-onboarding"}, {"deferred", true}});
    return true;
}

std::string folder_of(Services& services, const Json& payload) {
    const auto db = services.workspace->lock();
    const std::string folder =
        folders::work_folder(*db, base::text(payload, "projectId"), services.profile.folder).string();
    if (folder.find('"') != std::string::npos) throw Failure{"Unsupported folder name"};
    return folder;
}

Json open(Services& services, const Json& payload) {
    const std::string folder = folder_of(services, payload);
    if (!services.profile.desktop.open(folder)) throw Failure{"Cannot open the folder"};
    return {{"path", folder}};
}

Json terminal(Services& services, const Json& payload) {
    const std::string folder = folder_of(services, payload);
    const std::string shell = platform::environment("SHELL").value_or("/bin/sh");
    platform::open_in_terminal({.arguments = {shell}, .folder = folder}, "Cannot open the folder");
    return {{"path", folder}};
}

Json browse(Services& services, const Json& payload) {
    const std::optional<net::Url> url = net::parse_url(base::text(payload, "url"));
    if (!url) throw Failure{"Enter a web address like https://example.com"};
    if ((url->scheme != "https" && url->scheme != "http") || url->has_login)
        throw Failure{"Only http(s) web addresses can be opened"};
    const std::string url_text = url->text() + (url->fragment.empty() ? "" : "#" + url->fragment);
    if (!services.profile.desktop.open(url_text)) throw Failure{"Cannot open the browser"};
    return {{"url", url_text}};
}

}  // namespace

std::vector<Command> folder_commands() {
    return {
        {"workspace_folder_action", action_and_payload,
         Actions{"Unsupported working-folder action",
                 {
                     {"status", status},
                     {"preview", preview},
                     {"apply", apply},
                     {"later", defer_onboarding},
                     {"open", open},
                     {"terminal", terminal},
                     {"browse", browse},
                 }}},
    };
}

}  // namespace app
