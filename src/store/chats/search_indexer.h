#pragma once

#include "base/background.h"
#include "store/chats/search.h"
#include "store/workspace.h"

namespace store {

// Fills the search index on a background thread after a start, an import or a restore: first from the saved
// index (saved_search_index.h), then with the missing texts. Reads and opens records without the workspace
// lock and takes it for a few milliseconds at a time.
class SearchIndexer {
  public:
    explicit SearchIndexer(Workspace& workspace);  // the destructor waits for the current step
    SearchIndexer(const SearchIndexer&) = delete;

  private:
    void work(const std::stop_token& stop);
    bool index_next(const std::stop_token& stop, Connection& reader);  // false when nothing is left to index
    void load_or_build(const std::stop_token& stop, Connection& reader);
    bool load_saved(const std::filesystem::path& saved, const std::stop_token& stop, Connection& reader);
    bool save(const std::stop_token& stop);
    void mark_failed();

    Workspace& workspace_;
    bool is_outdated_ = false;  // the saved index is rebuilt once indexing is complete
    base::Background background_;
};

}  // namespace store
