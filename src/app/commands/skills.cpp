// Commands for what agents can use: skills, instructions, tool servers and the user's own programs.
#include "app/commands/areas.h"
#include "app/services.h"
#include "base/failure.h"
#include "chat/drafts.h"
#include "memory/project_card.h"
#include "skills/bindings.h"
#include "skills/package.h"
#include "skills/user_setup.h"
#include "store/records.h"
#include "tools/environments/inventory.h"
#include "tools/local_programs/installation.h"
#include "tools/local_programs/local_programs.h"
#include "tools/user_servers/servers.h"

namespace app {

namespace {

Json account_of(store::Connection& db, const Json& payload) {
    return environments::official_account(db, required_text(payload, "accountId", "Choose an account"));
}

environments::BindingTarget target_of(const Json& payload) {
    return {std::string{base::text(payload, "agentId")}, std::string{base::text(payload, "projectId")}};
}

// Reads the current state of an item in a folder. Call without the workspace lock, since it reads files.
Json read_item(const Json& account, const Json& payload, bool confirmed) {
    const std::string folder = required_text(payload, "directory", "Choose directory");
    const std::string item = required_text(payload, "path", "Choose item");
    return environments::preview_item(base::text(account, "method"), folder, item, confirmed);
}

Json inspect_environment(Services& services, const Arguments& arguments) {
    const store::Record account = store::load_record_strict(
        *services.workspace->lock(), store::Table::accounts, arguments.text("accountId"));
    if (!account) throw Failure{"Account not found"};
    return environments::list_profile(base::text(*account, "method"), arguments.text("directory"),
                                      arguments.boolean("confirmed"));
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
    const std::string digest = required_text(payload, "digest", "Preview first");
    if (!base::flag(payload, "confirmed")) throw Failure{"Review and confirm instruction-only reuse first"};
    const Json item = read_item(account, payload, true);
    return environments::bind_instructions(*services.workspace->lock(), account, item, digest,
                                           target_of(payload));
}

Json apply_package(Services& services, const Json& payload) {
    const Json account = account_of(*services.workspace->lock(), payload);
    const std::string digest = required_text(payload, "digest", "Preview the package first");
    if (!base::flag(payload, "confirmed"))
        throw Failure{"Review every package file and confirm native skill reuse first"};
    const Json package = skills::review_package(read_item(account, payload, true));
    return skills::bind_package(*services.workspace->lock(), account, package, digest, target_of(payload));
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
                                  required_text(payload, "id", "Choose a binding"));
    return true;
}

Json use_text(store::Connection& db, const Json& payload) {
    return skills::replace_with_text(db, account_of(db, payload),
                                     required_text(payload, "id", "Choose a binding"));
}

// Returns a binding with its text. The page only has bindings without their texts.
Json read_binding(store::Connection& db, const Json& payload) {
    const std::string id = required_text(payload, "id", "Choose a binding");
    const store::Record binding = store::load_record_strict(db, store::Table::settings, id);
    if (!binding || !id.starts_with(environments::binding_prefix)) throw Failure{"Binding not found"};
    return *binding;
}

Json local_catalog(Session&, const Arguments&) {
    return base::or_fail("Cannot read the local setup", skills::list_user_setup);
}

Json personal_plugins(Session&, const Arguments&) {
    return skills::enabled_claude_plugins();
}

Json install_plugin(Session&, const Arguments& arguments) {
    skills::install_claude_plugin(arguments.text("name"));
    return {{"ok", true}};
}

Json draft(Services& services, const Arguments& arguments) {
    return chat::write_draft(services.profile,
                             {.kind = arguments.text("kind"),
                              .input = arguments.text("input"),
                              .account = arguments.optional_text("accountId").value_or(""),
                              .language = arguments.optional_text("language").value_or("")});
}

std::string project_of(const Json& payload) {
    return std::string{base::text(payload, "projectId")};
}
Json get_card(store::Connection& db, const Json& payload) {
    return memory::project_card_with_proposals(db, project_of(payload));
}
Json save_card(store::Connection& db, const Json& payload) {
    return memory::save_project_card(db, project_of(payload), base::member(payload, "sections"));
}
Json accept_proposal(store::Connection& db, const Json& payload) {
    return memory::accept_card_proposal(db, base::text(payload, "id"), base::member(payload, "text"));
}
Json dismiss_proposal(store::Connection& db, const Json& payload) {
    memory::dismiss_card_proposal(db, base::text(payload, "id"));
    return true;
}

Json inspect_programs(Services&, const Json& payload) {
    if (!base::flag(payload, "confirmed")) throw Failure{"Confirm local program detection first"};
    return local_programs::inventory();
}
Json preview_installation(Services& services, const Json& payload) {
    return local_programs::preview_installation(*services.workspace, payload);
}
Json install_program(Services& services, const Json& payload) {
    return local_programs::install(*services.workspace, payload);
}

Json mcp_test(Session&, const Arguments& arguments) {
    return user_servers::test_server(arguments.json("server"));
}

}  // namespace

std::vector<Command> skill_commands() {
    return {
        {"inspect_environment",
         {{"accountId", Kind::text}, {"directory", Kind::text}, {"confirmed", Kind::boolean}},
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
                     {"use-text", use_text},
                 }}},
        {"local_catalog", {}, local_catalog},
        {"personal_plugins", {}, personal_plugins},
        {"install_plugin", {{"name", Kind::text}}, install_plugin},
        {"draft",
         {{"kind", Kind::text},
          {"input", Kind::text},
          {"accountId", Kind::optional_text},
          {"language", Kind::optional_text}},
         draft},
        {"project_card_action", action_and_payload,
         Actions{"Unknown project card action",
                 {
                     {"get", get_card},
                     {"save", save_card},
                     {"accept", accept_proposal},
                     {"dismiss", dismiss_proposal},
                 }}},
        {"local_tools_action", action_and_payload,
         Actions{"Unknown local tools action",
                 {
                     {"inspect", inspect_programs},
                     {"preview-install", preview_installation},
                     {"install", install_program},
                 }}},
        {"mcp_test", {{"server", Kind::json}}, mcp_test},
    };
}

}  // namespace app
