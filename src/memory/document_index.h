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
    std::int64_t document;
    std::string title;  // of the document
    std::size_t part;   // the document's first one is 1
    std::string text;

    bool is_same(const Passage& other) const { return document == other.document && part == other.part; }
};

// What makes a passage the better one: that it has more of the words, each as it stands; or that it has rarer
// ones, in whatever form (words count as the same when their first five letters do, accents apart).
enum class Better { more_words, rarer_words };

// Of the documents that serve the project the best passages; of equal ones the first.
std::vector<Passage> find_passages(store::Connection& db, std::string_view project,
                                   const std::vector<std::string_view>& words, std::size_t most,
                                   Better better = Better::more_words);

// Reads one more document while the workspace is free for others; false when all are known.
bool read_next_document(store::Workspace& workspace);

}  // namespace memory
