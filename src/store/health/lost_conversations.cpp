#include "store/health/lost_conversations.h"

#include "base/failure.h"
#include "base/time.h"
#include "store/chats/titles.h"
#include "store/imports/steps.h"

namespace health {

namespace {

using store::Connection;

void add_conversation(Connection& db, const std::string& id) {
    const std::vector<Json> messages = store::first_messages(db, id);
    const Json time = messages.empty() ? Json() : base::member(messages.front(), "timestamp");
    const std::string payload = store::seal_payload(
        {{"id", id},
         {"title", store::title_from_messages(messages).value_or("Recovered conversation")},
         {"accountId", ""},
         {"provider", "unknown"},
         {"agentId", ""},
         {"timestamp", time.is_null() ? Json(base::now_seconds()) : time},
         {"type", "native"}});
    db.run("INSERT INTO main.conversations(id,account_id,provider,payload) VALUES(?1,'','unknown',?2)", id,
           store::Blob{payload});
}

}  // namespace

void add_lost_conversations(Connection& db) {
    // Messages prepared by an import have no conversation yet but a row in `staged`. Without such a row they
    // are leftovers.
    db.run(
        "DELETE FROM main.messages WHERE conversation_id LIKE ?1||'%' AND "
        "substr(conversation_id,length(?1)+1) "
        "NOT IN(SELECT id FROM main.staged)",
        store::temporary_conversation_id(""));
    std::vector<std::string> lost;
    {
        store::Rows rows = db.query(
            "SELECT conversation_id FROM main.messages UNION SELECT conversation_id FROM main.organization "
            "EXCEPT SELECT id FROM main.conversations EXCEPT SELECT id FROM main.staged EXCEPT SELECT ?1||id "
            "FROM main.staged",
            store::temporary_conversation_id(""));
        while (rows.next())
            lost.push_back(rows.text_copy(0));
    }
    for (const std::string& id : lost)
        add_conversation(db, id);
}

}  // namespace health
