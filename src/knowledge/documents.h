#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "store/connection.h"

// Documents that agents know: records of the table `attachments` whose `kind` is "document", with the
// passages of their text. A document belongs to one project, or to all if its `scope` is "shared".
namespace knowledge {

// Returns the record of a new document, not saved yet.
Json make_document(std::string id, std::string_view title, std::string_view text);

// Like make_document(), for a file and with a new id. A large file takes seconds, so don't call it with the
// workspace locked.
Json read_document(const std::filesystem::path& file, std::string_view language = {});

// Saves the document for the project, or for all if `project` is empty. Replaces one with the same id.
// Returns its summary: the record with the number of its `passages`.
Json save_document(store::Connection& db, Json document, std::string_view project);

Json list_documents(store::Connection& db);  // summaries, oldest first

Json move_document(store::Connection& db, std::string_view id, std::string_view project);
Json preview_document(store::Connection& db, std::string_view id);  // the beginning of its text
void delete_document(store::Connection& db, std::string_view id);

}  // namespace knowledge
