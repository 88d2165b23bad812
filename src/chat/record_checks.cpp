#include "chat/record_checks.h"

#include <algorithm>
#include <array>

#include "accounts/methods.h"
#include "accounts/profile.h"
#include "accounts/record.h"
#include "base/failure.h"
#include "base/text.h"
#include "chat/agent_checks.h"
#include "folders/folder_checks.h"
#include "store/health/automatic_backups.h"
#include "store/page/pictures.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/settings_rows.h"

namespace chat {

namespace {

using store::Connection;
using store::Record;
using store::Table;

bool is_text_up_to(std::string_view text, std::size_t max_characters) {
    return !base::trim(text).empty() && base::count_characters(text) <= max_characters;
}

void check_name(const Json& record) {
    if (!is_text_up_to(base::text(record, "name"), 120)) throw Failure{"Provide a name up to 120 characters"};
}

// Accepts the name of an icon, or a picture.
bool is_project_icon(std::string_view icon) {
    if (!icon.starts_with("data:")) return icon.size() <= 40;
    return icon.size() <= 1'500'000 && store::is_picture(icon);
}

Json validate_project(Connection&, Json project) {
    check_name(project);
    if (!is_project_icon(base::text(project, "icon")))
        throw Failure{"The project icon must be a PNG, JPEG, GIF or WebP picture up to 1 MB"};
    if (const auto folder = base::optional_text(project, "folder"))
        project["folder"] = folders::expand_tilde(*folder);
    return project;
}

Json validate_setting(Connection& db, Json row) {
    if (base::text_equals(row, "id", "automatic-backups")) health::read_backup_policy(row);
    return store::checked_setting(db, std::move(row));
}

Json validate_note(Connection& db, Json note) {
    if (!is_text_up_to(base::text(note, "text"), 40'000)) throw Failure{"A note needs 1–40000 characters"};
    const std::string_view project = base::text(note, "projectId");
    if (!project.empty() && !store::has_record(db, Table::projects, project))
        throw Failure{"Choose an existing project for this note"};
    if (base::flag(note, "generated") && base::array(note, "sources").empty())
        throw Failure{"Generated memory requires source references"};
    return note;
}

// The user's own setup of an agent program includes its tools, so it is not enabled just because the agent
// gets wider rights.
Json validate_agent(Connection& db, Json agent) {
    check_name(agent);
    check_agent(db, agent);
    const auto has_wide_rights = [](const Json& one) {
        return store::may_leave_its_folder(store::rights_of_agent(one));
    };
    if (has_wide_rights(agent) && base::member(agent, "personalSetup").is_null()) {
        const Record stored = store::load_record(db, Table::agents, base::text(agent, "id"));
        if (!stored || !has_wide_rights(*stored)) agent["personalSetup"] = false;
    }
    return agent;
}

constexpr std::array observed_members = {"status",
                                         "lastSuccess",
                                         "diagnostics",
                                         "capabilities",
                                         "models",
                                         "extraModels",
                                         "verifiedIdentityGroup",
                                         "verifiedIdentityBinding",
                                         "duplicateOf",
                                         "identityEmail",
                                         "identityEmailObservedAt",
                                         "identityEmailConfiguration"};

// Keeps the results of the last check if the account still connects the same way.
Json with_observations(Json account, const Record& stored) {
    const bool is_same = stored && std::ranges::all_of(accounts::connection_members, [&](const char* member) {
                             return base::member(*stored, member) == base::member(account, member);
                         });
    for (const char* const member : observed_members)
        account[member] = is_same ? base::member(*stored, member) : Json();
    if (!is_same) {
        account["status"] = "not-configured";
        account["diagnostics"] = "Configuration changed. Check connection.";
        account["capabilities"] = account["models"] = account["extraModels"] = Json::array();
    }
    return account;
}

// Fails if another account already uses the program's existing sign-in of this system user.
void check_default_login(Connection& db, const Json& account) {
    const accounts::Method& method = accounts::method_of(account);
    if (!method.login || !base::text_equals(account, "profile", "default")) return;
    for (const Record& other : store::load_records(db, Table::accounts)) {
        if (base::text_equals(*other, "method", method.name) &&
            base::text_equals(*other, "profile", "default") && base::member(*other, "id") != account["id"])
            throw Failure{
                "The default CLI identity is already assigned to another account. Use an isolated profile "
                "for a separate login."};
    }
}

Json validate_account(Connection& db, Json account) {
    accounts::validate_account_profile(account);
    check_default_login(db, account);
    const Record stored = store::load_record(db, Table::accounts, base::text(account, "id"));
    return with_observations(std::move(account), stored);
}

struct Kind {
    Table table;
    Json (*validate)(Connection& db, Json record);  // returns the record to be saved
};
constexpr Kind kinds[] = {{Table::accounts, validate_account},
                          {Table::projects, validate_project},
                          {Table::settings, validate_setting},
                          {Table::agents, validate_agent},
                          {Table::memory, validate_note}};

}  // namespace

void save_checked_record(Connection& db, const Json& payload) {
    const std::optional<std::string> name = base::optional_text(payload, "kind");
    if (!name) throw Failure{"Missing entity type"};
    const Kind* const kind =
        std::ranges::find(kinds, *name, [](const Kind& known) { return store::name_of(known.table); });
    if (kind == std::end(kinds)) throw Failure{"This record is managed by the application"};
    store::save_record(db, kind->table,
                       kind->validate(db, store::with_picture_data(db, base::member(payload, "value"))));
}

void check_project_folder(const Json& project) {
    const std::string folder = folders::expand_tilde(base::text(project, "folder"));
    std::error_code error;
    if (!folder.empty() && !std::filesystem::is_directory(folder, error))
        throw Failure{"The project folder is unavailable. Choose an existing folder or leave it empty."};
}

}  // namespace chat
