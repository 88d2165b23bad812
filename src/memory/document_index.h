#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/workspace.h"

// What is kept in memory of the documents that agents know, so that neither a list nor a request opens them
// all: their summaries, and the passages that each word is in. A document is read for it once.
namespace memory {

// The record without its passages, but with their number.
Json summarize_document(const Json& document, std::size_t passages);
std::vector<Json> document_summaries(store::Connection& db);  // the oldest first

struct Passage {
    std::string title;  // of its document
    std::size_t part;   // the document's first one is 1
    std::string text;
};

// Of the documents that serve the project those passages that have the most of the words; of equal ones the
// first.
std::vector<Passage> find_passages(store::Connection& db, std::string_view project,
                                   const std::vector<std::string_view>& words, std::size_t most);

// Reads one more document while the workspace is free for others; false when all are known.
bool read_next_document(store::Workspace& workspace);

}  // namespace memory
