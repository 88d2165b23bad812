#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "store/search.h"
#include "store/workspace.h"

namespace store {

// Fills the search index after a start, an import or a restore, on a thread of its own. Records are read and
// opened beside the workspace's lock, which is held for a few milliseconds at a time.
class SearchIndexer {
  public:
    explicit SearchIndexer(Workspace& workspace);
    ~SearchIndexer();  // ends within one such step
    SearchIndexer(const SearchIndexer&) = delete;

  private:
    void work(const std::stop_token& stop);
    bool index_next(const std::stop_token& stop, Connection& reader);  // false when nothing is left

    Workspace& workspace_;
    std::mutex mutex_;
    std::condition_variable_any wake_;
    bool wanted_ = true;
    std::jthread thread_;
};

}  // namespace store
