#include "tools/local_programs/installation.h"

#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "store/records.h"
#include "tools/local_programs/local_programs.h"

namespace local_programs {

namespace {

using Names = std::vector<std::string>;
using store::Table;

constexpr const char* manager = "winget.exe";
constexpr std::string_view kind = "tool-install";
constexpr std::int64_t plan_lifetime = 900;
constexpr std::chrono::seconds query_timeout{45};
constexpr std::chrono::seconds installation_timeout{900};
constexpr std::size_t max_output_bytes = 131'072;

std::string query_package_manager(const std::string& program, const Entry& entry, const Names& more) {
    Names arguments = {program,
                       "show",
                       "--id",
                       entry.package,
                       "--exact",
                       "--source",
                       "winget",
                       "--accept-source-agreements",
                       "--disable-interactivity"};
    arguments.insert(arguments.end(), more.begin(), more.end());
    const platform::Outcome outcome = base::or_fail("Cannot start Windows Package Manager", [&] {
        return platform::run_program({.arguments = arguments}, {},
                                     {.timeout = query_timeout, .output = max_output_bytes});
    });
    if (outcome.end_reason != platform::Outcome::exited)
        throw Failure{"Package metadata timed out or exceeded its size limit"};
    if (outcome.status != 0) {
        throw Failure{"Windows Package Manager did not return package details. No installation was started."};
    }
    return base::valid_utf8(outcome.output);
}

bool is_version(std::string_view line) {
    return !line.empty() && line.size() < 80 && line[0] >= '0' && line[0] <= '9' &&
           line.find('.') != line.npos && std::ranges::all_of(line, [](unsigned char c) {
               return (c < 128 && std::isalnum(c) != 0) || c == '.' || c == '+' || c == '-';
           });
}

std::string newest_version(const std::string& list) {
    for (const std::string_view line : base::lines(list)) {
        if (is_version(base::trim(line))) return std::string{base::trim(line)};
    }
    throw Failure{"Cannot identify a specific package version; no installation is allowed"};
}

Names installation_of(const Entry& entry, const std::string& version) {
    return {"install",
            "--id",
            entry.package,
            "--exact",
            "--version",
            version,
            "--source",
            "winget",
            "--no-upgrade",
            "--accept-source-agreements",
            "--accept-package-agreements",
            "--disable-interactivity",
            "--silent"};
}

void check_plan(const Json& plan, const Json& request) {
    if (!base::flag(request, "confirmed"))
        throw Failure{"Confirm the displayed program, version and installer agreements first"};
    if (!base::text_equals(plan, "kind", kind) ||
        !base::text_equals(plan, "toolId", base::text(request, "toolId")) ||
        !base::text_equals(plan, "status", "preview") ||
        base::integer(plan, "expiresAt", -1) < base::now_seconds()) {
        throw Failure{"Installation preview expired, was already used, or belongs to a different program"};
    }
}

// Marks the plan as running. Allows one installation at a time, and each plan only once.
Json start_installation(store::Connection& db, const Entry& entry, const Json& request,
                        const std::string& program) {
    if (!store::find_ids(db, Table::settings, {.kind = kind, .statuses = {"running"}}).empty())
        throw Failure{"Another program installation is already running. Wait for it to finish."};
    const store::Record stored =
        store::load_record_strict(db, Table::settings, base::text(request, "planId"));
    if (!stored) throw Failure{"Review a specific installation preview first"};
    check_plan(*stored, request);
    if (!base::text_equals(*stored, "winget", program))
        throw Failure{"Windows Package Manager changed since the preview; review again"};
    if (locate(entry))
        throw Failure{"The program is already present. No installation or upgrade was started."};
    if (!base::member(*stored, "version").is_string()) throw Failure{"Missing reviewed version"};
    Json plan = *stored;
    plan["status"] = "running";
    store::save_record(db, Table::settings, plan);
    return plan;
}

const char* run_installer(const std::string& program, Names arguments) {
    arguments.insert(arguments.begin(), program);
    try {
        const platform::Outcome outcome =
            platform::run_program({.arguments = std::move(arguments)}, {},
                                  {.timeout = installation_timeout, .keep = platform::Limits::end});
        if (outcome.end_reason != platform::Outcome::exited) return "unknown";
        return outcome.status == 0 ? "installer-complete" : "installer-failed";
    } catch (const Failure&) {
        return "unknown";
    }
}

}  // namespace

Json preview_installation(store::Workspace& workspace, const Json& request) {
    if (!base::flag(request, "confirmed"))
        throw Failure{"Confirm contacting Windows Package Manager for this preview"};
    const Entry& entry = find_entry(base::text(request, "toolId"));
    if (locate(entry)) {
        throw Failure{
            "This program was already found. Use the existing installation; no upgrade was started."};
    }
    const auto program = platform::find_program(manager);
    if (!program) throw Failure{"Windows Package Manager is unavailable; use the official download link"};
    const std::string version =
        newest_version(query_package_manager(program->string(), entry, {"--versions"}));
    const std::string details = query_package_manager(program->string(), entry, {"--version", version});
    Json plan = {{"id", "tool-install:" + base::new_uuid()},
                 {"kind", kind},
                 {"toolId", entry.id},
                 {"name", entry.name},
                 {"packageId", entry.package},
                 {"version", version},
                 {"source", "winget"},
                 {"winget", program->string()},
                 {"details", details},
                 {"arguments", installation_of(entry, version)},
                 {"status", "preview"},
                 {"expiresAt", base::now_seconds() + plan_lifetime}};
    store::save_record(*workspace.lock(), Table::settings, plan);
    return plan;
}

Json install(store::Workspace& workspace, const Json& request) {
    const Entry& entry = find_entry(base::text(request, "toolId"));
    const auto program = platform::find_program(manager);
    if (!program) throw Failure{"Windows Package Manager is no longer available"};
    Json plan = start_installation(*workspace.lock(), entry, request, program->string());
    plan["status"] =
        run_installer(program->string(), installation_of(entry, std::string{base::text(plan, "version")}));
    plan["finishedAt"] = base::now_seconds();
    const auto path = locate(entry);
    plan["detectedPath"] = path ? Json(path->string()) : Json();
    store::save_record(*workspace.lock(), Table::settings, plan);
    return {{"status", plan["status"]},
            {"detectedPath", plan["detectedPath"]},
            {"executionTested", false},
            {"inventory", inventory()}};
}

}  // namespace local_programs
