#include "accounts/api_key.h"
#include "accounts/check.h"
#include "accounts/import_account.h"
#include "accounts/refresh.h"
#include "app/commands/areas.h"
#include "app/services.h"
#include "platform/login_shell.h"

namespace app {

namespace {

Json save_api_key(Services& services, const Arguments& arguments) {
    accounts::save_api_key(*services.workspace, arguments.text("id"), arguments.text("key"));
    return nullptr;
}

Json check_account(Services& services, const Arguments& arguments) {
    return accounts::check_account(*services.workspace, services.accounts, arguments.text("id"));
}

Json refresh_account(Services& services, const Arguments& arguments) {
    return accounts::refresh_account(*services.workspace, services.accounts, arguments.text("id"),
                                     arguments.optional_boolean("force").value_or(false));
}

Json silent_shell(Services&, const Arguments&) {
    const auto shell = platform::failed_shell();
    return shell ? Json(*shell) : Json();
}

Json import_account(Services& services, const Arguments& arguments) {
    return accounts::account_for_import(*services.workspace->lock(), arguments.text("provider"));
}

std::string id_of(const Json& payload) {
    return std::string{base::text(payload, "id")};
}

Json start_sign_in(Services& services, const Json& payload) {
    return services.sign_ins.start(id_of(payload));
}

Json sign_in_status(Services& services, const Json& payload) {
    return services.sign_ins.status(id_of(payload));
}

Json open_sign_in_page(Services& services, const Json& payload) {
    return services.sign_ins.open_page(id_of(payload));
}

Json send_sign_in_code(Services& services, const Json& payload) {
    return services.sign_ins.send_code(id_of(payload), std::string{base::text(payload, "code")});
}

Json cancel_sign_in(Services& services, const Json& payload) {
    services.sign_ins.cancel(id_of(payload));
    return {{"status", "cancelled"}};
}

Json login_account(Services& services, const Arguments& arguments) {
    services.sign_ins.open_terminal(arguments.text("id"));
    return nullptr;
}

}  // namespace

std::vector<Command> account_commands() {
    return {
        {"save_api_key", {{"id", Kind::text}, {"key", Kind::text}}, save_api_key},
        {"check_account", {{"id", Kind::text}}, check_account},
        {"refresh_account_metadata",
         {{"id", Kind::text}, {"force", Kind::optional_boolean}},
         refresh_account},
        {"login_action",
         {{"action", Kind::text}, {"id", Kind::text}, {"code", Kind::optional_text}},
         Actions{"Unknown sign-in action",
                 {
                     {"start", start_sign_in},
                     {"status", sign_in_status},
                     {"open", open_sign_in_page},
                     {"code", send_sign_in_code},
                     {"cancel", cancel_sign_in},
                 }}},
        {"login_account", {{"id", Kind::text}}, login_account},
        {"import_account", {{"provider", Kind::text}}, import_account},
        {"silent_shell", {}, silent_shell},
    };
}

}  // namespace app
