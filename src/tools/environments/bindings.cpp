#include "tools/environments/bindings.h"

#include <algorithm>
#include <fmt/format.h>

#include "accounts/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/members.h"
#include "base/time.h"
#include "store/records.h"
#include "tools/environments/inventory.h"

namespace environments {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::string_view mode = "reviewed-instructions";
constexpr const char* kind = "environment-binding";
constexpr std::size_t max_active = 12;
constexpr std::size_t max_bytes = 65'536;

void check_target(Connection& db, const BindingTarget& target) {
    if (!store::has_record(db, Table::agents, target.agent)) throw Failure{"Choose an existing named agent"};
    if (!target.project.empty() && !store::has_record(db, Table::projects, target.project))
        throw Failure{"Choose an existing project"};
}

}  // namespace

Json official_account(Connection& db, std::string_view id) {
    const Record account = store::load_record_strict(db, Table::accounts, id);
    if (!account) throw Failure{"Account not found"};
    if (!is_supported(*account)) throw Failure{"Choose an official CLI account"};
    return *account;
}

std::vector<Record> bindings_for(Connection& db, const Json& account, const BindingTarget& target,
                                 std::string_view mode) {
    const std::string_view account_id = base::text(account, "id");
    if (target.agent.empty() || account_id.empty()) return {};
    const Json identity = accounts::configuration_of(account);
    std::vector<Record> rows = store::find_records(
        db, Table::settings,
        {.id_prefix = binding_prefix, .kind = kind, .agent = target.agent, .account = account_id});
    std::erase_if(rows, [&](const Record& row) {
        const std::string_view project = base::text(*row, "projectId");
        return !base::flag(*row, "enabled") || !base::text_equals(*row, "mode", mode) ||
               base::member(*row, "identity") != identity || (!project.empty() && project != target.project);
    });
    return rows;
}

std::string binding_id(Connection& db, std::string_view account, const Json& path,
                       const BindingTarget& target, std::string_view mode) {
    for (const Record& row : store::find_records(db, Table::settings,
                                                 {.kind = kind, .agent = target.agent, .account = account})) {
        if (base::member(*row, "sourcePath") == path && base::text(*row, "projectId") == target.project &&
            (mode.empty() || base::text_equals(*row, "mode", mode)))
            return std::string{base::text(*row, "id")};
    }
    return std::string{binding_prefix} + base::new_uuid();
}

std::vector<Record> other_active_bindings(Connection& db, std::string_view account,
                                          std::string_view omitted_id) {
    std::vector<Record> rows = store::find_records(db, Table::settings, {.kind = kind, .account = account});
    std::erase_if(rows, [&](const Record& row) {
        return !base::flag(*row, "enabled") || base::text_equals(*row, "id", omitted_id) ||
               !store::has_record(db, Table::agents, base::text(*row, "agentId"));
    });
    return rows;
}

Json bind_instructions(Connection& db, const Json& account, const Json& item, std::string_view digest,
                       const BindingTarget& target) {
    if (!base::text_equals(item, "digest", digest))
        throw Failure{"Source changed since preview. Review it again before assigning."};
    if (!base::flag(item, "canApply"))
        throw Failure{"Whole plugin/configuration activation is not supported by this adapter"};
    check_target(db, target);
    const std::string_view account_id = base::text(account, "id");
    const std::string id = binding_id(db, account_id, item["path"], target);
    if (other_active_bindings(db, account_id, id).size() >= max_active)
        throw Failure{"At most 12 active reviewed instruction bindings per account"};
    Json binding = {{"id", id},
                    {"kind", kind},
                    {"accountId", account_id},
                    {"identity", accounts::configuration_of(account)},
                    {"agentId", target.agent},
                    {"projectId", target.project},
                    {"name", item["name"]},
                    {"sourcePath", item["path"]},
                    {"digest", digest},
                    {"content", item["content"]},
                    {"requirements", item["requirements"]},
                    {"mode", mode},
                    {"enabled", true},
                    {"reviewedAt", base::now_seconds()}};
    store::save_record(db, Table::settings, binding);
    return binding;
}

void disable_binding(Connection& db, std::string_view account, std::string_view id) {
    const Record row = store::load_record_strict(db, Table::settings, id);
    if (!row) throw Failure{"Binding not found"};
    if (!id.starts_with(binding_prefix) || !base::text_equals(*row, "accountId", account) ||
        !base::text_equals(*row, "kind", kind))
        throw Failure{"Binding belongs to another account"};
    Json binding = *row;
    binding["enabled"] = false;
    store::save_record(db, Table::settings, binding);
}

Instructions load_instructions(Connection& db, const Json& account, const BindingTarget& target) {
    Instructions all;
    for (const Record& row : bindings_for(db, account, target, mode)) {
        const auto content = base::optional_text(*row, "content");
        if (!content) throw Failure{"Invalid reviewed instructions"};
        if (all.text.size() + content->size() > max_bytes) {
            throw Failure{
                "Reviewed instructions exceed 64 KiB. Disable some bindings before requesting a run."};
        }
        all.text += fmt::format(
            "\n\nUser-reviewed instruction snapshot: {}\nMode: instructions only. Tools, hooks and scripts "
            "remain disabled.\n{}\nEnd of reviewed instruction snapshot.\n",
            base::text(*row, "name", "Skill"), *content);
        all.list.push_back(base::members(*row, {"id", "name", "digest", "mode"}));
    }
    return all;
}

}  // namespace environments
