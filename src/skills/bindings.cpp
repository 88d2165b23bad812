#include "skills/bindings.h"

#include <algorithm>
#include <set>

#include "accounts/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "skills/package.h"
#include "store/records.h"

namespace skills {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::string_view mode = "native-skill";
constexpr std::size_t max_per_account = 32;
constexpr std::size_t max_per_agent = 4;

struct Package {
    Json name, path, digest, files;
    Json copied_from = nullptr;
};

bool target_exists(Connection& db, const BindingTarget& target) {
    return store::has_record(db, Table::agents, target.agent) &&
           (target.project.empty() || store::has_record(db, Table::projects, target.project));
}

void check_limits(Connection& db, std::string_view account, std::string_view id,
                  const BindingTarget& target) {
    std::vector<Record> others = environments::other_active_bindings(db, account, id);
    std::erase_if(others, [](const Record& row) { return !base::text_equals(*row, "mode", mode); });
    const auto of_agent = std::ranges::count_if(
        others, [&](const Record& row) { return base::text_equals(*row, "agentId", target.agent); });
    if (others.size() >= max_per_account || static_cast<std::size_t>(of_agent) >= max_per_agent) {
        throw Failure{
            "At most four active native skills per account/agent and 32 per account. Disable a binding "
            "before "
            "assigning another."};
    }
}

Json save(Connection& db, const Json& account, const Package& package, const BindingTarget& target) {
    const auto account_id = base::optional_text(account, "id");
    if (!account_id) throw Failure{"Invalid account"};
    if (!target_exists(db, target)) throw Failure{"Choose an existing agent and project"};
    const std::string id = environments::binding_id(db, *account_id, package.path, target, mode);
    check_limits(db, *account_id, id, target);
    Json binding = {{"id", id},
                    {"kind", "environment-binding"},
                    {"mode", mode},
                    {"identity", accounts::configuration_of(account)},
                    {"accountId", *account_id},
                    {"agentId", target.agent},
                    {"projectId", target.project},
                    {"name", package.name},
                    {"sourcePath", package.path},
                    {"digest", package.digest},
                    {"files", package.files},
                    {"sourceBindingId", package.copied_from},
                    {"enabled", true},
                    {"reviewedAt", base::now_seconds()}};
    store::save_record(db, Table::settings, binding);
    return binding;
}

Record stored_package(Connection& db, const Json& request) {
    const auto id = base::optional_text(request, "sourceBindingId");
    if (!id) throw Failure{"Choose a reviewed native package"};
    const Record source = store::load_record_strict(db, Table::settings, *id);
    if (!source || !base::text_equals(*source, "kind", "environment-binding") ||
        !base::text_equals(*source, "mode", mode) ||
        base::member(*source, "accountId") != base::member(request, "sourceAccountId"))
        throw Failure{"Choose the package's source account and native binding"};
    if (!base::text_equals(*source, "digest", digest_of(base::member(*source, "files"))))
        throw Failure{"Stored native package integrity check failed"};
    return source;
}

BindingTarget read_target(Connection& db, const Json& request) {
    const auto agent = base::optional_text(request, "agentId");
    if (!agent) throw Failure{"Choose target agent"};
    const BindingTarget target{*agent, std::string{base::text(request, "projectId")}};
    const std::string name = base::lower(target.agent);
    if (name == "zozeva" || name == "ovrela" || !target_exists(db, target))
        throw Failure{"Choose a supported existing agent and project"};
    return target;
}

Json describe_copy(const Json& source, const Json& account, const BindingTarget& target) {
    Json preview = {
        {"sourceBindingId", base::member(source, "id")},
        {"sourceAccountId", base::member(source, "accountId")},
        {"sourceDigest", base::member(source, "digest")},
        {"name", base::member(source, "name")},
        {"files", base::member(source, "files")},
        {"targetAccountId", base::member(account, "id")},
        {"targetIdentity", accounts::configuration_of(account)},
        {"agentId", target.agent},
        {"projectId", target.project},
        {"notice",
         "Reuse this exact reviewed version only. No original profile or credentials are read, no "
         "scripts/hooks/tools are enabled. Data may be sent to the selected provider after run approval."}};
    preview["digest"] = base::sha256_hex(base::serialize_json(preview));
    return preview;
}

}  // namespace

Json bind_package(Connection& db, const Json& account, const Json& package, std::string_view digest,
                  const BindingTarget& target) {
    if (!base::text_equals(package, "digest", digest))
        throw Failure{"Skill package changed since preview. Review it again."};
    if (!base::flag(package, "canApply"))
        throw Failure{"This skill needs additional capabilities; native activation is unavailable"};
    return save(db, account, {package["name"], package["path"], package["digest"], package["files"]}, target);
}

Json preview_copy(Connection& db, const Json& account, const Json& request) {
    const Record source = stored_package(db, request);
    return describe_copy(*source, account, read_target(db, request));
}

Json copy_package(Connection& db, const Json& account, const Json& request) {
    const Record source = stored_package(db, request);
    const BindingTarget target = read_target(db, request);
    if (!base::flag(request, "confirmed") ||
        base::member(request, "digest") != describe_copy(*source, account, target)["digest"])
        throw Failure{"Confirm the unchanged native package and target scope after preview"};
    return save(
        db, account,
        {base::member(*source, "name"), base::member(*source, "sourcePath"), base::member(*source, "digest"),
         base::member(*source, "files"), base::member(*source, "id")},
        target);
}

Json replace_with_text(Connection& db, const Json& account, std::string_view id) {
    const Record package =
        stored_package(db, {{"sourceBindingId", id}, {"sourceAccountId", base::member(account, "id")}});
    const Json& files = base::member(*package, "files");
    const auto main = std::ranges::find_if(
        files, [](const Json& file) { return base::text_equals(file, "path", "SKILL.md"); });
    if (main == files.end()) throw Failure{"Missing SKILL.md"};
    Json binding = *package;
    binding.erase("files");
    binding.update({{"mode", "reviewed-instructions"},
                    {"content", (*main)["content"]},
                    {"digest", (*main)["digest"]},
                    {"requirements", Json::array()}});
    store::save_record(db, Table::settings, binding);
    return binding;
}

std::vector<Record> packages_for(Connection& db, const Json& account, const BindingTarget& target) {
    std::vector<Record> packages = environments::bindings_for(db, account, target, mode);
    std::set<std::string_view> names;
    for (const Record& package : packages) {
        if (!names.insert(base::text(*package, "name")).second)
            throw Failure{"Two selected native skills share a name. Disable one before running."};
    }
    return packages;
}

}  // namespace skills
