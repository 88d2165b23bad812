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
constexpr std::size_t most_of_account = 32;
constexpr std::size_t most_of_agent = 4;

struct Package {
    Json name, path, digest, files;
    Json copied_from = nullptr;
};

bool exist(Connection& db, const Place& place) {
    return store::has_record(db, Table::agents, place.agent) &&
           (place.project.empty() || store::has_record(db, Table::projects, place.project));
}

void check_room(Connection& db, std::string_view account, std::string_view id, const Place& place) {
    std::vector<Record> others = environments::other_active(db, account, id);
    std::erase_if(others, [](const Record& row) { return !base::is_text(*row, "mode", mode); });
    const auto of_agent = std::ranges::count_if(
        others, [&](const Record& row) { return base::is_text(*row, "agentId", place.agent); });
    if (others.size() >= most_of_account || static_cast<std::size_t>(of_agent) >= most_of_agent) {
        throw Failure{
            "At most four active native skills per account/agent and 32 per account. Disable a binding "
            "before "
            "assigning another."};
    }
}

Json save(Connection& db, const Json& account, const Package& package, const Place& place) {
    const auto account_id = base::optional_text(account, "id");
    if (!account_id) throw Failure{"Invalid account"};
    if (!exist(db, place)) throw Failure{"Choose an existing agent and project"};
    const std::string id = environments::binding_id(db, *account_id, package.path, place, mode);
    check_room(db, *account_id, id, place);
    Json binding = {{"id", id},
                    {"kind", "environment-binding"},
                    {"mode", mode},
                    {"identity", accounts::configuration_of(account)},
                    {"accountId", *account_id},
                    {"agentId", place.agent},
                    {"projectId", place.project},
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
    const Record source = store::load_needed(db, Table::settings, *id);
    if (!source || !base::is_text(*source, "kind", "environment-binding") ||
        !base::is_text(*source, "mode", mode) ||
        base::member(*source, "accountId") != base::member(request, "sourceAccountId"))
        throw Failure{"Choose the package's source account and native binding"};
    if (!base::is_text(*source, "digest", digest_of(base::member(*source, "files"))))
        throw Failure{"Stored native package integrity check failed"};
    return source;
}

Place target_of(Connection& db, const Json& request) {
    const auto agent = base::optional_text(request, "agentId");
    if (!agent) throw Failure{"Choose target agent"};
    const Place place{*agent, std::string{base::text(request, "projectId")}};
    const std::string name = base::lower(place.agent);
    if (name == "zozeva" || name == "ovrela" || !exist(db, place))
        throw Failure{"Choose a supported existing agent and project"};
    return place;
}

Json describe_copy(const Json& source, const Json& account, const Place& place) {
    Json preview = {
        {"sourceBindingId", base::member(source, "id")},
        {"sourceAccountId", base::member(source, "accountId")},
        {"sourceDigest", base::member(source, "digest")},
        {"name", base::member(source, "name")},
        {"files", base::member(source, "files")},
        {"targetAccountId", base::member(account, "id")},
        {"targetIdentity", accounts::configuration_of(account)},
        {"agentId", place.agent},
        {"projectId", place.project},
        {"notice",
         "Reuse this exact reviewed version only. No original profile or credentials are read, no "
         "scripts/hooks/tools are enabled. Data may be sent to the selected provider after run approval."}};
    preview["digest"] = base::sha256_hex(base::write_json(preview));
    return preview;
}

}  // namespace

Json bind_package(Connection& db, const Json& account, const Json& package, std::string_view digest,
                  const Place& place) {
    if (!base::is_text(package, "digest", digest))
        throw Failure{"Skill package changed since preview. Review it again."};
    if (!base::flag(package, "canApply"))
        throw Failure{"This skill needs additional capabilities; native activation is unavailable"};
    return save(db, account, {package["name"], package["path"], package["digest"], package["files"]}, place);
}

Json preview_copy(Connection& db, const Json& account, const Json& request) {
    const Record source = stored_package(db, request);
    return describe_copy(*source, account, target_of(db, request));
}

Json copy_package(Connection& db, const Json& account, const Json& request) {
    const Record source = stored_package(db, request);
    const Place place = target_of(db, request);
    if (!base::flag(request, "confirmed") ||
        base::member(request, "digest") != describe_copy(*source, account, place)["digest"])
        throw Failure{"Confirm the unchanged native package and target scope after preview"};
    return save(
        db, account,
        {base::member(*source, "name"), base::member(*source, "sourcePath"), base::member(*source, "digest"),
         base::member(*source, "files"), base::member(*source, "id")},
        place);
}

Json use_text_instead(Connection& db, const Json& account, std::string_view id) {
    const Record package =
        stored_package(db, {{"sourceBindingId", id}, {"sourceAccountId", base::member(account, "id")}});
    const Json& files = base::member(*package, "files");
    const auto main =
        std::ranges::find_if(files, [](const Json& file) { return base::is_text(file, "path", "SKILL.md"); });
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

std::vector<Record> packages_for(Connection& db, const Json& account, const Place& place) {
    std::vector<Record> packages = environments::bindings_for(db, account, place, mode);
    std::set<std::string_view> names;
    for (const Record& package : packages) {
        if (!names.insert(base::text(*package, "name")).second)
            throw Failure{"Two selected native skills share a name. Disable one before running."};
    }
    return packages;
}

}  // namespace skills
