#include "store/chats/export.h"

#include "store/chats/conversations.h"
#include "store/chats/messages.h"

namespace store {

namespace {

Json exported_message(const Json& message) {
    return {{"id", base::member(message, "sourceId")},
            {"parent_uuid", base::member(message, "parentId")},
            {"role", base::member(message, "role")},
            {"text", base::member(message, "text")},
            {"timestamp", base::member(message, "timestamp")},
            {"source_metadata", base::member(message, "metadata")}};
}

}  // namespace

Json export_conversation(Connection& db, std::string_view id) {
    const Json loaded = load_messages(db, id, true);
    const Json& header = loaded["header"];
    const Json& organization = loaded["organization"];
    Json messages = Json::array();
    for (const Json& message : loaded["messages"]) {
        if (!base::flag(message, "unreadable")) messages.push_back(exported_message(message));
    }
    const Json conversation{{"tavrelExportVersion", 1},
                            {"id", base::text(header, "sourceId", id)},
                            {"title", shown_title(header, organization, "Untitled conversation")},
                            {"created_at", base::member(header, "timestamp")},
                            {"current_node", base::member(header, "currentNode")},
                            {"messages", std::move(messages)},
                            {"source", header},
                            {"organization", organization}};
    return {
        {"format", "tavrel-conversations"}, {"version", 1}, {"conversations", Json::array({conversation})}};
}

}  // namespace store
