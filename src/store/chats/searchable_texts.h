#pragma once

#include <stop_token>
#include <string>
#include <vector>

#include "store/chats/search_internals.h"
#include "store/unreadable_records.h"

// Reads the texts for the word index from the tables.
namespace store {

struct SearchableText {
    IndexPart::Source source;
    std::int64_t row;
    std::int64_t digest;  // digest that changes whenever the record is written
    std::string kind;
    std::string id;
    std::string text;
};

struct SearchableTexts {
    std::vector<SearchableText> texts;
    std::int64_t last_row = 0;
    bool is_end = false;
    std::vector<UnreadableRow> unreadable;
};

SearchableTexts read_texts(Connection& reader, const IndexPart& part);  // one batch, last rows first
// Adds the text to the index unless a writer has indexed it meanwhile.
void index(Connection& db, const SearchableText& text);
bool still_exists(Connection& workspace, const SearchableText& text);

// Calls `visit` for all rows of a table, last row first, without reading their texts.
void scan_rows(Connection& reader, IndexPart::Source source, const std::stop_token& stop,
               const std::function<void(std::int64_t row, std::int64_t digest)>& visit);

}  // namespace store
