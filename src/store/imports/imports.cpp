#include "store/imports/imports.h"

#include "base/failure.h"
#include "store/chats/conversations.h"
#include "store/imports/steps.h"
#include "store/records.h"

namespace store {

namespace {

Json or_null(std::optional<std::string>&& text) {
    return text ? Json(std::move(*text)) : Json();
}

// Members are moved one by one, since an initializer list would copy every text and tree.
Json to_json(ImportedMessage&& message) {
    Json json;
    json["id"] = std::move(message.id);
    json["sourceId"] = std::move(message.source_id);
    json["parentId"] = or_null(std::move(message.parent_id));
    json["role"] = std::move(message.role);
    json["text"] = std::move(message.text);
    json["timestamp"] = std::move(message.timestamp);
    json["metadata"] = std::move(message.metadata);
    return json;
}

Json to_json(ImportedConversation&& conversation) {
    Json messages = Json::array();
    for (ImportedMessage& message : conversation.messages)
        messages.push_back(to_json(std::move(message)));
    Json json;
    json["id"] = std::move(conversation.id);
    json["sourceId"] = std::move(conversation.source_id);
    json["provider"] = std::move(conversation.provider);
    json["accountId"] = std::move(conversation.account_id);
    json["title"] = std::move(conversation.title);
    if (conversation.shown_title) json["shownTitle"] = std::move(*conversation.shown_title);
    json["timestamp"] = std::move(conversation.timestamp);
    json["currentNode"] = or_null(std::move(conversation.current_node));
    json["messages"] = std::move(messages);
    json["raw"] = std::move(conversation.raw);
    json["warnings"] = std::move(conversation.warnings);
    return json;
}

}  // namespace

void stage_conversation(Workspace& workspace, std::string_view job, ImportedConversation conversation) {
    const std::string id = conversation.id;
    const std::string payload = seal_payload(to_json(std::move(conversation)));
    ImportStep step{workspace};
    require_import_space(workspace, payload.size());  // several conversations are staged at once
    (*step).run(
        "INSERT INTO staged(job_id,id,payload) VALUES(?1,?2,?3) "
        "ON CONFLICT(job_id,id) DO UPDATE SET payload=excluded.payload",
        job, id, Blob{payload});
    step.commit();
}

Json staged_samples(Connection& db, std::string_view job, std::uint32_t offset) {
    Json samples = Json::array();
    Rows page = db.query("SELECT payload FROM staged WHERE job_id=?1 ORDER BY id LIMIT 20 OFFSET ?2", job,
                         std::int64_t{offset});
    while (page.next()) {
        Json sample = open_payload(page.text(0));
        // Conversations that are being committed have no payload left.
        if (!sample.is_null()) samples.push_back(std::move(sample));
    }
    Rows count = db.query("SELECT count(*) FROM staged WHERE job_id=?1", job);
    count.next();
    return {{"samples", std::move(samples)}, {"total", count.integer(0)}};
}

void map_staged(Connection& db, std::string_view job, std::string_view conversation,
                const std::optional<std::string>& project) {
    if (project && !project->empty() && !has_record(db, Table::projects, *project))
        throw Failure{"Unknown destination project"};
    const Record record = load_record_strict(db, Table::import_jobs, job);
    if (!record) throw Failure{"Unknown import"};
    if (!base::text_equals(*record, "status", "ready")) throw Failure{"Only a ready import can be mapped"};

    Rows staged = db.query("SELECT payload FROM staged WHERE job_id=?1 AND id=?2", job, conversation);
    if (!staged.next()) throw Failure{database_failure};
    Json payload = open_payload(staged.text(0));
    if (project)
        payload["destinationProject"] = *project;
    else
        payload.erase("destinationProject");
    db.run("UPDATE staged SET payload=?3 WHERE job_id=?1 AND id=?2", job, conversation,
           Blob{seal_payload(payload)});
}

std::vector<std::string> accounts_with_conversations(Connection& db, std::string_view provider) {
    std::vector<std::string> accounts;
    Rows rows = db.query("SELECT DISTINCT account_id FROM conversations WHERE provider=?1", provider);
    while (rows.next())
        accounts.push_back(rows.text_copy(0));
    return accounts;
}

}  // namespace store
