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
    explicit SearchIndexer(Workspace& workspace);  // its end waits for one such step
    SearchIndexer(const SearchIndexer&) = delete;

  private:
    // Rung by whoever has the workspace's lock, which may be after the indexer's end.
    struct Bell {
        std::mutex mutex;
        std::condition_variable_any wake;
        bool is_rung = true;

        void ring();
        bool wait(const std::stop_token& stop);  // false when the thread has to end
    };

    void work(const std::stop_token& stop);
    bool index_next(const std::stop_token& stop, Connection& reader);  // false when nothing is left

    void note_stop();

    Workspace& workspace_;
    std::shared_ptr<Bell> bell_ = std::make_shared<Bell>();
    std::jthread thread_;
};

}  // namespace store
