#pragma once

#include <filesystem>
#include <stop_token>

#include "store/chats/search_internals.h"

// The saved word index: a sealed file beside a large workspace, so that a start need not rebuild the index.
// It is built from the tables alone and stores a digest of every record it has read. A start compares these
// with the tables to find new, changed and deleted records, so nothing has to keep the two in sync.
namespace store {

class Workspace;

std::filesystem::path saved_index_file(const std::filesystem::path& workspace);

// Deletes the saved index. Call before deleting any record, because the file would keep its words. The next
// start rebuilds it.
void delete_saved_index(Connection& db);

// Reads the whole file. Returns false if it is missing, damaged, of an older format or sealed for another
// user.
bool is_saved_index_intact(const std::filesystem::path& saved, const std::stop_token& stop = {});

// Builds the index in one go, much faster than in short steps beside the user's work. Only one process does
// this at a time. Fails if something is deleted meanwhile.
void save_search_index(Workspace& workspace, const std::stop_token& stop);

// Replaces the connection's index by the saved one. Searches find nothing in it until
// apply_index_comparison().
void load_saved_index(Connection& db, const std::filesystem::path& saved);

struct IndexComparison {
    std::vector<std::uint32_t> entry_of_row{0};  // as in WordRows; 0 for deleted texts
    std::vector<std::uint32_t> message_of_row{0};
    std::vector<std::uint32_t> stale;  // entries of changed or deleted texts
    std::deque<IndexPart> missing;
    std::size_t same = 0;
    std::size_t different = 0;
    bool has_stale = false;
};
IndexComparison compare_saved_index(Connection& reader, const std::filesystem::path& saved,
                                    const std::stop_token& stop = {});
void apply_index_comparison(Connection& db, IndexComparison compared);

}  // namespace store
