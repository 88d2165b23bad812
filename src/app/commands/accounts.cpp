#include "accounts/api_key.h"
#include "accounts/check.h"
#include "accounts/import_account.h"
#include "app/commands/areas.h"
#include "app/services.h"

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

}  // namespace

std::vector<Command> account_commands() {
    return {
        {"save_api_key", {{"id", Kind::text}, {"key", Kind::text}}, save_api_key},
        {"check_account", {{"id", Kind::text}}, check_account},
        {"import_account", {{"provider", Kind::text}}, import_account},
    };
}

}  // namespace app
