#include "accounts/api_key.h"
#include "accounts/check.h"
#include "accounts/import_account.h"
#include "app/commands/areas.h"
#include "app/services.h"
#include "base/failure.h"

namespace app {

namespace {

Json save_api_key(Services& services, const Arguments& arguments) {
    accounts::save_api_key(*services.workspace, arguments.text("id"), arguments.text("key"));
    return nullptr;
}

Json check_account(Services& services, const Arguments& arguments) {
    return accounts::check_account(*services.workspace, services.accounts, arguments.text("id"));
}

Json import_account(Services& services, const Arguments& arguments) {
    return accounts::account_for_import(*services.workspace->lock(), arguments.text("provider"));
}

Json login_action(Services& services, const Arguments& arguments) {
    providers::SignIns& sign_ins = services.sign_ins;
    const std::string& action = arguments.text("action");
    const std::string& id = arguments.text("id");
    if (action == "start") return sign_ins.start(id);
    if (action == "status") return sign_ins.status(id);
    if (action == "open") return sign_ins.open_page(id);
    if (action == "code") return sign_ins.send_code(id, arguments.optional_text("code").value_or(""));
    if (action != "cancel") throw Failure{"Unknown sign-in action"};
    sign_ins.cancel(id);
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
        {"login_action",
         {{"action", Kind::text}, {"id", Kind::text}, {"code", Kind::optional_text}},
         login_action},
        {"login_account", {{"id", Kind::text}}, login_account},
        {"import_account", {{"provider", Kind::text}}, import_account},
    };
}

}  // namespace app
