#include "app/commands/documents.h"

#include "app/services.h"
#include "attachments/text.h"
#include "base/failure.h"
#include "knowledge/documents.h"
#include "memory/memory_entries.h"
#include "store/settings.h"

namespace app {

Json list_documents(store::Connection& db, const Json&) {
    return knowledge::list_documents(db);
}

Json add_document(Services& services, const Json& payload) {
    const std::optional<std::string> path = base::optional_text(payload, "path");
    if (!path) throw Failure{"Choose a document"};
    const std::string language = store::interface_language(*services.workspace->lock());
    Json document = knowledge::read_document(*path, attachments::legacy_text_language(language));
    return knowledge::save_document(*services.workspace->lock(), std::move(document),
                                    base::text(payload, "projectId"));
}

Json move_document(store::Connection& db, const Json& payload) {
    return knowledge::move_document(db, base::text(payload, "id"), base::text(payload, "projectId"));
}

Json preview_document(store::Connection& db, const Json& payload) {
    return knowledge::preview_document(db, base::text(payload, "id"));
}

Json delete_document(store::Connection& db, const Json& payload) {
    knowledge::delete_document(db, base::text(payload, "id"));
    return true;
}

Json list_memory_entries(store::Connection& db, const Json& payload) {
    Json notes = Json::array();
    for (const store::Record& entry : memory::load_project_entries(db, base::text(payload, "projectId")))
        notes.push_back(*entry);
    return notes;
}

}  // namespace app
