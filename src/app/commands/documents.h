#pragma once

#include "app/command.h"

// Actions for the knowledge of agents: documents and remembered notes.
namespace app {

Json list_documents(store::Connection& db, const Json& payload);
Json add_document(Services& services, const Json& payload);
Json move_document(store::Connection& db, const Json& payload);
Json preview_document(store::Connection& db, const Json& payload);
Json delete_document(store::Connection& db, const Json& payload);

Json list_memory_entries(store::Connection& db, const Json& payload);

}  // namespace app
