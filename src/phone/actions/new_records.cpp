#include "phone/actions/new_records.h"

#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "phone/personas.h"
#include "planning/todos.h"
#include "store/records.h"

namespace phone {

namespace {

using store::Connection;
using store::Record;
using store::Table;

std::string required_name(const Json& body, const char* error_message) {
    constexpr std::size_t max_length = 120;
    std::string name = base::collapse_spaces(base::text(body, "name"));
    if (name.empty() || base::count_characters(name) > max_length) throw Failure{error_message};
    return name;
}

std::string permission_in(const Json& body) {
    constexpr std::string_view permissions[] = {"read-only", "ask", "full"};
    std::string permission{base::text(body, "permission", "ask")};
    if (std::ranges::count(permissions, permission) == 0)
        throw Failure{"Oprávnění musí být jen číst, ptát se, nebo Full auto."};
    return permission;
}

// Returns the chosen account, or an empty string for automatic selection.
std::string account_in(Connection& db, const Json& body) {
    std::string account{base::text(body, "accountId")};
    if (account.empty() || account == "auto") return {};
    if (!store::has_record(db, Table::accounts, account)) throw Failure{"Vyberte existující účet."};
    return account;
}

std::string avatar_in(const Json& body, const Json& personas) {
    const std::string_view persona_id = base::text(body, "avatar");
    const bool exists = std::ranges::any_of(
        personas, [&](const Json& persona) { return base::text_equals(persona, "id", persona_id); });
    return "v3-" + std::string{exists ? persona_id : "01-tiko"};
}

Json id_and_name(const Json& record) {
    return {{"id", base::member(record, "id")}, {"name", base::member(record, "name")}};
}

// Returns the record that this request has created already. A new record gets the id of its request, so that
// it is created only once, even if the app was killed before it responded or the relay repeats the request.
std::optional<Json> find_created(Connection& db, Table table, const Request& request) {
    const Record created = store::load_record_strict(db, table, request.record_id());
    return created ? std::optional{id_and_name(*created)} : std::nullopt;
}

Json create(Connection& db, Table table, const Request& request, Json record) {
    const std::string id = request.record_id();
    record["id"] = id.empty() ? base::new_uuid() : id;
    store::save_record(db, table, record);
    return id_and_name(record);
}

}  // namespace

Json create_project(Connection& db, const Request& request) {
    if (auto created = find_created(db, Table::projects, request)) return std::move(*created);
    const std::string name = required_name(request.body, "Napište název projektu, nejvýš 120 znaků.");
    for (const Record& project : store::load_records(db, Table::projects))
        if (base::ascii_lower(base::text(*project, "name")) == base::ascii_lower(name))
            throw Failure{"Projekt s tímto názvem už existuje."};
    return create(db, Table::projects, request,
                  {{"name", name},
                   {"description", base::collapse_spaces(base::text(request.body, "description"), 2000)}});
}

Json create_agent(Computer& computer, const Request& request) {
    const Json& body = request.body;
    const auto db = computer.profile.workspace.lock();
    if (auto created = find_created(*db, Table::agents, request)) return std::move(*created);
    const std::string name = required_name(body, "Napište jméno agenta, nejvýš 120 znaků.");
    const std::string_view project = base::text(body, "projectId");
    if (!store::has_record(*db, Table::projects, project)) throw Failure{"Vyberte existující projekt."};
    const std::string permission = permission_in(body);
    return create(*db, Table::agents, request,
                  {{"accountId", account_in(*db, body)},
                   {"allowedCommands", Json::array()},
                   {"autoApprove", true},  // sending a message approves it
                   {"avatar", avatar_in(body, persona_list(computer.front_end))},
                   {"juniors", Json::array()},
                   {"model", ""},
                   {"name", name},
                   {"permission", permission},
                   {"personality", ""},
                   {"projects", {project}},
                   {"role", base::collapse_spaces(base::text(body, "role"), 200)}});
}

Json save_todo(Connection& db, const Request& request) {
    Json changes = Json::object();
    for (const char* const member : {"id", "title", "due", "status"})
        if (const auto text = base::optional_text(request.body, member)) changes[member] = *text;
    if (!base::text(changes, "id").empty()) return planning::save_todo(db, changes, "user");
    changes["owner"] = "user";
    const std::string name = request.record_id();
    const std::string id = name.empty() ? "" : "todo-" + name;
    for (const Json& todo : planning::load_todos(db))
        if (!id.empty() && base::text_equals(todo, "id", id)) return todo;
    return planning::save_todo(db, changes, "user", id);
}

}  // namespace phone
