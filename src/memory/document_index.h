#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/workspace.h"

// In-memory index of the documents that agents can use: their summaries, and the passages in which each word
// occurs. Each document is read once for it, so neither lists nor requests open them all.
namespace memory {

// Returns the document's metadata and number of passages, without their text.
Json summarize_document(const Json& document, std::size_t passages);
std::vector<Json> document_summaries(store::Connection& db);  // oldest first

struct Passage {
    std::int64_t document;
    std::string title;  // the document's title
    std::size_t part;   // position in the document, counted from 1
    std::string text;

    bool is_same(const Passage& other) const { return document == other.document && part == other.part; }
};

// Which passages rank higher: those with more of the words in exactly this form, or those with rarer words in
// any form. Words count as forms of the same word if their first five letters match, ignoring accents.
enum class Ranking { more_words, rarer_words };

// Returns the `max_matches` best matching passages from the project's own and the shared documents. Of
// equally good ones, the earlier passage comes first.
std::vector<Passage> find_passages(store::Connection& db, std::string_view project,
                                   const std::vector<std::string_view>& words, std::size_t max_matches,
                                   Ranking ranking = Ranking::more_words);

// Adds one more document to the index, without holding the workspace lock while reading it. Returns false
// when the index is complete.
bool read_next_document(store::Workspace& workspace);

}  // namespace memory
