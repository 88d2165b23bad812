// What agents bring along: skills, instructions, tool servers and programs of the person's own.
#include "app/commands/areas.h"
#include "app/services.h"
#include "base/failure.h"
#include "skills/bindings.h"
#include "skills/catalog.h"
#include "skills/package.h"
#include "store/records.h"
#include "tools/environments/inventory.h"
#include "tools/outside/servers.h"

namespace app {

namespace {

Json account_of(store::Connection& db, const Json& payload) {
    return environments::official_account(db, needed_text(payload, "accountId", "Choose an account"));
}

environments::Place place_of(const Json& payload) {
    return {std::string{base::text(payload, "agentId")}, std::string{base::text(payload, "projectId")}};
}

// An item of a folder as it is now. Files are read before the workspace is locked.
Json read_item(const Json& account, const Json& payload, bool confirmed) {
    const std::string folder = needed_text(payload, "directory", "Choose directory");
    const std::string item = needed_text(payload, "path", "Choose item");
    return environments::preview_item(base::text(account, "method"), folder, item, confirmed);
}

Json inspect_environment(Services& services, const Arguments& arguments) {
    const store::Record account =
        store::load_record(*services.workspace->lock(), store::Table::accounts, arguments.text("accountId"));
    if (!account) throw Failure{"Account not found"};
    return environments::list_profile(base::text(*account, "method"), arguments.text("directory"),
                                      arguments.yes_no("confirmed"));
}

Json preview(Services& services, const Json& payload) {
    const Json account = account_of(*services.workspace->lock(), payload);
    return read_item(account, payload, base::flag(payload, "confirmed"));
}

Json preview_package(Services& services, const Json& payload) {
    return skills::review_package(preview(services, payload));
}

Json apply(Services& services, const Json& payload) {
    const Json account = account_of(*services.workspace->lock(), payload);
    const std::string digest = needed_text(payload, "digest", "Preview first");
    if (!base::flag(payload, "confirmed")) throw Failure{"Review and confirm instruction-only reuse first"};
    const Json item = read_item(account, payload, true);
    return environments::bind_instructions(*services.workspace->lock(), account, item, digest,
                                           place_of(payload));
}

Json apply_package(Services& services, const Json& payload) {
    const Json account = account_of(*services.workspace->lock(), payload);
    const std::string digest = needed_text(payload, "digest", "Preview the package first");
    if (!base::flag(payload, "confirmed"))
        throw Failure{"Review every package file and confirm native skill reuse first"};
    const Json package = skills::review_package(read_item(account, payload, true));
    return skills::bind_package(*services.workspace->lock(), account, package, digest, place_of(payload));
}

Json preview_copy(store::Connection& db, const Json& payload) {
    return skills::preview_copy(db, account_of(db, payload), payload);
}

Json copy(store::Connection& db, const Json& payload) {
    return skills::copy_package(db, account_of(db, payload), payload);
}

Json disable(store::Connection& db, const Json& payload) {
    const Json account = account_of(db, payload);
    environments::disable_binding(db, base::text(account, "id"),
                                  needed_text(payload, "id", "Choose a binding"));
    return true;
}

// The page keeps bindings without their texts.
Json read_binding(store::Connection& db, const Json& payload) {
    const std::string id = needed_text(payload, "id", "Choose a binding");
    const store::Record binding = store::load_record(db, store::Table::settings, id);
    if (!binding || !id.starts_with(environments::binding_prefix)) throw Failure{"Binding not found"};
    return *binding;
}

Json local_catalog(Session&, const Arguments&) {
    return base::or_say("Cannot read the local setup", skills::list_own_setup);
}

Json personal_plugins(Session&, const Arguments&) {
    return skills::own_claude_plugins();
}

Json install_plugin(Session&, const Arguments& arguments) {
    skills::install_claude_plugin(arguments.text("name"));
    return {{"ok", true}};
}

Json mcp_test(Session&, const Arguments& arguments) {
    return outside::test_server(arguments.json("server"));
}

}  // namespace

std::vector<Command> skill_commands() {
    return {
        {"inspect_environment",
         {{"accountId", Kind::text}, {"directory", Kind::text}, {"confirmed", Kind::yes_no}},
         inspect_environment},
        {"environment_action", action_and_payload,
         Actions{"Unsupported environment action",
                 {
                     {"preview", preview},
                     {"apply", apply},
                     {"preview-native", preview_package},
                     {"apply-native", apply_package},
                     {"preview-reuse-native", preview_copy},
                     {"reuse-native", copy},
                     {"disable", disable},
                     {"read", read_binding},
                 }}},
        {"local_catalog", {}, local_catalog},
        {"personal_plugins", {}, personal_plugins},
        {"install_plugin", {{"name", Kind::text}}, install_plugin},
        {"mcp_test", {{"server", Kind::json}}, mcp_test},
    };
}

}  // namespace app
