#pragma once

#include <stop_token>
#include <string>
#include <vector>

#include "store/chats/search_work.h"
#include "store/unreadable.h"

// What the word index is made of, read from the tables.
namespace store {

struct SearchedText {
    IndexPart::Source source;
    std::int64_t row;
    std::int64_t seal;  // another one whenever the record was written
    std::string kind;
    std::string id;
    std::string text;
};

struct SearchedTexts {
    std::vector<SearchedText> texts;
    std::int64_t last_row = 0;
    bool is_end = false;
    std::vector<Unreadable> unreadable;
};

SearchedTexts read_texts(Connection& reader, const IndexPart& part);  // some of it, the last rows first
// Unless a writer has indexed it meanwhile.
void index(Connection& db, const SearchedText& text);
bool is_still_there(Connection& workspace, const SearchedText& text);

// All rows of a table, the last first, without their texts.
void look_through(Connection& reader, IndexPart::Source source, const std::stop_token& stop,
                  const std::function<void(std::int64_t row, std::int64_t seal)>& look);

}  // namespace store
