// Commands for accounts of other services: cloud storage, mailboxes and social networks.
#include "app/commands/areas.h"
#include "app/services.h"
#include "promotion/cloud/folders.h"
#include "promotion/connected_accounts/accounts.h"

namespace app {

namespace {

std::string id_in(const Json& payload) {
    return std::string{base::text(payload, "id")};
}

store::Record account_in(Services& services, const Json& payload) {
    return connected_accounts::load_account(*services.workspace->lock(), id_in(payload));
}

Json catalog(Session&, const Json&) {
    return connected_accounts::list_services();
}
Json list(store::Connection& db, const Json&) {
    return connected_accounts::list_accounts(db);
}
Json check(Services& services, const Json& payload) {
    return connected_accounts::check_account(services.profile, id_in(payload));
}

// Signing in

Json connect(Services& services, const Json& payload) {
    const Json& channel = base::member(payload, "channel");
    return channel.is_object() ? services.browser_sign_ins.connect_channel(channel)
                               : services.browser_sign_ins.connect(id_in(payload));
}
Json session(Services& services, const Json& payload) {
    return services.browser_sign_ins.status(id_in(payload));
}
Json cancel(Services& services, const Json& payload) {
    return services.browser_sign_ins.cancel(id_in(payload));
}

// Folders in the cloud

Json list_files(Services& services, const Json& payload) {
    return cloud::list_folder(services.profile, *account_in(services, payload),
                              base::optional_text(payload, "folder"), base::optional_text(payload, "cursor"));
}
Json browse_files(Services& services, const Json& payload) {
    return cloud::browse(services.profile, *account_in(services, payload),
                         base::optional_text(payload, "folder"), base::optional_text(payload, "cursor"));
}
Json select_folder(Services& services, const Json& payload) {
    return cloud::choose_folder(services.profile, *account_in(services, payload),
                                required_text(payload, "folder", "Choose a folder"));
}
Json import_file(Services& services, const Json& payload) {
    return cloud::import_media(services.profile, *account_in(services, payload),
                               std::string{base::text(payload, "fileId")});
}

}  // namespace

std::vector<Command> connected_account_commands() {
    return {
        {"promotion_account_action", action_and_payload,
         Actions{"Unknown account connection action",
                 {
                     {"catalog", catalog},
                     {"list", list},
                     {"save", connected_accounts::save_account},
                     {"check", check},
                     {"disconnect", connected_accounts::disconnect},
                     {"createChannel", connected_accounts::create_channel},
                     {"connect", connect},
                     {"session", session},
                     {"cancel", cancel},
                     {"listFiles", list_files},
                     {"browseFiles", browse_files},
                     {"selectFolder", select_folder},
                     {"importFile", import_file},
                 }}},
    };
}

}  // namespace app
