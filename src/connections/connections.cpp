#include "connections/connections.h"

#include <algorithm>

#include "accounts/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/members.h"
#include "base/required_text.h"
#include "base/time.h"
#include "connections/repository_reads.h"
#include "connections/scope.h"
#include "store/records.h"

namespace connections {

namespace {

using store::Connection;
using store::Record;
using store::Table;

Json load(Connection& db, std::string_view id, std::string_view kind, const char* missing) {
    const Record row = store::load_record_strict(db, Table::settings, id);
    if (!row || !base::text_equals(*row, "kind", kind)) throw Failure{missing};
    return *row;
}

Json save_row(Connection& db, Json row) {
    store::save_record(db, Table::settings, row);
    return row;
}

Json load_active(store::Workspace& workspace, std::string_view id) {
    const auto db = workspace.lock();
    return *load_active_service_connection(*db, id);
}

bool has_same_identity(const GitHub& github, const Json& connection) {
    try {
        return github.check_github_identity(base::text(connection, "executable")) ==
               base::member(connection, "githubIdentity");
    } catch (const Failure& failure) {
        if (failure.kind == no_response) throw;
        return false;
    }
}

// Whether the data was fetched at most 10 minutes ago, which is enough time to read it.
bool is_fresh(const Json& preview) {
    const std::int64_t read = base::integer(base::member(preview, "data"), "fetchedAt", -1);
    return read >= 0 && base::now_seconds() - read <= 600;
}

}  // namespace

Json connect(store::Workspace& workspace, const GitHub& github, const Json& payload) {
    Json connection = build_github_connect_preview(workspace, github, payload);
    if (connection["digest"] != base::member(payload, "digest"))
        throw Failure{"Connection scope or GitHub identity changed; preview again"};
    const auto db = workspace.lock();
    const Scope scope = check_connection_scope(*db, payload);
    if (connection["identity"] != accounts::configuration_of(*scope.account))
        throw Failure{"AI profile changed during connection review"};
    connection.update({{"id", "service-connection:" + base::new_uuid()},
                       {"kind", "service-connection"},
                       {"enabled", true},
                       {"status", "connected"},
                       {"verifiedAt", base::now_seconds()}});
    return save_row(*db, std::move(connection));
}

Json check(store::Workspace& workspace, const GitHub& github, const Json& payload) {
    const std::string id = base::required_text(payload, "id", "Choose connection");
    const Json before = load_active(workspace, id);
    const bool is_same_user = has_same_identity(github, before);
    const auto db = workspace.lock();
    const Record row = store::load_record_strict(*db, Table::settings, id);
    if (!row) throw Failure{"Connection not found"};
    if (digest_of_connection(*row) != digest_of_connection(before))
        throw Failure{"Connection changed while checking"};
    Json connection = *row;
    if (is_same_user) {
        connection["verifiedAt"] = base::now_seconds();
    } else {
        connection["status"] = "needs-authorization";
        connection["diagnostics"] = "Official gh identity unavailable or changed; reconnect explicitly";
    }
    return save_row(*db, std::move(connection));
}

Json disconnect(Connection& db, const Json& payload) {
    const std::string id = base::required_text(payload, "id", "Choose connection");
    Json connection = load(db, id, "service-connection", "Connection not found");
    connection["enabled"] = false;
    connection["status"] = "disconnected";
    store::save_record(db, Table::settings, connection);
    for (const char* const kind : {"connection-preview", "connection-snapshot"}) {
        for (const Record& row : store::find_records(db, Table::settings, {.kind = kind})) {
            if (!base::text_equals(*row, "connectionId", id)) continue;
            Json revoked = *row;
            revoked["enabled"] = false;
            revoked["revoked"] = true;
            store::save_record(db, Table::settings, revoked);
        }
    }
    return connection;
}

Json preview_data(store::Workspace& workspace, const GitHub& github, const Json& payload) {
    if (!base::flag(payload, "confirmed")) throw Failure{"Confirm this selected read from GitHub first"};
    const std::string id = base::required_text(payload, "id", "Choose connection");
    const Json connection = load_active(workspace, id);
    const Json data = read_github_snapshot(github, connection, payload);
    const auto db = workspace.lock();
    if (*load_active_service_connection(*db, id) != connection)
        throw Failure{"Connection changed during read; discard this preview"};
    Json preview{{"id", "connection-preview:" + id},
                 {"kind", "connection-preview"},
                 {"connectionId", id},
                 {"connectionDigest", digest_of_connection(connection)},
                 {"data", data},
                 {"enabled", false}};
    for (const char* const name : {"accountId", "agentId", "projectId", "identity"})
        preview[name] = base::member(connection, name);
    preview["digest"] = digest_json_value(preview);
    return save_row(*db, std::move(preview));
}

Json apply_data(Connection& db, const Json& payload) {
    if (!base::flag(payload, "confirmed"))
        throw Failure{"Review data and approve its AI account/agent/project scope first"};
    const std::string preview_id = base::required_text(payload, "previewId", "Preview data first");
    Json snapshot = load(db, preview_id, "connection-preview", "Data preview not found");
    const Record connection = load_active_service_connection(db, base::text(snapshot, "connectionId"));
    if (base::flag(snapshot, "revoked") ||
        base::member(snapshot, "digest") != base::member(payload, "digest") ||
        !base::text_equals(snapshot, "connectionDigest", digest_of_connection(*connection)) ||
        !is_fresh(snapshot)) {
        throw Failure{"Preview changed, was revoked or expired; read again before approval"};
    }
    const Json& data = base::member(snapshot, "data");
    const Json read = Json::array({base::member(snapshot, "connectionId"), base::member(data, "operation"),
                                   base::member(data, "path")});
    snapshot.update({{"id", "connection-snapshot:" + digest_json_value(read)},
                     {"kind", "connection-snapshot"},
                     {"enabled", true},
                     {"reviewedAt", base::now_seconds()}});
    return save_row(db, std::move(snapshot));
}

Json disable_data(Connection& db, const Json& payload) {
    const std::string id = base::required_text(payload, "id", "Choose snapshot");
    Json snapshot = load(db, id, "connection-snapshot", "Snapshot not found");
    snapshot["enabled"] = false;
    return save_row(db, std::move(snapshot));
}

Record load_active_service_connection(Connection& db, std::string_view id) {
    const Record connection = store::load_record_strict(db, Table::settings, id);
    if (!connection || !base::text_equals(*connection, "kind", "service-connection"))
        throw Failure{"Connection not found"};
    if (!base::flag(*connection, "enabled") || !base::text_equals(*connection, "status", "connected"))
        throw Failure{"Connection is disconnected; explicitly review and reconnect"};
    const Record account =
        store::load_record_strict(db, Table::accounts, base::text(*connection, "accountId"));
    if (!account) throw Failure{"AI account not found"};
    if (accounts::configuration_of(*account) != base::member(*connection, "identity"))
        throw Failure{"AI account profile changed; review this connection again"};
    return connection;
}

std::string digest_of_connection(const Json& connection) {
    return digest_json_value(
        base::members(connection, {"accountId", "agentId", "executable", "githubIdentity", "identity",
                                   "projectId", "repository", "repositoryId"}));
}

}  // namespace connections
