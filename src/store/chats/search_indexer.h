#pragma once

#include "base/background.h"
#include "store/chats/search.h"
#include "store/workspace.h"

namespace store {

// Fills the search index after a start, an import or a restore, on a thread of its own. Records are read and
// opened beside the workspace's lock, which is held for a few milliseconds at a time.
class SearchIndexer {
  public:
    explicit SearchIndexer(Workspace& workspace);  // its end waits for one such step
    SearchIndexer(const SearchIndexer&) = delete;

  private:
    void work(const std::stop_token& stop);
    bool index_next(const std::stop_token& stop, Connection& reader);  // false when nothing is left

    void note_stop();

    Workspace& workspace_;
    base::Background background_;
};

}  // namespace store
