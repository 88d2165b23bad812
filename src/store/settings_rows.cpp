#include "store/settings_rows.h"

#include <algorithm>

#include "base/failure.h"
#include "base/local_time.h"
#include "base/redact.h"
#include "base/text.h"
#include "base/time.h"
#include "store/records.h"

namespace store {

namespace {

// What may be seen of a row: the row itself, a copy with less in it, or null.
using View = Record (*)(const Record& row);

Record nothing(const Record&) {
    return nullptr;
}

template <void (*rewrite)(Json& row)>
Record rewritten(const Record& row) {
    Json shown = *row;
    rewrite(shown);
    return std::make_shared<const Json>(std::move(shown));
}

bool has_text(const Json& value) {
    return value.is_string() && !value.get_ref<const std::string&>().empty();
}

const char* saved_or_empty(const Json& value) {
    return has_text(value) ? "saved" : "";
}

void mask_token(Json& row) {
    row["token"] = saved_or_empty(base::member(row, "token"));
}

void shorten_plan(Json& plan) {
    plan["versionCount"] = base::array(plan, "versions").size();
    plan["versions"] = nullptr;
}

void mask_sign_in(Json& account) {
    account["hasClientSecret"] = has_text(base::member(account, "clientSecret"));
    account.erase("clientSecret");
    account.erase("tokens");
}

void mask_credentials(Json& channel) {
    constexpr std::string_view plain[] = {
        "user",     "from",      "pageId",    "privacy",      "igUserId",
        "username", "clientId",  "imapHost",  "imapPort",     "smtpHost",
        "smtpPort", "subreddit", "clientKey", "connectionId", "connectionRevision"};
    Json& all = channel["credentials"];
    if (!all.is_object()) return;
    all.erase("_tiktok");
    for (const auto& [name, value] : all.items()) {
        if (std::ranges::count(plain, name) == 0) value = saved_or_empty(value);
    }
}

void mask_environments(Json& row) {
    if (!base::member(row, "servers").is_array()) return;
    for (Json& server : row["servers"]) {
        if (!base::member(server, "env").is_object()) continue;
        for (Json& value : server["env"])
            value = saved_or_empty(value);
    }
}

const Json& agent_of(const Json& member) {
    return base::member(member, "agent");
}

// Who takes part and how far it is. All else stands in the members' tasks, or only the next stage needs it.
void shorten_team(Json& run) {
    Json shown = Json::object();
    for (const char* const member :
         {"id", "kind", "status", "createdAt", "finishedAt", "error", "originConversation", "stage",
          "activeTaskId", "taskIds", "order", "step", "round", "alone", "planningRetried"}) {
        if (run.contains(member)) shown[member] = run[member];
    }
    const Json& snapshot = base::member(run, "snapshot");
    const auto name = [](const Json& member) {
        return Json{{"id", base::member(agent_of(member), "id")},
                    {"name", base::member(agent_of(member), "name")}};
    };
    shown["projectId"] = base::member(snapshot, "projectId");
    shown["lead"] = name(base::member(snapshot, "lead"));
    Json& workers = shown["workers"] = Json::array();
    for (const Json& worker : base::array(snapshot, "workers"))
        workers.push_back(name(worker));
    run = std::move(shown);
}

// What was said in the chat, and the members' accounts and instructions, are told by others, if at all.
void leave_out_scope(Json& run) {
    if (!base::member(run, "snapshot").is_object()) return;
    Json& snapshot = run["snapshot"];
    snapshot.erase("chat");
    const auto reduce = [](Json& member) {
        Json agent = Json::object();
        for (const char* const kept : {"id", "name", "role"})
            agent[kept] = base::member(agent_of(member), kept);
        member = {{"agent", std::move(agent)},
                  {"model", base::member(member, "model")},
                  {"permission", base::member(member, "permission")}};
    };
    if (snapshot.contains("lead")) reduce(snapshot["lead"]);
    if (!base::member(snapshot, "workers").is_array()) return;
    for (Json& worker : snapshot["workers"])
        reduce(worker);
}

void shorten_member(Json& object, const char* member) {
    constexpr std::size_t shown = 200;
    if (base::member(object, member).is_string())
        object[member] = base::shorten(base::text(object, member), shown);
}

// What a step has said stands in its task, too.
void shorten_workflow_run(Json& run) {
    run.erase("finalOutput");
    if (run.contains("input")) shorten_member(run["input"], "text");
    if (base::member(run, "steps").is_array()) {
        for (Json& step : run["steps"])
            shorten_member(step, "prompt");
    }
    if (base::member(run, "outputs").is_array()) {
        for (Json& output : run["outputs"])
            if (output.is_object()) output.erase("output");
    }
}

void cut_off_workflow(Json& run) {
    run["error"] =
        "The app was closed during this step. Look at the results so far before starting the workflow again.";
    run["activeTaskId"] = nullptr;
}

void leave_out_texts(Json& binding) {
    binding.erase("files");
    binding.erase("content");
}

// What becomes of the rows of an account that is removed.
enum class WithoutAccount {
    stays,
    goes,      // the row whose id ends with the account's
    has_none,  // it names none any more, nor a model
};

void switch_off(Json& row) {
    row["enabled"] = false;
}

void disconnect(Json& row) {
    switch_off(row);
    row["revoked"] = true;
    row["status"] = "needs-authorization";
}

// What an agent program keeps of the chat goes on behind the copy. Its next turn begins a new session.
void end_session(Json& row) {
    row["at"] = 0;
}

std::int64_t clock_time() {  // as if it were UTC
    return base::Zone{}.local(base::now_seconds()).time_since_epoch().count();
}

// What was due until now has been started, though the copy doesn't know it.
void count_starts(Json& row) {
    row["lastSlot"] = base::utc_date_time(clock_time());
}

void count_starts_of_schedule(Json& row) {
    count_starts(row);
    row["retryDate"] = base::utc_date(clock_time());
    row["dispatchId"] = row["dispatchPrevious"] = nullptr;
}

struct Entry {
    std::string_view id;                       // what ends with ":" begins the ids of many
    std::string_view kind = {};                // rows with this `kind` belong here too, whatever their id
    const char* refusal = nullptr;             // what the page reads instead of writing one
    View shown = nullptr;                      // null: whole
    View kept = nullptr;                       // by the page all the time; null: what is shown
    View exported = nullptr;                   // null: what is shown
    void (*interrupted)(Json& row) = nullptr;  // what a running one says after the app ended
    void (*restored)(Json& row) = nullptr;     // what becomes of it in a copy that is restored
    WithoutAccount without_account = WithoutAccount::stays;
};

constexpr const char* by_the_app = "This record is managed by the application";
constexpr const char* not_yet = "This cannot be set up in this version yet";
constexpr const char* observation = "Account observations are managed by the official metadata refresh";
constexpr const char* working_folder = "Use the working-folder preview and confirmation workflow";
constexpr const char* connection = "Use the reviewed service connection workflow";

// By the room that owns them.
constexpr Entry entries[] = {
    // accounts
    {.id = "api-key:",
     .refusal = "Use the connection form for API keys",
     .shown = nothing,
     .without_account = WithoutAccount::goes},
    {.id = "account-observation:",
     .kind = "account-observation",
     .refusal = observation,
     .without_account = WithoutAccount::goes},
    {.id = "account-limit:",
     .kind = "account-limit",
     .refusal = "Account limits come from the provider",
     .without_account = WithoutAccount::goes},

    // store
    {.id = "local-preferences", .shown = nothing},
    {.id = "seed-complete", .kept = nothing},
    {.id = "placeholder-accounts-dropped", .kept = nothing},
    {.id = "runs-trimmed", .kept = nothing},
    {.id = "restored-copy", .refusal = by_the_app, .kept = nothing},
    {.id = "migration:", .kind = "migration", .kept = nothing},

    // app
    {.id = "startup-times", .kept = nothing},

    // runs: what they leave for later ones
    {.id = "cli-session:", .kind = "cli-session", .kept = nothing, .restored = end_session},
    {.id = "skill-verified:", .kind = "skill-verified", .kept = nothing},

    // folders
    {.id = "workspace-folder", .kind = "shared-workspace-folder", .refusal = working_folder},
    {.id = "workspace-folder-onboarding", .refusal = working_folder},
    {.id = "agent-folders", .refusal = "Use the folders for agents setting"},
    {.id = "repository-programs:", .kind = "repository-programs", .refusal = by_the_app, .kept = nothing},

    // tools: the person's own servers are edited as they are, tokens included
    {.id = "mcp-servers", .exported = rewritten<mask_environments>},
    {.id = "tool-install:",
     .kind = "tool-install",
     .refusal = "Program installation requires its own reviewed preview and confirmation",
     .interrupted = [](Json& row) { row["finishedAt"] = base::now_seconds(); }},

    // planning
    {.id = "todos", .refusal = "Use the Tasks window", .shown = nothing},
    {.id = "agent-plan:",
     .kind = "agent-plan",
     .refusal = "Use the plan window",
     .shown = rewritten<shorten_plan>},

    // agents
    {.id = "agent-inbox:", .kind = "agent-inbox", .refusal = by_the_app, .kept = nothing},
    {.id = "agent-requests:",
     .kind = "agent-requests",
     .refusal = by_the_app,
     .kept = nothing,
     .restored = [](Json& row) { row["restored"] = true; }},  // what is left of them stays undone
    {.id = "team-run:",
     .kind = "team-run",
     .refusal = "Team executions require their own scope preview and confirmation",
     .kept = rewritten<shorten_team>,
     .exported = rewritten<leave_out_scope>,
     .interrupted =
         [](Json& row) {
             row["error"] =
                 "Application restarted. Team stages do not resume automatically; review completed outputs "
                 "before starting again.";
         },
     .restored =
         [](Json& row) {
             if (!base::is_text(row, "status", "running")) return;
             row["status"] = "interrupted";
             row["error"] =
                 "Restored team run does not resume automatically. Review its outputs before starting a new "
                 "run.";
         }},

    // skills
    {.id = "environment-binding:",
     .kind = "environment-binding",
     .refusal = "Use the reviewed environment workflow for skill and instruction bindings",
     .kept = rewritten<leave_out_texts>,
     .restored = switch_off},
    {.id = "role-pack-operation:", .refusal = by_the_app, .kept = nothing},
    {.id = "project-card:", .refusal = "Use the project card"},
    {.id = "project-card-proposal:", .refusal = "Use the project card"},

    // automation
    {.id = "schedule:",
     .kind = "schedule",
     .refusal = "Use the schedule workflow",
     .restored = count_starts_of_schedule,
     .without_account = WithoutAccount::has_none},
    {.id = "schedule-proposal:",
     .kind = "schedule-proposal",
     .refusal = "Use the confirmation card in the chat"},
    {.id = "watch-pages:",
     .kind = "watch-pages",
     .refusal = "Watched pages are kept by the app",
     .kept = nothing},
    {.id = "workflow:", .kind = "workflow", .refusal = "Use the Workflows screen", .restored = count_starts},
    {.id = "workflow-run:",
     .kind = "workflow-run",
     .refusal = "Use the Workflows screen",
     .kept = rewritten<shorten_workflow_run>,
     .interrupted = cut_off_workflow,
     .restored =
         [](Json& row) {
             if (!base::is_text(row, "status", "running")) return;
             row["status"] = "interrupted";
             cut_off_workflow(row);
         }},
    {.id = "workflow-rights:",
     .kind = "workflow-rights",
     .refusal = "Use the Workflows screen",
     .shown = nothing},
    {.id = "journal:", .refusal = "Use the journal window", .shown = nothing},

    // knowledge
    {.id = "files-root", .refusal = "Use the Files window"},
    {.id = "files-folders", .refusal = "Use the Files window", .shown = nothing},
    {.id = "zelmail-link", .refusal = not_yet, .shown = rewritten<mask_token>},
    {.id = "zelmail-ideas", .refusal = not_yet, .shown = rewritten<mask_token>},

    // mail
    {.id = "service-connection:",
     .kind = "service-connection",
     .refusal = connection,
     .restored = disconnect},
    {.id = "connection-preview:",
     .kind = "connection-preview",
     .refusal = connection,
     .restored = disconnect},
    {.id = "connection-snapshot:",
     .kind = "connection-snapshot",
     .refusal = connection,
     .restored = disconnect},

    // promotion
    {.id = "publish-channel:",
     .kind = "publish-channel",
     .refusal = "Use the publishing workflow",
     .shown = rewritten<mask_credentials>,
     .restored = switch_off},
    {.id = "promotion-account:",
     .kind = "promotion-account",
     .refusal = "Use the service authorization workflow",
     .shown = rewritten<mask_sign_in>},
    {.id = "promotion-media:", .refusal = "Use the media library permission setting"},

    // vision
    {.id = "vision-board:", .kind = "vision-board", .refusal = "Use the Vision board window"},

    // phone
    {.id = "mobile-access", .restored = switch_off},
    {.id = "mobile-devices", .refusal = by_the_app, .shown = nothing},
    {.id = "mobile-relay", .refusal = by_the_app, .shown = nothing},
};

bool fits(const Entry& entry, const Json& row) {
    if (!entry.kind.empty() && base::is_text(row, "kind", entry.kind)) return true;
    const std::string_view id = base::text(row, "id");
    return entry.id.ends_with(':') ? id.starts_with(entry.id) : id == entry.id;
}

bool holds_secret(const Json& value) {
    if (!value.is_structured()) return false;
    const auto items = value.items();
    return std::any_of(items.begin(), items.end(), [&](const auto& member) {
        const Json& held = member.value();
        const bool is_filled = has_text(held) || (held.is_structured() && !held.empty());
        return (value.is_object() && is_filled && base::names_credential(member.key())) || holds_secret(held);
    });
}

// A row that could be of two kinds shows only what both let be seen.
Record seen(const Record& row, View (*view_of)(const Entry& entry)) {
    Record shown = row;
    bool is_known = false;
    for (const Entry& entry : entries) {
        if (!fits(entry, *row)) continue;
        is_known = true;
        if (const View view = view_of(entry)) shown = view(shown);
        if (!shown) return nullptr;
    }
    // Nobody has said yet how the secret of such a row is shown.
    if (!is_known && holds_secret(*row)) return nullptr;
    return shown;
}

void interrupt(Connection& db, const Entry& entry, const Choice& running) {
    const std::vector<Record> records = find_records(db, Table::settings, running);
    if (records.empty()) return;
    Savepoint savepoint{db, "interrupted"};
    for (const Record& record : records) {
        Json row = *record;
        row["status"] = "interrupted";
        entry.interrupted(row);
        save_record(db, Table::settings, row);
    }
    savepoint.release();
}

}  // namespace

void check_page_may_write(const Json& row) {
    for (const Entry& entry : entries) {
        if (entry.refusal && fits(entry, row)) throw Failure{entry.refusal};
    }
}

Record visible_setting(const Record& row) {
    return seen(row, [](const Entry& entry) { return entry.shown; });
}

Record kept_setting(const Record& row) {
    Record kept = visible_setting(row);
    for (const Entry& entry : entries) {
        if (kept && entry.kept && fits(entry, *row)) kept = entry.kept(kept);
    }
    return kept;
}

Record exported_setting(const Record& row) {
    return seen(row, [](const Entry& entry) { return entry.exported ? entry.exported : entry.shown; });
}

void mark_interrupted_settings(Connection& db) {
    for (const Entry& entry : entries) {
        if (!entry.interrupted) continue;
        interrupt(db, entry, {.kind = entry.kind, .statuses = {"running"}});
        interrupt(db, entry, {.id_prefix = entry.id, .statuses = {"running"}});
    }
}

void settle_restored_settings(Connection& db) {
    for (const Record& record : load_records(db, Table::settings)) {
        Json row = *record;
        for (const Entry& entry : entries) {
            if (entry.restored && fits(entry, row)) entry.restored(row);
        }
        if (row != *record) save_record(db, Table::settings, row);
    }
}

void forget_account_in_settings(Connection& db, std::string_view account) {
    for (const Entry& entry : entries) {
        if (entry.without_account == WithoutAccount::goes) {
            delete_record(db, Table::settings, std::string{entry.id}.append(account));
        } else if (entry.without_account == WithoutAccount::has_none) {
            for (const Record& record :
                 find_records(db, Table::settings, {.kind = entry.kind, .account = account})) {
                Json row = *record;
                row["accountId"] = row["model"] = "";
                save_record(db, Table::settings, row);
            }
        }
    }
}

}  // namespace store
