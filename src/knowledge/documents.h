#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "store/connection.h"

// Documents that agents know: records of the table `attachments` whose `kind` is "document". A document keeps
// the passages of its text. It serves one project, or every one when its `scope` is "shared".
namespace knowledge {

// The record of a document with that text, not saved yet.
Json make_document(std::string id, std::string_view title, std::string_view text);

// The same from a file, under a new id. Large ones take seconds to read: never while the workspace is locked.
Json read_document(const std::filesystem::path& file, std::string_view language = {});

// For that project, for all when it is empty. Takes the place of one with the same id. Gives its summary: the
// record with the number of its `passages`.
Json save_document(store::Connection& db, Json document, std::string_view project);

Json list_documents(store::Connection& db);  // their summaries, the oldest first

Json move_document(store::Connection& db, std::string_view id, std::string_view project);
Json preview_document(store::Connection& db, std::string_view id);  // how its text begins
void delete_document(store::Connection& db, std::string_view id);

}  // namespace knowledge
